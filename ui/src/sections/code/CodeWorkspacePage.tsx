/*
 * Lays out the project sidebar, the chosen project's conversation or an overview of the projects,
 * and the dialogs on top of them. Shared data is read from the workspace store through selectors,
 * while the page's own state holds only which dialog is open and for which project. User actions
 * and requests from other sections call store functions, and what these write to the store comes
 * back through the selectors. The error banner and the deletion dialog follow the same path, each
 * showing itself while its field in the store is filled.
 */
import { useEffect, useState } from 'react';
import type { CodeProject } from '../../api';
import { usePlaceRequest } from '../../host/root';
import { Box, Button, CenteredLoading, ConfirmDialog, NoticeAlert, uiColors, useUnsavedEdits } from '../../kit';
import { Conversation } from './conversation/Conversation';
import { CreateProjectDialog } from './projects/CreateProjectDialog';
import { ProjectFolderDialog } from './projects/ProjectFolderDialog';
import { ProjectHeader } from './projects/ProjectHeader';
import { ProjectOverview } from './projects/ProjectOverview';
import { ProjectSidebar } from './projects/ProjectSidebar';
import { loadCodeProjects } from './store/projects';
import { sendMarketplaceTask } from './store/publishing';
import { forgetDeletedProject } from './store/removal';
import { openProject } from './store/sessions';
import { useWorkspace, useWorkspaceState } from './useWorkspace';

/** The team's code applications on the left, the conversation about the chosen one on the right. */
export function CodeWorkspacePage({ shown }: { shown: boolean }) {
  const ws = useWorkspace();
  const ready = useWorkspaceState(state => state.ready && !state.loading);
  // Undefined when no listed project has the chosen id, in which case the overview takes the place
  // of the header and the conversation.
  const project = useWorkspaceState(({ projects, projectId }) => projects.find(({ id }) => id === projectId));
  const [creating, setCreating] = useState(false);
  const [joining, setJoining] = useState<CodeProject>();

  // Adds up the runs of all sessions, not just the open one: 2 in one session and 1 in another
  // give 3. A missing run or a missing count adds 0.
  const unkept = useWorkspaceState(({ runs }) => Object.values(runs).reduce((count, run) => count + (run?.unkept ?? 0), 0));
  const message = `AI编程里有 ${unkept} 条消息待发送，离开后会丢失。`;
  useUnsavedEdits(unkept > 0 && { title: '放弃待发送的消息？', message, confirmText: '放弃消息' }, { staysOpen: true });

  // Colleagues may have added the user to a project while another section was shown.
  useEffect(() => {
    // Reads `ready` without subscribing to it, so the list is loaded again when the section comes
    // into view and not a second time when the first load ends.
    if (shown && ws.get().ready) void loadCodeProjects(ws);
  }, [shown, ws]);
  usePlaceRequest(
    'code',
    ({ createProject, projectId, marketplaceReview }) => {
      // The order decides: creating wins over any project id, and a marketplace review wins over
      // simply opening the project. A plain id that the workspace doesn't know is ignored.
      if (createProject) setCreating(true);
      else if (projectId && marketplaceReview) void sendMarketplaceTask(ws, { projectId, name: marketplaceReview.projectName });
      else if (projectId && ws.projectOf(projectId)) void openProject(ws, projectId);
    },
    ready,
  );

  // Must stay below the hooks, which React needs in the same order on each render. The dialog
  // choices above belong to the page itself, so they outlast a return to the loading view.
  if (!ready) return <CenteredLoading label="正在加载 Code" minHeight="100%" />;
  const create = () => setCreating(true);
  return (
    <Box data-code-workspace="" sx={{ display: 'flex', height: '100%', minHeight: 0, backgroundColor: uiColors.surface }}>
      <ProjectSidebar onCreate={create} />
      <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minWidth: 0 }}>
        {project && <ProjectHeader key={project.id} project={project} onJoin={() => setJoining(project)} />}
        <PageError />
        {project ? <Conversation project={project} shown={shown} /> : <ProjectOverview onCreate={create} onJoin={setJoining} />}
      </Box>
      {creating && <CreateProjectDialog onClose={() => setCreating(false)} />}
      {joining && <ProjectFolderDialog source={{ project: joining }} onClose={() => setJoining(undefined)} />}
      {shown && <DeletedProjectDialog />}
    </Box>
  );
}

function PageError() {
  const ws = useWorkspace();
  const error = useWorkspaceState(state => state.error);
  const hasProjects = useWorkspaceState(state => state.projects.length > 0);
  if (!error) return null;
  // Offered only while no project is listed, as there is then nothing else on the page to work
  // with.
  const reload = <Button onClick={() => loadCodeProjects(ws, { showLoading: true })}>重新加载</Button>;
  return (
    <NoticeAlert
      severity="error"
      colorMode="semantic"
      closeText="关闭提示"
      action={hasProjects ? undefined : reload}
      onClose={() => ws.set({ error: '' })}
      sx={{ flexShrink: 0, mx: 2, mt: 1.5, maxHeight: 120, overflowY: 'auto', overflowWrap: 'anywhere' }}
    >
      {error}
    </NoticeAlert>
  );
}

function DeletedProjectDialog() {
  const ws = useWorkspace();
  const notice = useWorkspaceState(state => state.deletedNotice);
  const [busy, setBusy] = useState(false);
  if (!notice) return null;
  // Only clears the busy state, on success and on failure alike. The dialog itself goes away when
  // `deletedNotice` becomes empty in the store, so a failed attempt that leaves the notice in
  // place can be repeated.
  async function acknowledge() {
    setBusy(true);
    await forgetDeletedProject(ws).finally(() => setBusy(false));
  }
  return (
    <ConfirmDialog
      open
      hideCancel
      appearance="notice"
      title="应用已被删除"
      message={`“${notice.name}”已被删除，将从你的应用列表中移除。本机文件夹里的代码不受影响。`}
      confirmText="我知道了"
      loading={busy}
      onConfirm={acknowledge}
    />
  );
}
