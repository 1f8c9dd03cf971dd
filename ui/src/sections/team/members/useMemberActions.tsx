/*
 * Builds a member row's action menu and the dialogs that some of its entries open. One `open`
 * state, shared by the rows, remembers the chosen dialog and member; a menu entry sets it, and the
 * returned `dialogs` element is drawn from it. Enabling, disabling and the dialogs' edits end in
 * the same `change` save, which sends a patch for one user id. Editing departments and restoring
 * go back to the caller through its callbacks.
 */
import { useState } from 'react';
import { enterpriseApi, type MemberPatch } from '../../../api';
import {
  Box,
  Button,
  type Command,
  type FieldDefinition,
  type FieldProps,
  FormDialog,
  type Outcome,
  OverflowMenuButton,
  OverlayFrame,
  TextField,
  useSave,
} from '../../../kit';
import { teamData, type Viewer } from '../viewer';
import { type ActionMember, canEditMemberNickname, canManageMemberPermissions, hasResigned, memberRoleLabels } from './memberRules';

/** Given only where the viewer manages the team's own departments. */
interface DepartmentActions<Member> {
  /**
   * Leaving it out hides the department entry.
   */
  onEditDepartments?(member: Member): void;
  /**
   * Without it, the restore entry of a resigned member gives way to a disabled notice.
   */
  onRestore?(member: Member): void;
}

/**
 * Carries its own success text, since one save serves several kinds of change.
 */
interface Change {
  userId: string;
  patch: MemberPatch;
  success: string;
}

/** The actions menu of a member's row. The caller renders `dialogs` once. */
export function useMemberActions<Member extends ActionMember>(
  viewer: Viewer,
  { onEditDepartments, onRestore }: DepartmentActions<Member> = {},
) {
  const [open, setOpen] = useState<{ dialog: keyof typeof dialogs; member: Member }>();
  // Saved under the team's cache name, so that members, roles and departments reload and the rows
  // show the new state.
  const change = useSave(teamData, ({ userId, patch }: Change) => enterpriseApi.updateMember(userId, patch), {
    success: (_answer, { success }) => success,
    failure: '操作失败',
    idOf: ({ userId }) => userId,
  });

  function commandsOf(member: Member): Command[] {
    const { userId, displayName, status } = member;
    // Needs both the viewer's right to manage the team and the rule for this particular member.
    const allowed = viewer.managesTeam && canManageMemberPermissions(member, viewer.currentUserId);
    const show = (dialog: keyof typeof dialogs) => () => setOpen({ dialog, member });
    // A resigned member gets none of the usual entries. With `allowed`, exactly one of these two
    // shows, depending on `onRestore`; without it, neither does.
    if (hasResigned(member))
      return [
        { label: '恢复员工', positive: true, hidden: !allowed || !onRestore, onClick: () => onRestore?.(member) },
        { label: '该员工已离职，请联系管理员恢复', disabled: true, hidden: !allowed || onRestore !== undefined, onClick() {} },
      ];
    const stopped = status === 'disabled';
    // The department entry doesn't look at `allowed`: being given the callback is the permission.
    // Disabling and enabling exclude each other through `stopped`, so a permitted viewer sees one
    // of the two.
    return [
      { label: '修改团队昵称', hidden: !canEditMemberNickname(member, viewer.currentUserRole), onClick: show('nickname') },
      { label: '修改成员角色', hidden: !allowed, onClick: show('role') },
      { label: '编辑所属部门', hidden: !onEditDepartments || stopped, onClick: () => onEditDepartments?.(member) },
      { label: '修改成员额度', hidden: !allowed, onClick: show('quota') },
      {
        label: '停用成员',
        danger: true,
        hidden: !allowed || stopped,
        ask: { title: '确认停用成员', message: `停用后，“${displayName}”将无法进入本团队，可以随时重新启用。`, confirmText: '确认停用' },
        onClick: () => change.run({ userId, patch: { status: 'disabled' }, success: '已停用' }),
      },
      {
        label: '启用成员',
        positive: true,
        hidden: !allowed || !stopped,
        onClick: () => change.run({ userId, patch: { status: 'active' }, success: '已启用' }),
      },
    ];
  }

  const close = () => setOpen(undefined);
  /** The dialog closes at once; the outcome follows as a toast. */
  async function send(patch: MemberPatch, success: string): Promise<Outcome> {
    // Not awaited: the result returned below is ok whatever the server answers, and the messages
    // of `change` report how it went.
    if (open) void change.run({ userId: open.member.userId, patch, success });
    close();
    return { ok: true, value: undefined };
  }
  // `dialogs` is declared at the end of the module, which works because this line runs on render,
  // after the module has loaded.
  const Dialog = open && dialogs[open.dialog];

  return {
    menuOf: (member: Member) => <OverflowMenuButton label={member.displayName} actions={commandsOf(member)} />,
    dialogs: Dialog && <Dialog member={open.member} videoEnabled={viewer.videoEnabled} onSend={send} onClose={close} />,
  };
}

/**
 * The dialogs share one set of props, so the hook can render whichever is open with the same
 * element.
 */
interface DialogProps {
  member: ActionMember;
  videoEnabled: boolean;
  onSend(patch: MemberPatch, success: string): Promise<Outcome>;
  onClose(): void;
}

const nicknameFields: FieldDefinition<{ nickname: string }>[] = [
  { key: 'nickname', label: '团队昵称', maxLength: 120, hint: '仅在当前团队内展示，不会修改成员的账号昵称' },
];

/**
 * Starts from the name shown now. Blanks alone can't be submitted, and outer blanks are cut before
 * sending.
 */
function NicknameDialog({ member, onSend, onClose }: DialogProps) {
  return (
    <FormDialog
      width="small"
      title="修改团队昵称"
      start={{ nickname: member.displayName }}
      fields={nicknameFields}
      ready={({ nickname }) => nickname.trim() !== ''}
      onSubmit={({ nickname }) => onSend({ displayName: nickname.trim() }, '团队昵称已更新')}
      onClose={onClose}
    />
  );
}

/**
 * A click on a role saves it at once, without a separate submit. The current role is marked by its
 * filled style and `aria-pressed`.
 */
function RoleDialog({ member, onSend, onClose }: DialogProps) {
  return (
    <OverlayFrame width="small" title="修改成员角色" subtitle={member.displayName} onClose={onClose}>
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1.5 }}>
        {(['admin', 'member'] as const).map(role => (
          <Button
            key={role}
            size="large"
            variant={role === member.role ? 'contained' : 'outlined'}
            aria-pressed={role === member.role}
            onClick={() => onSend({ role }, '角色已更新')}
          >
            {memberRoleLabels[role]}
          </Button>
        ))}
      </Box>
    </OverlayFrame>
  );
}

/**
 * Kept as text, because an empty field means no limit and a half-typed number must survive until
 * it is checked.
 */
type QuotaForm = { other: string; video: string };

/**
 * Full-width digits from a Chinese input method count as digits; dropping them would leave the quota unlimited. A decimal point stays, to
 * be refused: without it the quota would be many times as high.
 */
const digitsOf = (text: string) => text.normalize('NFKC').replace(/[^\d.]/g, '');
/**
 * Empty text passes, as it means no limit. '1,500.50' reaches this check as '1500.50' and is
 * refused because of the point.
 */
const notWhole = (text: string) => !/^\d*$/.test(text);

/**
 * Filters on each change, so pasted text is reduced to digits and points as well.
 */
const digitsField = (field: FieldProps<string>) => (
  <TextField
    {...field}
    fullWidth
    placeholder="填数字，不限额请留空"
    onChange={event => field.onChange(digitsOf(event.target.value))}
    slotProps={{ inputLabel: { shrink: true }, htmlInput: { inputMode: 'numeric' } }}
  />
);
/**
 * Null lifts the limit, whereas '0' becomes a quota of 0. The test for empty text keeps them
 * apart, since Number('') is 0 too.
 */
const toQuota = (text: string) => (text === '' ? null : Number(text));

/**
 * A quota of null starts as an empty field, while 0 starts as '0', because `??` replaces just null
 * and undefined. If the team has no video generation, the video quota is neither shown, checked
 * nor sent, so the patch doesn't touch the stored one.
 */
function QuotaDialog({ member, videoEnabled, onSend, onClose }: DialogProps) {
  return (
    <FormDialog<QuotaForm>
      width="small"
      title="修改成员额度"
      subtitle={member.displayName}
      start={{ other: String(member.dailyCreditQuota ?? ''), video: String(member.dailyVideoCreditQuota ?? '') }}
      fields={[
        { key: 'other', label: '其他算力额度', control: digitsField },
        { key: 'video', label: '视频算力额度', control: digitsField, shown: () => videoEnabled },
      ]}
      problemsOf={({ other, video }) => [
        notWhole(other) && ['other', '额度只能是整数'],
        videoEnabled && notWhole(video) && ['video', '额度只能是整数'],
      ]}
      onSubmit={({ other, video }) =>
        onSend({ dailyCreditQuota: toQuota(other), ...(videoEnabled && { dailyVideoCreditQuota: toQuota(video) }) }, '额度已更新')
      }
      onClose={onClose}
    />
  );
}

/**
 * The keys are the values that `open.dialog` may take; a new dialog needs an entry here and a menu
 * command that shows it.
 */
const dialogs = { nickname: NicknameDialog, role: RoleDialog, quota: QuotaDialog };
