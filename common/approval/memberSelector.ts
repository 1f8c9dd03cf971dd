/*
 * Supplies the labels, starting values and one-line descriptions for the ways of choosing the
 * members of a flow node. The mode decides which other fields a selector has, so changing the mode
 * means taking a new selector from here instead of altering the old one.
 */
import type { ApprovalMemberSelector, ApprovalTemplateField } from '../api/approval';
import { memberFields } from './fields';

type ApprovalMemberMode = ApprovalMemberSelector['mode'];

export const memberModeLabels: Record<ApprovalMemberMode, string> = {
  specified: '指定成员',
  direct_supervisor: '直属上级',
  department_leader: '部门负责人',
  role: '角色',
  form_member: '表单成员',
  initiator_selected: '发起人自选',
};

/**
 * The upper limit for supervisor and department levels; the template check reads it too.
 */
export const highestLevel = 20;

/** The initial values for a mode. Without a mode, the selector for a node that has none. */
export function defaultMemberSelector(
  mode: ApprovalMemberMode = 'direct_supervisor',
  fields: readonly ApprovalTemplateField[] = [],
): ApprovalMemberSelector {
  switch (mode) {
    case 'specified':
      return { mode, archiveIds: [] };
    case 'direct_supervisor':
      return { mode, level: 1 };
    case 'department_leader':
      return { mode, level: 1, departmentSource: 'primary' };
    case 'role':
      return { mode, roleKey: '' };
    case 'form_member':
      // Preselects the first member control of the form. Without one the key stays empty, which
      // the publishing check reports.
      return { mode, fieldKey: memberFields(fields)[0]?.key ?? '' };
    case 'initiator_selected':
      return { mode, min: 1, max: 1 };
  }
}

export function describeMemberSelector(selector: ApprovalMemberSelector): string {
  switch (selector.mode) {
    case 'specified':
      return `指定 ${selector.archiveIds.length} 人`;
    case 'direct_supervisor':
      return `第 ${selector.level} 级直属上级`;
    case 'department_leader':
      return `第 ${selector.level} 级部门负责人`;
    case 'role':
      // An empty key, as in a fresh selector, reads as not set.
      return `角色：${selector.roleKey || '未设置'}`;
    case 'form_member':
      return `表单成员：${selector.fieldKey || '未设置'}`;
    case 'initiator_selected':
      return `发起人自选 ${selector.min}-${selector.max} 人`;
  }
}
