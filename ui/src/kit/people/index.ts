export { DepartmentPickerDialog, type DepartmentPickerDialogProps } from './DepartmentPickerDialog';
export { DepartmentPickerTreeRow } from './DepartmentPickerTreeRow';
export { DepartmentTreeSelect, type DepartmentTreeSelectProps } from './DepartmentTreeSelect';
export {
  buildDepartmentTree,
  departmentPath,
  flattenDepartmentTree,
  type HrDepartment,
  type HrDepartmentNode,
  toggled,
} from './departmentTree';
export { EmployeePickerDialog, type EmployeePickerDialogProps } from './EmployeePickerDialog';
export { ExpandButton } from './ExpandButton';
export { isHrFeatureEnabled } from './hrFeatures';
export { MemberAccountPicker, type MemberAccountPickerProps } from './MemberAccountPicker';
export { MemberAvatar } from './MemberAvatar';
export { MemberDepartmentPicker, type MemberDepartmentPickerProps } from './MemberDepartmentPicker';
export type { PickerDepartment, PickerMember } from './memberPicking';
export {
  filterActiveMembers,
  memberSecondaryText,
  normalizeTeamMember,
  pickMembersInOrder,
  type RawTeamMember,
  type TeamMember,
  teamRoleLabel,
  uniqueIds,
} from './members';
export { type Picked, PickerField, pickedSummary } from './PickerField';
export { PickerFieldButton } from './PickerFieldButton';
export type { EmployeePickerItem, EmployeeScope, EmployeeSource } from './useEmployeeList';
export { VirtualRows } from './VirtualRows';
export { WechatBindingBadge } from './WechatBindingBadge';
