/*
 * Shows every project as a card, or an empty state with a create button when there are none. A
 * project's `localPath` decides what a click does: with a path the project opens, without one the
 * card hands it to `onJoin` so that a folder can be chosen first. `ProjectCard` bases its wording
 * on the same field, so its text and the click handler have to change together.
 */
import type { CodeProject } from '../../../api';
import {
  AddIcon,
  ApplicationsIcon,
  Box,
  Button,
  ClickableCard,
  designTokens,
  EmptyState,
  formatChineseDateTime,
  oneLine,
  ToneChip,
  uiColors,
} from '../../../kit';
import { WorkspaceHead } from '../../../shared/workspace/WorkspaceHead';
import { caption, column, heading, row } from '../looks';
import { openProject } from '../store/sessions';
import { useWorkspace, useWorkspaceState } from '../useWorkspace';
import { ProjectIcon } from './ProjectIcon';
import { projectRoles } from './roles';

/**
 * Fits as many columns of at least 260px as the width allows and stretches them to fill the row. A
 * 600px container gets two, since three would need 780px before gaps.
 */
export const cardGrid = { display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(260px, 1fr))', gap: 1.5 } as const;

const title = '选择或创建应用';
const description = '应用会绑定本地目录，会话和代码修改持续保留。';

/** What the workspace shows while no project is selected. */
export function ProjectOverview({ onCreate, onJoin }: { onCreate(): void; onJoin(project: CodeProject): void }) {
  const ws = useWorkspace();
  const projects = useWorkspaceState(state => state.projects);
  const createButton = (
    <Button variant="contained" startIcon={<AddIcon />} onClick={onCreate}>
      创建应用
    </Button>
  );
  // The empty state carries its own title, description and create button, so the header below is
  // skipped to avoid showing them twice.
  if (projects.length === 0)
    return <EmptyState icon={<ApplicationsIcon />} title={title} description={description} action={createButton} sx={{ flex: 1 }} />;
  return (
    <>
      <WorkspaceHead heading="h1" title={title}>
        {createButton}
      </WorkspaceHead>
      <Box sx={{ flex: 1, overflowY: 'auto', p: 2 }}>
        <Box sx={{ mb: 2, color: uiColors.subtle }}>{description}</Box>
        <Box sx={cardGrid}>
          {projects.map(project => (
            <ProjectCard
              key={project.id}
              project={project}
              onClick={() => (project.localPath ? void openProject(ws, project.id) : onJoin(project))}
            />
          ))}
        </Box>
      </Box>
    </>
  );
}

/**
 * The path switches four things together: the chip, its tone, the extra path line and the closing
 * call to action. The card itself doesn't open anything; the caller supplies the matching
 * `onClick`.
 */
export function ProjectCard({ project, onClick }: { project: CodeProject; onClick(): void }) {
  const { name, iconUrl, accessRole, updatedAt, localPath } = project;
  const updated = formatChineseDateTime(updatedAt);
  // Compares calendar days in the computer's time zone, not a span of 24 hours: at 00:10,
  // something updated at 23:50 is no longer today. For today only the part after the first space
  // of `updated` is shown, so the formatter must keep date and time separated by a space.
  const isToday = new Date(updatedAt).toDateString() === new Date().toDateString();
  return (
    <ClickableCard hover onClick={onClick} sx={{ ...column, alignContent: 'space-between', gap: 1, p: 1.5 }}>
      <Box sx={{ ...row, alignItems: 'start' }}>
        <ProjectIcon name={name} iconUrl={iconUrl} size={40} />
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Box sx={{ ...row, justifyContent: 'space-between' }}>
            <Box sx={{ ...heading, ...oneLine }}>{name}</Box>
            <ToneChip label={localPath ? '已在本地' : '云端应用'} tone={localPath ? 'success' : 'neutral'} sx={{ flexShrink: 0 }} />
          </Box>
          <Box sx={caption}>
            {projectRoles.label(accessRole)} · 更新于 {isToday ? updated.split(' ')[1] : updated}
          </Box>
        </Box>
      </Box>
      {localPath && (
        <Box title={localPath} sx={{ ...caption, ...oneLine }}>
          {localPath}
        </Box>
      )}
      <Box sx={{ fontSize: 13, color: designTokens.brand[700] }}>{localPath ? '打开本地应用' : '选择文件夹并拉取最新代码'} →</Box>
    </ClickableCard>
  );
}
