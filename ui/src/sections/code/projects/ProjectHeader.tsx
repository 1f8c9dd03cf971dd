/*
 * Shows the selected project's name and folder and starts the actions that concern it as a whole.
 * Access flags and the presence of the desktop bridge decide which actions are offered. Most open
 * a panel, and a single state value picks which one, so two can't be open together. Publishing
 * keeps separate state because its dialog needs data prepared beforehand. Preview asks for a
 * folder only when several are enabled.
 */
import { useState } from 'react';
import type { CodeProject } from '../../../api';
import { useAppRoot } from '../../../host/root';
import {
  Box,
  Button,
  type Command,
  ExpandMoreIcon,
  FormDialog,
  fontSizes,
  MembersIcon,
  Menu,
  MenuItem,
  oneLine,
  runCommand,
  toast,
} from '../../../kit';
import { WorkspaceHead } from '../../../shared/workspace/WorkspaceHead';
import { PreviewIcon, PublishIcon } from '../icons';
import { caption, heading } from '../looks';
import { enabledPaths } from '../model/workspaces';
import { PublishDialog, type PublishStart } from '../publishing/PublishDialog';
import { ReleaseDrawer } from '../publishing/ReleaseDrawer';
import { TemplateDrawer } from '../publishing/TemplateDrawer';
import { withUserMessage } from '../store/failures';
import { openPreview, previewBlockedReason } from '../store/preview';
import { preparePublishing, sendIntroductionTask } from '../store/publishing';
import { removeProjectFromList } from '../store/removal';
import type { Workspace } from '../store/workspace';
import { useWorkspace, useWorkspaceState } from '../useWorkspace';
import { CollaborationPanel } from './CollaborationPanel';
import { ProjectIcon } from './ProjectIcon';
import { ProjectInfoDialog } from './ProjectInfoDialog';
import { folderField } from './WorkspaceRows';

/**
 * The last two share one folder dialog. Which of them is set tells it whether to open the app or
 * its introduction page.
 */
type Panel = 'info' | 'collaboration' | 'releases' | 'templates' | 'preview' | 'introduction-preview';

/** The selected project's name and folder, and everything that can be done with the project as a whole. */
export function ProjectHeader({ project, onJoin }: { project: CodeProject; onJoin(): void }) {
  const ws = useWorkspace();
  // Without access data the flags are undefined and count as denied, so the publishing entries
  // stay hidden.
  const { publishingEnabled, templatePublishingEnabled, canPublish } = useAppRoot().codeAccess ?? {};
  // Set while this project's cloud code is being fetched; the line under the name then shows that
  // instead of the path.
  const downloading = useWorkspaceState(state => state.downloading[project.id]);
  const paths = enabledPaths(useWorkspaceState(state => state.workspaces[project.id]));
  const [panel, setPanel] = useState<Panel>();
  // Doubles as the open state of the publishing dialog and as the props spread into it. Undefined
  // means closed.
  const [publishing, setPublishing] = useState<PublishStart>();
  const close = () => setPanel(undefined);
  // Needs both the feature and the person's own permission. The history entries check the feature
  // alone, so someone who can't publish may still look at past releases.
  const mayPublish = publishingEnabled && canPublish;

  // Ends in one of three ways: a blocking reason goes into the shared workspace error, several
  // enabled folders open the chooser, and otherwise the preview starts at once in the project's
  // own folder. With two enabled folders the chooser appears, starting at `localPath`; with one it
  // is skipped.
  function preview(kind: 'preview' | 'introduction-preview') {
    const error = previewBlockedReason(ws, project);
    if (error) ws.set({ error });
    else if (paths.length > 1) setPanel(kind);
    else void openPreview(ws, project, project.localPath, kind === 'introduction-preview');
  }
  // Waits for the preparation before touching the state, so the dialog appears with its data
  // complete. If the preparation yields nothing, the state stays undefined and no dialog opens.
  const publish = async (asTemplate: boolean) => setPublishing(await preparePublishing(ws, project, asTemplate));
  // Rebuilt on each render, so the `hidden` flags follow the current access data and bridge.
  // Entries are hidden here and filtered out by the menu.
  const commands: Command[] = [
    { label: '应用信息', onClick: () => setPanel('info') },
    { label: '发布历史', hidden: !publishingEnabled, onClick: () => setPanel('releases') },
    { label: '投稿为模板', hidden: !mayPublish || !templatePublishingEnabled, onClick: () => publish(true) },
    { label: '模板历史', hidden: !publishingEnabled || !templatePublishingEnabled, onClick: () => setPanel('templates') },
    { label: '生成介绍页', hidden: !ws.bridge, onClick: () => sendIntroductionTask(ws, project) },
    { label: '预览介绍页', hidden: !ws.bridge, onClick: () => preview('introduction-preview') },
    removalCommand(ws, project),
  ];
  return (
    <WorkspaceHead>
      <ProjectIcon name={project.name} iconUrl={project.iconUrl} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box component="h1" sx={{ ...heading, ...oneLine, fontSize: fontSizes.subtitle, lineHeight: 1.35 }}>
          {project.name}
        </Box>
        <Box title={project.localPath} sx={{ ...caption, ...oneLine, lineHeight: 1.35 }}>
          {downloading ? '正在下载云端代码…' : project.localPath || '云端应用，本机还没有它的文件夹'}
        </Box>
      </Box>
      {!project.localPath && ws.bridge && <Button onClick={onJoin}>拉取到本机</Button>}
      <Button color="inherit" startIcon={<MembersIcon />} onClick={() => setPanel('collaboration')}>
        协作
      </Button>
      <ManagementMenu commands={commands} />
      <Button variant="outlined" startIcon={<PreviewIcon />} onClick={() => preview('preview')}>
        预览
      </Button>
      {mayPublish && (
        <Button variant="contained" startIcon={<PublishIcon />} onClick={() => publish(false)}>
          发布
        </Button>
      )}

      {panel === 'info' && <ProjectInfoDialog project={project} onClose={close} />}
      {panel === 'collaboration' && <CollaborationPanel project={project} onClose={close} />}
      {panel === 'releases' && <ReleaseDrawer project={project} onClose={close} />}
      {panel === 'templates' && <TemplateDrawer project={project} onClose={close} />}
      {(panel === 'preview' || panel === 'introduction-preview') && (
        <FormDialog
          title="选择要预览的工作区"
          width={520}
          columns={1}
          start={{ path: project.localPath }}
          fields={[{ key: 'path', ...folderField('工作区', paths) }]}
          submitText="打开预览"
          busyText="正在打开…"
          onSubmit={async ({ path }) => ({ ok: true, value: await openPreview(ws, project, path, panel === 'introduction-preview') })}
          onClose={close}
        />
      )}
      {publishing && <PublishDialog project={project} {...publishing} onClose={() => setPublishing(undefined)} />}
    </WorkspaceHead>
  );
}

/**
 * Builds the menu entry together with its confirmation text. The question is plain data in `ask`,
 * next to the action, and the menu hands the whole command to `runCommand`.
 */
const removalCommand = (ws: Workspace, { id, name }: CodeProject): Command => ({
  label: '从列表移除',
  danger: true,
  ask: {
    title: '从我的应用列表移除',
    message: `确定移除“${name}”吗？`,
    note: '正在进行的任务和预览会停止。云端应用和本机文件不会被删除，之后可以在“新建应用”中重新加入。',
    confirmText: '移除',
  },
  async onClick() {
    // Awaited so that the success toast depends on it: a failed removal throws a readable error
    // here and the toast is never reached.
    await withUserMessage('应用暂时无法从列表移除，请稍后重试', () => removeProjectFromList(ws, id));
    toast.success('已从我的应用列表移除，云端应用和其他成员不受影响');
  },
});

/**
 * Draws the given commands as a menu, leaving out the hidden ones. It knows nothing about single
 * commands except their label, their danger colour and how to pass them on. Labels serve as keys,
 * so they must differ.
 */
function ManagementMenu({ commands }: { commands: Command[] }) {
  // The button that was clicked, and at the same time the open state: the menu is open exactly
  // while an anchor is set.
  const [anchor, setAnchor] = useState<HTMLElement>();
  // Closes the menu before running the command, so it isn't left standing over a panel or question
  // that the command brings up. The command runs on its own and the menu doesn't wait for it.
  function choose(command: Command) {
    setAnchor(undefined);
    void runCommand(command);
  }
  return (
    <>
      <Button color="inherit" aria-haspopup="menu" endIcon={<ExpandMoreIcon />} onClick={event => setAnchor(event.currentTarget)}>
        应用管理
      </Button>
      <Menu open={anchor !== undefined} anchorEl={anchor} onClose={() => setAnchor(undefined)}>
        {commands
          .filter(({ hidden }) => !hidden)
          .map(command => (
            <MenuItem key={command.label} sx={{ color: command.danger ? 'error.main' : undefined }} onClick={() => choose(command)}>
              {command.label}
            </MenuItem>
          ))}
      </Menu>
    </>
  );
}
