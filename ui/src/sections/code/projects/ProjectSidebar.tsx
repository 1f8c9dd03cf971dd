/*
 * Renders the navigation column: an entry for all projects, then one collapsible group per project
 * with its sessions inside. What is selected, expanded and loaded lives in the workspace store;
 * the components read it through `useWorkspaceState` and change it through store functions,
 * keeping no copy themselves. Opening a group mounts `SessionRows`, which reads that project's
 * list and draws a `SessionRow` for each session. Each row works out one status badge and offers
 * rename and delete. The highlight follows the store too: overview, project or session, depending
 * on how deep the selection goes.
 */
import type { CodeProject, CodeSession } from '../../../api';
import {
  AddIcon,
  ApplicationsIcon,
  askText,
  Box,
  Button,
  ButtonBase,
  ChevronRightIcon,
  Collapse,
  type Command,
  formatChineseDateTime,
  IconButton,
  OverflowMenuButton,
  oneLine,
  radii,
  Spinner,
  semanticTones,
  Tooltip,
  toast,
  uiColors,
  useMediaQuery,
  workspaceTokens,
} from '../../../kit';
import { WorkspaceHead, workspaceMetrics } from '../../../shared/workspace/WorkspaceHead';
import { caption, hairline, row } from '../looks';
import { withUserMessage } from '../store/failures';
import { deleteCodeSession } from '../store/removal';
import { setExpanded } from '../store/sessionLists';
import { beginSession, expandProject, loadProjectSessions, newestFirst, openProject, renameCodeSession, select } from '../store/sessions';
import { hasLocalRun, type SessionRef, type Workspace, type WorkspaceState } from '../store/workspace';
import { useWorkspace, useWorkspaceState } from '../useWorkspace';

/**
 * Elements marked `data-line-action` are hidden by opacity until the line is hovered or holds the
 * focus. Opacity keeps their space, so the text doesn't shift, and keeps them reachable with the
 * Tab key; `display: none` would break both.
 */
const lineLook = (current: boolean) => ({
  ...row,
  gap: 0,
  pr: 0.5,
  borderRadius: `${radii.control}px`,
  backgroundColor: current ? workspaceTokens.navActiveBg : undefined,
  '&:hover': { backgroundColor: current ? workspaceTokens.navActiveHoverBg : uiColors.canvas },
  '&:not(:hover, :focus-within) [data-line-action]': { opacity: 0 },
});
/**
 * `minWidth: 0` lets the button shrink below the width of its text inside the flex line, which a
 * long title needs in order to be cut off instead of pushing the actions out.
 */
const lineButton = { flex: 1, minWidth: 0, display: 'block', py: 0.75, font: 'inherit', textAlign: 'left' } as const;

export function ProjectSidebar({ onCreate }: { onCreate(): void }) {
  const ws = useWorkspace();
  const projects = useWorkspaceState(state => state.projects);
  // An empty project id stands for the overview, which is why the button for all projects calls
  // `select` with ''.
  const showsOverview = useWorkspaceState(state => !state.projectId);
  return (
    <Box
      component="nav"
      aria-label="应用与会话"
      sx={{ display: 'flex', flexDirection: 'column', flexShrink: 0, width: workspaceMetrics.sidebarWidth, borderRight: hairline }}
    >
      <WorkspaceHead title="AI编程">
        <Tooltip title="新建应用">
          <IconButton size="small" onClick={onCreate}>
            <AddIcon sx={{ fontSize: 20 }} />
          </IconButton>
        </Tooltip>
      </WorkspaceHead>
      <Box sx={{ p: 1 }}>
        <Box sx={lineLook(showsOverview)}>
          <ButtonBase sx={{ ...lineButton, ...row, justifyContent: 'start', px: 0.75 }} onClick={() => select(ws, '')}>
            <ApplicationsIcon sx={{ fontSize: 16, color: uiColors.subtle }} />
            全部应用
          </ButtonBase>
        </Box>
      </Box>
      <Box sx={{ flex: 1, overflowY: 'auto', px: 1, pb: 1 }}>
        {projects.map(project => (
          <ProjectGroup key={project.id} project={project} />
        ))}
      </Box>
    </Box>
  );
}

/**
 * The project line is highlighted only while no session is open; once one is, the highlight moves
 * to its `SessionRow`. The arrow just folds or unfolds the group, whereas the name also opens the
 * project.
 */
function ProjectGroup({ project: { id, name } }: { project: CodeProject }) {
  const ws = useWorkspace();
  const open = useWorkspaceState(state => state.expanded[id] ?? false);
  const isCurrent = useWorkspaceState(state => state.projectId === id);
  const hasSession = useWorkspaceState(state => state.sessionId !== '');
  // Folding only clears the flag, while unfolding goes through `expandProject`. The name button
  // reuses this only if the project is both open and current, so clicking the name of an expanded
  // but different project switches to it instead of folding it.
  const toggle = () => (open ? setExpanded(ws, id, false) : void expandProject(ws, id));
  return (
    <Box role="group" aria-label={name}>
      <Box sx={lineLook(isCurrent && !hasSession)}>
        <IconButton size="small" aria-label={open ? '收起会话' : '展开会话'} aria-expanded={open} onClick={toggle}>
          <ChevronRightIcon sx={{ fontSize: 16, rotate: open ? '90deg' : undefined }} />
        </IconButton>
        <ButtonBase
          title={name}
          sx={{ ...lineButton, ...oneLine, fontWeight: 600 }}
          onClick={() => (open && isCurrent ? toggle() : void openProject(ws, id))}
        >
          {name}
        </ButtonBase>
        <Tooltip title="新建应用会话">
          <IconButton data-line-action="" size="small" aria-label={`在${name}中新建会话`} onClick={() => beginSession(ws, id)}>
            <AddIcon sx={{ fontSize: 16 }} />
          </IconButton>
        </Tooltip>
      </Box>
      {open && <SessionRows projectId={id} />}
    </Box>
  );
}

/**
 * Items are drawn whatever the loading state, so sessions already in the list stay visible during
 * a load. The spinner is for a first load only, and the empty hint waits for `loaded`, so it can't
 * appear before the answer is known. Later loads show on the button, which is disabled meanwhile
 * to prevent a second request.
 */
function SessionRows({ projectId }: { projectId: string }) {
  const ws = useWorkspace();
  const list = useWorkspaceState(state => state.sessionLists[projectId]);
  const reducedMotion = useMediaQuery('(prefers-reduced-motion: reduce)');
  // Until the store has an entry for this project, nothing is drawn, not even the empty hint.
  if (!list) return null;
  const { items, loaded, loading, hasMore } = list;
  const note = { ...row, ...caption, py: 0.75, pl: 3.25 };
  return (
    <Box sx={{ mb: 0.5 }}>
      {newestFirst(items).map(session => (
        <SessionRow key={session.id} projectId={projectId} session={session} />
      ))}
      {loading && !loaded && (
        <Box sx={note}>
          <Spinner placement="inline" aria-hidden />
          加载会话…
        </Box>
      )}
      {loaded && items.length === 0 && <Box sx={note}>暂无会话，点击应用右侧 ＋ 新建</Box>}
      <Collapse in={loaded && hasMore} timeout={reducedMotion ? 0 : 'auto'} unmountOnExit>
        <Button
          fullWidth
          size="small"
          disabled={loading}
          aria-label={loading ? '正在加载更多会话' : '加载更多会话'}
          onClick={() => loadProjectSessions(ws, projectId)}
        >
          {loading ? '正在加载…' : '更多会话'}
        </Button>
      </Collapse>
    </Box>
  );
}

/**
 * The action box drops its `data-line-action` mark on the current session, so the menu stays
 * visible there without hovering. The menu sits beside the main button, not inside it, because
 * nested buttons are invalid HTML and a menu click would also select the session.
 */
function SessionRow({ projectId, session }: { projectId: string; session: CodeSession }) {
  const ws = useWorkspace();
  const { id: sessionId, title, updatedAt } = session;
  const isCurrent = useWorkspaceState(state => state.sessionId === sessionId);
  const badge = useWorkspaceState(state => badgeOf(state, projectId, session));
  return (
    <Box data-code-session="" sx={lineLook(isCurrent)}>
      <ButtonBase aria-current={isCurrent || undefined} sx={{ ...lineButton, pl: 3.25 }} onClick={() => select(ws, projectId, sessionId)}>
        <Box title={title} sx={{ ...oneLine, fontSize: 13 }}>
          {title}
        </Box>
        <Box sx={{ ...row, ...caption, color: uiColors.muted, whiteSpace: 'nowrap' }}>
          {formatChineseDateTime(updatedAt)}
          {badge && (
            <Box component="span" sx={{ ...row, gap: 0.5, ...badges[badge].look }}>
              {badge === 'replying' && <Spinner size={10} placement="inline" aria-hidden />}
              {badges[badge].label}
            </Box>
          )}
        </Box>
      </ButtonBase>
      <Box data-line-action={isCurrent ? undefined : ''}>
        <OverflowMenuButton label={title} name={`会话操作：${title}`} actions={sessionCommands(ws, { projectId, sessionId }, title)} />
      </Box>
    </Box>
  );
}

/**
 * Keys must cover everything `badgeOf` can return, as the row looks up label and style directly.
 * The empty `look` lets the replying badge keep the muted caption colour.
 */
const badges = {
  replying: { label: '回复中', look: {} },
  unread: { label: '新消息', look: { px: 0.75, borderRadius: 2, color: uiColors.surface, backgroundColor: semanticTones.error.main } },
  failed: { label: '回复失败', look: { color: semanticTones.error.main } },
};

/** Uses the project's activity once it has loaded; until then, the session's own record. */
function badgeOf({ activity, runs, sessionId }: WorkspaceState, projectId: string, { id, replyStatus, hasUnread }: CodeSession) {
  // Undefined while activity is missing or has no entry for this project; each `??` below then
  // falls back to the session's record. An id absent from a loaded list gives false, which `??`
  // keeps: with loaded, empty lists, a record still saying 'replying' shows no badge.
  const marks = activity?.[projectId];
  // Order sets the priority: replying hides unread, and unread hides failed. A run on this
  // computer counts at once, whatever the activity says.
  if (hasLocalRun(runs[id]) || (marks?.replyingSessionIds.includes(id) ?? replyStatus === 'replying')) return 'replying';
  // The open session is never marked unread, since its messages are on screen, but it can still go
  // on to show a failed reply.
  if (id !== sessionId && (marks?.unreadSessionIds.includes(id) ?? hasUnread)) return 'unread';
  return (marks?.failedSessionIds.includes(id) ?? replyStatus === 'failed') ? 'failed' : undefined;
}

/**
 * In both actions the success toast comes after the await, so a rejected call skips it and the
 * rejection passes to whoever invoked the action. Renaming asks for text, starting from the
 * current title; deleting carries its confirmation in `ask`.
 */
function sessionCommands(ws: Workspace, session: SessionRef, title: string): Command[] {
  async function rename(typed: string) {
    await withUserMessage('会话标题修改失败', () => renameCodeSession(ws, session, typed));
    toast.success('会话标题已修改');
  }
  async function remove() {
    await withUserMessage('会话删除失败，请稍后重试', () => deleteCodeSession(ws, session));
    toast.success('会话已删除');
  }
  const question = { title: '修改会话标题', message: '', label: '会话标题', start: title, required: false, confirmText: '保存' };
  return [
    { label: '修改标题', onClick: () => void askText(question, rename) },
    {
      label: '删除会话',
      danger: true,
      ask: { title: '删除会话', message: `确定删除“${title}”吗？`, note: '正在进行的回复会停止，本地代码不受影响。', confirmText: '删除' },
      onClick: remove,
    },
  ];
}
