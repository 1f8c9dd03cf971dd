/*
 * Shows how a project's cloud copy and its members stand, and lets the user change both from one
 * drawer. The collaboration record loaded here feeds the version line and the member list, and the
 * list writes a fresh record back after an addition, so the two stay in step. Pulling, syncing and
 * adding members share one lock. A transfer that ends by handing the work over to the assistant
 * closes the drawer; any other result leaves it open.
 */
import { useState } from 'react';
import { type CodeProject, type CodeProjectCollaboration, enterpriseApi } from '../../../api';
import {
  AddMemberIcon,
  Box,
  Button,
  Divider,
  FormDialog,
  MemberAvatar,
  MemberDepartmentPicker,
  NoticeAlert,
  OverlayFrame,
  oneLine,
  RecordBody,
  toast,
  useRecord,
  useSave,
} from '../../../kit';
import { PullIcon, PushIcon } from '../icons';
import { caption, column, heading, row } from '../looks';
import { enabledPaths } from '../model/workspaces';
import { pullFromCloud, type SyncResult, syncToCloud } from '../store/cloudCode';
import { toastFailure, withUserMessage } from '../store/failures';
import { useWorkspace } from '../useWorkspace';
import { projectRoles } from './roles';
import { folderField } from './WorkspaceRows';

/**
 * Serves as the record name, as the save name and, through the alias below, as the lock.
 */
const name = 'code-collaboration';
/** One sync, pull or addition of members at a time. */
const lock = name;

/** A project's members, and synchronizing its code with the cloud. */
export function CollaborationPanel({ project, onClose }: { project: CodeProject; onClose(): void }) {
  const ws = useWorkspace();
  // True while the sync form is open on top of the drawer. The transfer itself is tracked by the
  // two saves below, not by this flag.
  const [syncing, setSyncing] = useState(false);
  const record = useRecord(name, project.id, id =>
    withUserMessage('协作信息加载失败，请重试', () => enterpriseApi.getCodeProjectCollaboration(id)),
  );
  // Closes the drawer for the result 'handed-over' alone. With any other result the comparison is
  // false, `onClose` is skipped and the user stays here.
  const leaveForAssistant = (result: SyncResult) => result === 'handed-over' && onClose();
  // Takes no input, which is why the button calls `run(undefined)`. The result passes through
  // `leaveForAssistant` inside the save, so a rejected pull never reaches it and the drawer stays
  // open.
  const pull = useSave(name, () => withUserMessage('拉取失败', () => pullFromCloud(ws, project.id)).then(leaveForAssistant), { lock });
  // Gets its input from the sync form. The description is trimmed here because the form's `ready`
  // check trims only for its own test and passes on the text as typed.
  const sync = useSave(
    name,
    ({ workspacePath, description }: { workspacePath: string; description: string }) =>
      withUserMessage('同步失败，请先拉取云端最新代码', () => syncToCloud(ws, project.id, workspacePath, description.trim())).then(
        leaveForAssistant,
      ),
    { lock },
  );
  // Opens the form only with a desktop bridge and a local folder, since there is nothing to upload
  // otherwise. In the other case the button still responds, with a hint to add and enable a folder
  // first.
  const startSync = () => (ws.bridge && project.localPath ? setSyncing(true) : toast.info('请先在应用管理中添加并启用一个工作区'));
  return (
    <OverlayFrame as="drawer" width={460} title="协作" subtitle={project.name} onClose={onClose}>
      <RecordBody record={record}>
        {collaboration => (
          <Box sx={column}>
            <Box component="h3" sx={heading}>
              云端代码
            </Box>
            <Box sx={caption}>
              {collaboration.headCommitSha ? `当前云端版本 ${collaboration.headCommitSha.slice(0, 7)}。` : '云端还没有代码。'}
              双方都有修改时，AI 会帮你合并。
            </Box>
            <Box sx={row}>
              <Button variant="contained" startIcon={<PushIcon />} disabled={pull.busy} onClick={startSync}>
                同步到云端
              </Button>
              <Button variant="outlined" startIcon={<PullIcon />} disabled={pull.busy} onClick={() => pull.run(undefined)}>
                {pull.busyIds.size > 0 ? '正在拉取…' : '拉取最新代码'}
              </Button>
            </Box>
            <Divider sx={{ my: 1 }} />
            <Members projectId={project.id} collaboration={collaboration} onChanged={record.set} />
          </Box>
        )}
      </RecordBody>
      {syncing && (
        <FormDialog
          title="同步到云端"
          width={520}
          columns={1}
          start={{ description: '', workspacePath: project.localPath }}
          fields={[
            { key: 'description', label: '更新说明', type: 'long', required: true, maxLength: 500 },
            { key: 'workspacePath', ...folderField('同步目录', enabledPaths(ws.get().workspaces[project.id])) },
          ]}
          ready={({ description, workspacePath }) => description.trim() !== '' && workspacePath !== ''}
          submitText="开始同步"
          busyText="同步中…"
          onSubmit={sync.run}
          onClose={() => setSyncing(false)}
        />
      )}
    </OverlayFrame>
  );
}

interface MembersProps {
  projectId: string;
  collaboration: CodeProjectCollaboration;
  /**
   * Receives the complete reloaded record, which replaces the one held by the panel, so `members`
   * here changes with it.
   */
  onChanged(collaboration: CodeProjectCollaboration): void;
}

/**
 * Lists the members and, for those allowed to manage them, offers the picker. It keeps no member
 * list of its own: what it shows comes from the `collaboration` prop, and an addition shows up
 * once `onChanged` has delivered a new record.
 */
function Members({ projectId, collaboration: { access, members }, onChanged }: MembersProps) {
  const [picking, setPicking] = useState(false);
  // Doubles as the record id of the three lookups below and as the condition for showing the add
  // button. It is undefined for people who may not manage members.
  const managed = access.canManageMembers ? projectId : undefined;
  const candidates = useRecord(name, managed, id =>
    withUserMessage('协作成员加载失败，请重试', () => enterpriseApi.listCodeProjectMemberCandidates(id)),
  );
  // A failure here costs only the grouping: a warning appears, the picker gets an empty department
  // list and people can still be chosen.
  const departments = useRecord('code-collaboration-departments', managed, () => enterpriseApi.listDepartments());
  // The candidates come without their phone numbers, by which people also search.
  const team = useRecord('code-collaboration-phones', managed, () => enterpriseApi.listMembers());
  // Gives undefined while the member list is missing or when it has no such person; the candidate
  // is then offered without a subtitle.
  const phoneOf = (id: string) => team.value?.members.find(({ userId }) => userId === id)?.loginPhone;
  const offered = (candidates.value?.members ?? []).map(({ userId, displayName }) => ({
    id: userId,
    name: displayName,
    subtitle: phoneOf(userId),
  }));

  // Adds the chosen people one after another, then refreshes what is on screen and reports the
  // outcome once for the whole batch.
  const add = useSave(
    'code-collaboration',
    async (userIds: string[]) => {
      // Each failed request is caught on its own, so one refusal doesn't stop the rest. If three
      // people are chosen and the second fails, the first and third are still added and the error
      // toast names the second. The id stands in for a name that is empty or not found.
      const failed: string[] = [];
      for (const userId of userIds)
        await enterpriseApi
          .addCodeProjectMember(projectId, { userId, role: 'collaborator' })
          .catch(() => failed.push(offered.find(({ id }) => id === userId)?.name || userId));
      // Not awaited, because the toast doesn't depend on the candidate list.
      void candidates.reload();
      // Awaited, so the list is up to date before the toast appears. A failed refresh gets its own
      // message and doesn't turn additions that went through into failures.
      await enterpriseApi.getCodeProjectCollaboration(projectId).then(onChanged, error => toastFailure(error, '成员列表刷新失败'));
      if (failed.length > 0) toast.error(`${failed.join('、')} 添加失败，请重试`);
      else toast.success(`已添加 ${userIds.length} 位协作成员`);
    },
    { lock },
  );
  // Drops people who are already members, so that confirming them again sends no request. If
  // nobody is left, no save starts and no toast appears.
  function addChosen(userIds: string[]) {
    const added = userIds.filter(id => !members.some(({ userId }) => userId === id));
    if (added.length > 0) void add.run(added);
  }
  return (
    <>
      <Box sx={{ ...row, justifyContent: 'space-between' }}>
        <Box component="h3" sx={heading}>
          协作成员（{members.length}）
        </Box>
        {managed && (
          <Button startIcon={<AddMemberIcon />} disabled={add.busy || !candidates.value} onClick={() => setPicking(true)}>
            添加成员
          </Button>
        )}
      </Box>
      {candidates.error && (
        <NoticeAlert severity="error" action={<Button onClick={candidates.reload}>重试</Button>}>
          {candidates.error}
        </NoticeAlert>
      )}
      {departments.error && <NoticeAlert severity="warning">部门加载失败，仍可从全部成员中选择。</NoticeAlert>}
      {members.map(({ userId, displayName, role }) => (
        <Box key={userId} sx={row}>
          <MemberAvatar name={displayName} />
          <Box sx={{ ...oneLine, flex: 1 }}>{displayName}</Box>
          <Box sx={caption}>{projectRoles.label(role)}</Box>
        </Box>
      ))}
      {picking && (
        <MemberDepartmentPicker
          open
          mode="member"
          title="添加协作成员"
          members={offered}
          departments={departments.value?.departments ?? []}
          selectedIds={nobody}
          onConfirm={addChosen}
          onClose={() => setPicking(false)}
        />
      )}
    </>
  );
}

/**
 * Kept outside the component so that the picker receives the same array on each render instead of
 * a new empty one.
 */
const nobody: string[] = [];
