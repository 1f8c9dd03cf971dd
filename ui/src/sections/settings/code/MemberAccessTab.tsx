/*
 * Shows which members have code access and lets a manager grant, change or withdraw it. Single
 * changes are made from the table and saved at once; grants for many go through a dialog that
 * picks the version, preceded by a member picker unless everyone is meant. Lists, saves and
 * unfinished grants live in the `access` object passed in, so this code keeps only the open step,
 * the page and the form. Members split into those who already have a grant, shown in the table,
 * and the eligible ones, who alone can receive a new one.
 */
import { useState } from 'react';
import type { CodeMode, MemberCodeAccess } from '../../../api';
import {
  Box,
  Button,
  type Column,
  codeTable,
  DataTable,
  FormControlLabel,
  FormDialog,
  FormLabel,
  MemberAvatar,
  MemberDepartmentPicker,
  NoticeAlert,
  OverflowMenuButton,
  PageHeader,
  PagerBar,
  Radio,
  RadioGroup,
  RegionalLoading,
  Spinner,
  Stack,
  Switch,
  ToneChip,
  teamRoleLabel,
} from '../../../kit';
import { captionLook, RetryNotice, SettingSwitchRow } from '../settingsControls';
import { isGranted } from './grantCodeAccessBatch';
import type { MemberAccess } from './useMemberAccess';

const modes = codeTable({ disabled: ['未开通'], standard: ['标准 Code'], full: ['全功能 Code'] });
/**
 * `||` rather than `??`, so that an empty display name also gives way to the user id.
 */
const nameOf = ({ displayName, userId }: MemberCodeAccess) => displayName || userId;
const pageSize = 10;

interface Props {
  access: MemberAccess;
  publishingEnabled: boolean;
}

export function MemberAccessTab({ access, publishingEnabled }: Props) {
  const { list, members, eligible, organisation, pending, loadOrganisation, batch, busy } = access;
  // The open dialog: the member picker, or the grant dialog for all eligible members or for the picked user ids.
  const [step, setStep] = useState<'picking' | 'all' | string[]>();
  const granted = members.filter(isGranted);

  // The organisation is loaded before anything opens, and a failed load leaves the step as it was.
  // `all` then goes straight to the grant dialog, `selected` to the picker first. Each button
  // shows the spinner only for its own scope.
  const opener = (scope: 'all' | 'selected', text: string) => (
    <Button
      variant={scope === 'all' ? 'outlined' : 'contained'}
      disabled={busy || !list.value}
      startIcon={loadOrganisation.busyIds.has(scope) && <Spinner placement="inline" color="inherit" />}
      onClick={async () => (await loadOrganisation.run(scope)).ok && setStep(scope === 'all' ? 'all' : 'picking')}
    >
      {text}
    </Button>
  );
  // Members that can't be found or have no display name appear by id, as in `u42（标准 Code）`. The
  // notice's retry sends just these pending entries again, each with the mode it was requested
  // with.
  const pendingNames = pending.map(
    ({ userId, mode }) => `${members.find(member => member.userId === userId)?.displayName || userId}（${modes.label(mode)}）`,
  );
  // The picker lists granted members as selected and locked, so they can be seen but not taken
  // away there. Its confirmed ids become the next step directly. An empty array is truthy, so even
  // an empty choice opens the grant dialog, which then says that there is nobody to add.
  return (
    <>
      <PageHeader
        level="section"
        title="已授权成员"
        description={publishingEnabled ? '修改自动保存，发布权限按需开启。' : '修改自动保存。'}
        actions={
          <>
            {opener('all', '全员开通')}
            {opener('selected', '批量添加成员')}
          </>
        }
      />
      {batch.busyIds.size > 0 && <Box sx={captionLook}>正在批量开通，请等待完成…</Box>}
      {pending.length > 0 && (
        <RetryNotice action="重试未完成成员" disabled={busy} onRetry={() => batch.run(pending)}>
          {pending.length} 位成员尚未开通：{pendingNames.join('、')}
        </RetryNotice>
      )}
      {list.value && <GrantedMembers access={access} publishingEnabled={publishingEnabled} />}
      {list.loading && <RegionalLoading label="正在加载成员权限" />}
      {!list.value && list.error && (
        <RetryNotice action="重试" onRetry={list.reload}>
          {list.error}
        </RetryNotice>
      )}
      <MemberDepartmentPicker
        open={step === 'picking'}
        mode="member"
        title="添加 Code 成员"
        allowSelectAll
        members={[...granted, ...eligible].map(member => ({
          id: member.userId,
          name: nameOf(member),
          avatarUrl: member.avatarUrl,
          subtitle: `${isGranted(member) ? '已添加 · ' : ''}${teamRoleLabel(member)} · 平台上限：${modes.label(member.platformMaxMode)}`,
          departmentIds: organisation?.members.find(({ userId }) => userId === member.userId)?.departmentIds,
        }))}
        departments={organisation?.departments ?? []}
        selectedIds={granted.map(({ userId }) => userId)}
        lockedIds={granted.map(({ userId }) => userId)}
        emptyDepartmentsText="暂无组织架构，请在团队管理中检查组织同步配置。"
        onConfirm={setStep}
        // The picker also calls this after `onConfirm`, when the grant dialog is already the current step.
        onClose={() => setStep(current => (current === 'picking' ? undefined : current))}
      />
      {step && step !== 'picking' && (
        <GrantDialog access={access} publishingEnabled={publishingEnabled} chosen={step} onClose={() => setStep(undefined)} />
      )}
    </>
  );
}

function GrantedMembers({ access: { members, change, busy }, publishingEnabled }: Props) {
  const [wantedPage, setPage] = useState(1);
  const granted = members.filter(isGranted);
  // Keeps the page within range when the list shrinks. With 21 members page 3 exists; after one
  // removal 20 remain, and the view moves to page 2. The inner maximum keeps page 1 for an empty
  // list.
  const page = Math.min(wantedPage, Math.max(1, Math.ceil(granted.length / pageSize)));

  const identity = (member: MemberCodeAccess) => (
    <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
      <MemberAvatar name={nameOf(member)} url={member.avatarUrl} size={28} />
      <span>{nameOf(member)}</span>
      <ToneChip label={teamRoleLabel(member)} />
    </Stack>
  );
  // A change carries mode and publishing right together, so the present mode is sent along
  // unchanged. Owners have the right by role and can't switch it off here.
  const publishing = ({ userId, role, canPublish, enterpriseGrantedMode: mode }: MemberCodeAccess) => (
    <FormControlLabel
      label={role === 'owner' ? '负责人自动拥有' : '允许发布'}
      disabled={busy || role === 'owner'}
      slotProps={{ typography: { sx: { fontSize: 'inherit' } } }}
      sx={{ gap: 0.5, ml: -0.5 }}
      control={<Switch size="small" checked={canPublish} onChange={(_, on) => change.run({ userId, mode, canPublish: on })} />}
    />
  );
  function menu(member: MemberCodeAccess) {
    const { userId, role, canPublish, platformMaxMode: maxMode, enterpriseGrantedMode: grantedMode } = member;
    // Hides a mode above the platform's limit and the one already granted. A member limited to
    // `standard` who has `standard` is left with just the removal.
    const switchTo = (mode: CodeMode, allowed: boolean) => ({
      label: `切换为${modes.label(mode)}`,
      hidden: !allowed || grantedMode === mode,
      // The publishing right is passed on as it is, so changing the version doesn't touch it.
      onClick: () => change.run({ userId, mode, canPublish }),
    });
    const ask = {
      title: '移除成员 Code 权限',
      message: `确认移除“${nameOf(member)}”的 Code 权限？该成员之后将无法继续进入 Code 工作区。`,
      confirmText: '确认移除',
    };
    // Removal is an ordinary change to `disabled` that withdraws the publishing right as well.
    const remove = { label: '移除成员权限', danger: true, ask, onClick: () => change.run({ userId, mode: 'disabled', canPublish: false }) };
    // Standard needs any platform limit other than `disabled`, while the full mode needs the limit
    // to be `full`.
    const actions = [switchTo('standard', maxMode !== 'disabled'), switchTo('full', maxMode === 'full'), remove];
    // Owners keep the button but get no actions, so their access can't be changed or removed from
    // this menu.
    return <OverflowMenuButton label={nameOf(member)} disabled={busy} actions={role === 'owner' ? [] : actions} />;
  }
  // The column shows the mode in effect, whereas the menu compares with the mode granted by the
  // enterprise, so the two can differ for a member.
  const columns: Column<MemberCodeAccess>[] = [
    { title: '成员', width: 260, cell: identity },
    { title: '编程权限', cell: ({ effectiveMode }) => modes.label(effectiveMode) },
    ...(publishingEnabled ? [{ title: '正式发布', width: 200, cell: publishing }] : []),
    { title: '', key: 'actions', width: 64, cell: menu },
  ];
  // Paging happens here on the loaded list: page 2 shows the rows from index 10 up to, but not
  // including, 20.
  return (
    <div>
      <DataTable
        label="已授权成员"
        rowKey="userId"
        rows={granted.slice((page - 1) * pageSize, page * pageSize)}
        columns={columns}
        empty={{ title: '尚未添加成员', description: '添加后才能在桌面端使用 Code。' }}
      />
      {granted.length > 0 && <PagerBar page={page} pageSize={pageSize} total={granted.length} onChange={setPage} />}
    </div>
  );
}

function GrantDialog({
  access: { eligible, batch },
  publishingEnabled,
  chosen,
  onClose,
}: Props & { chosen: 'all' | string[]; onClose(): void }) {
  // Goes through the eligible members rather than the chosen ids, so the locked members that the
  // picker may report back drop out and keep the grant they have.
  const requested = eligible.filter(({ userId }) => chosen === 'all' || chosen.includes(userId));
  // One limited member blocks the full version for the whole batch: with five requested and one
  // capped at `standard`, `limited` is 1 and only the standard version can be granted.
  const limited = requested.filter(({ platformMaxMode }) => platformMaxMode !== 'full').length;
  // `requested` is worked out anew on each render, so `ready` checks the limit again in case the
  // full version was chosen before the members changed. On submit each member gets the same mode
  // and publishing right. The cast widens the start value so that the form can also hold `full`.
  return (
    <FormDialog
      width={480}
      title={`${chosen === 'all' ? '全员' : '批量'}开通 Code · 选择版本`}
      start={{ mode: 'standard' as CodeMode, canPublish: false }}
      ready={({ mode }) => requested.length > 0 && (mode !== 'full' || limited === 0)}
      submitText="确认开通"
      busyText="确认开通"
      onSubmit={form => batch.run(requested.map(({ userId }) => ({ userId, ...form })))}
      onClose={onClose}
    >
      {({ values, set }) => (
        <Stack spacing={1.5}>
          <div>将为 {requested.length} 位成员开通所选版本。已有授权保持不变。</div>
          <div>
            <FormLabel id="code-grant-mode">开通版本</FormLabel>
            <RadioGroup row aria-labelledby="code-grant-mode" value={values.mode} onChange={(_, mode) => set({ mode: mode as CodeMode })}>
              <FormControlLabel value="standard" label="标准版" control={<Radio />} />
              <FormControlLabel value="full" label="全功能版" disabled={limited > 0} control={<Radio />} />
            </RadioGroup>
          </div>
          {limited > 0 && (
            <NoticeAlert severity="warning" colorMode="semantic">
              所选成员中有 {limited} 位受企业或平台权限上限限制，无法开通全功能版。请选择标准版，或重新选择成员。
            </NoticeAlert>
          )}
          {publishingEnabled && (
            <SettingSwitchRow
              label="允许发布"
              desc="勾选后，本次新开通的成员可以正式发布应用。"
              checked={values.canPublish}
              disabled={requested.length === 0}
              onChange={canPublish => set({ canPublish })}
            />
          )}
          {requested.length === 0 && <NoticeAlert severity="info">没有需要新开通的成员，请返回重新选择。</NoticeAlert>}
          {chosen === 'all' && <Box sx={captionLook}>以后新增成员需另行开通。</Box>}
        </Stack>
      )}
    </FormDialog>
  );
}
