/*
 * Lets a user choose who else in the team may use a skill: nobody, everyone, certain departments
 * or certain members. The stored shares are loaded, reduced to a grant whose ids still exist, and
 * edited in a form that saves the grant as a whole. The radio buttons set the mode, and the two
 * modes that need ids share one picker, configured by a table. The form also gets a way to read
 * the stored grant again.
 */
import { useState } from 'react';
import {
  automationApi,
  type BrowserShareMode,
  type BrowserSkill,
  type BrowserSkillGrant,
  type BrowserSkillShares,
} from '../../../api/browser';
import {
  FormControlLabel,
  FormDialog,
  type FormStore,
  MemberDepartmentPicker,
  NoticeAlert,
  OverlayFrame,
  PickerFieldButton,
  Radio,
  RadioGroup,
  RegionalLoading,
  Stack,
  useRecord,
  useSave,
} from '../../../kit';
import { Note, panelFrame } from '../editor/panels';

const choices: [mode: BrowserShareMode, title: string, note: string][] = [
  ['private', '仅自己使用', '收回其他人的使用权限'],
  ['enterprise', '共享给全团队', '团队内所有当前及未来成员都可以使用'],
  ['department', '共享给部门', '所选部门及其所有子部门成员都可以使用'],
  ['member', '共享给成员', '只授权给指定成员'],
];
/**
 * Keyed by the two modes that need ids. The field entry names the grant property holding them, and
 * "as const" keeps it a literal type, so grant[field] is known to be a list of ids.
 */
const pickers = {
  department: {
    field: 'departmentIds',
    label: '共享给部门',
    placeholder: '选择部门',
    title: '选择共享部门',
    unit: '个部门',
    hint: '所选部门及其所有子部门成员都会获得权限；以后新加入的成员也自动生效。',
  },
  member: {
    field: 'memberIds',
    label: '共享给成员',
    placeholder: '选择成员',
    title: '选择共享成员',
    unit: '位成员',
    hint: '使用统一成员选择器，可按组织架构筛选并搜索成员。',
  },
} as const;

/**
 * A department or member grant needs at least one id, so mode 'member' with an empty list isn't
 * ready to save. The other two modes need no ids.
 */
const isComplete = (grant: BrowserSkillGrant) =>
  grant.mode === 'department' || grant.mode === 'member' ? grant[pickers[grant.mode].field].length > 0 : true;

/** The stored grant without departments and members that no longer exist, and without the skill's creator. */
const toGrant = ({ mode, departmentIds, memberIds, departments, members }: BrowserSkillShares, skill: BrowserSkill): BrowserSkillGrant => ({
  mode,
  departmentIds: departmentIds.filter(id => departments.some(department => department.id === id)),
  memberIds: memberIds.filter(id => id !== skill.memberId && members.some(({ userId }) => userId === id)),
});

/** Edits who else in the team may use a skill. */
export function ShareDialog({ skill, onClose }: { skill: BrowserSkill; onClose(): void }) {
  const { value, error } = useRecord('browser-skill-shares', skill.id, id => automationApi.getBrowserSkillShares(id));
  const save = useSave('browser-skills', (grant: BrowserSkillGrant) => automationApi.saveBrowserSkillShares(skill.id, grant), {
    report: 'caller',
  });
  const frame = {
    title: `设置《${skill.name}》的共享范围`,
    subtitle: '所有人共同使用同一条技能记录，修改后无需重复同步。',
    width: 520,
    onClose,
  };
  // The form takes its start value from the loaded shares, so until they arrive the same frame
  // shows the error or a loading state.
  if (!value)
    return <OverlayFrame {...frame}>{error ? <NoticeAlert severity="error">{error}</NoticeAlert> : <RegionalLoading />}</OverlayFrame>;

  // Leaves the creator out of the members on offer, as toGrant does for the chosen ids; otherwise
  // the picker would list someone the start value drops. Stored ids [creator, A, B], with B no
  // longer a member, start as [A].
  const shares = { ...value, members: value.members.filter(({ userId }) => userId !== skill.memberId) };
  // The fresh read goes through toGrant like the start value does. Raw shares that still name a
  // removed department would differ from the start although nobody had changed the grant. textOf
  // finds a title for a mode and gives undefined for other values, such as lists of ids.
  const stored = {
    read: async () => toGrant(await automationApi.getBrowserSkillShares(skill.id), skill),
    labelOf: () => '共享范围',
    textOf: (mode: unknown) => choices.find(([value]) => value === mode)?.[1],
  };
  return (
    <FormDialog {...frame} start={toGrant(value, skill)} stored={stored} ready={isComplete} submitText="保存共享范围" onSubmit={save.run}>
      {form => <ShareFields form={form} shares={shares} />}
    </FormDialog>
  );
}

function ShareFields({ form: { values, set }, shares }: { form: FormStore<BrowserSkillGrant>; shares: BrowserSkillShares }) {
  const [picking, setPicking] = useState(false);
  // Undefined for 'private' and 'enterprise', which hides the picker and its button.
  const kind = values.mode === 'department' || values.mode === 'member' ? values.mode : undefined;
  const picker = kind && pickers[kind];
  // The ids for the current mode. Changing the mode doesn't clear the other list, so switching
  // from departments to members and back keeps the chosen departments, and the saved grant carries
  // both lists.
  const chosen = picker ? values[picker.field] : [];
  // Departments hand on their source just for the two values compared below; for others the spread
  // of false adds no property. Members are mapped to the id, name and subtitle shape the picker
  // takes, with a fixed text for someone without a department.
  return (
    <Stack spacing={2}>
      <RadioGroup aria-label="共享范围" value={values.mode} onChange={(_, mode) => set({ mode: mode as BrowserShareMode })} sx={{ gap: 1 }}>
        {choices.map(([mode, title, note]) => (
          <FormControlLabel
            key={mode}
            value={mode}
            control={<Radio size="small" />}
            disableTypography
            label={
              <div>
                {title}
                <Note>{note}</Note>
              </div>
            }
            sx={{ ...panelFrame, m: 0, py: 1 }}
          />
        ))}
      </RadioGroup>
      {kind && picker && (
        <>
          <PickerFieldButton
            icon={kind}
            label={picker.label}
            placeholder={picker.placeholder}
            helperText={picker.hint}
            summary={chosen.length > 0 ? `已选择 ${chosen.length} ${picker.unit}` : ''}
            onClick={() => setPicking(true)}
          />
          <MemberDepartmentPicker
            open={picking}
            multiple
            mode={kind}
            title={picker.title}
            selectedIds={chosen}
            departments={shares.departments.map(({ source, ...department }) => ({
              ...department,
              ...((source === 'local' || source === 'wecom') && { source }),
            }))}
            members={shares.members.map(({ userId, displayName, avatarUrl, departmentNames }) => ({
              id: userId,
              name: displayName,
              avatarUrl,
              subtitle: departmentNames?.join(' / ') || '未加入部门',
            }))}
            onClose={() => setPicking(false)}
            onConfirm={ids => {
              // Replaces the whole list for the current mode. Closing the picker without
              // confirming leaves the grant untouched.
              set({ [picker.field]: ids });
              setPicking(false);
            }}
          />
        </>
      )}
    </Stack>
  );
}
