/*
 * Offers three ways to a project on this computer and turns the choice into a source for the
 * folder dialog. A shared project that already has a local folder skips that dialog and opens at
 * once. While the folder dialog is up, the chooser is hidden rather than removed, so going back
 * finds the searches and loaded pages as they were. Both lists load page by page and share one way
 * of showing loading, empty and failed states.
 */
import { type ReactNode, useState } from 'react';
import { type CodeProject, type CodeTemplate, enterpriseApi } from '../../../api';
import {
  AddIcon,
  Box,
  Button,
  Chip,
  ClickableCard,
  EmptyBlock,
  type InfiniteList,
  LoadingBlock,
  LoadMoreSentinel,
  OverlayFrame,
  oneLine,
  SearchField,
  Tab,
  Tabs,
  useInfiniteList,
  useRecord,
} from '../../../kit';
import { caption, column, heading, row } from '../looks';
import { openProject } from '../store/sessions';
import { useWorkspace } from '../useWorkspace';
import { ProjectFolderDialog, type ProjectSource } from './ProjectFolderDialog';
import { ProjectIcon } from './ProjectIcon';
import { cardGrid, ProjectCard } from './ProjectOverview';

/**
 * Sent with both list requests, and also used by the template list to tell a full page from the
 * last one.
 */
const pageSize = 8;
const searchWaitMs = 300;

/** Adds a project to this computer: a blank one, one of the team's, or one from a template. */
export function CreateProjectDialog({ onClose }: { onClose(): void }) {
  const ws = useWorkspace();
  // Selects which list is visible. Both are rendered all the time and merely hidden, so switching
  // tabs keeps their search text and loaded pages.
  const [tab, setTab] = useState<'projects' | 'templates'>('projects');
  // Undefined means the chooser itself is showing. An empty object is a real choice, the blank
  // project, so test for undefined and not for missing fields.
  const [source, setSource] = useState<ProjectSource>();

  // Relies on `localPath` having been filled in for this computer by the list below. An empty path
  // leads to the folder dialog; otherwise the project opens and the whole dialog closes without
  // waiting for it.
  function chooseProject(project: CodeProject) {
    if (!project.localPath) return setSource({ project });
    void openProject(ws, project.id);
    onClose();
  }
  return (
    <>
      <OverlayFrame
        title="新建应用"
        subtitle="从空白开始、加入同事的应用，或使用模板"
        width={880}
        height={600}
        hidden={source !== undefined}
        onClose={onClose}
      >
        <Box sx={column}>
          <Box sx={{ ...row, justifyContent: 'space-between' }}>
            <Tabs value={tab} onChange={(_, next) => setTab(next)}>
              <Tab value="projects" label="协作应用" />
              <Tab value="templates" label="模板广场" />
            </Tabs>
            <Button variant="contained" startIcon={<AddIcon />} onClick={() => setSource({})}>
              创建全新应用
            </Button>
          </Box>
          <Box hidden={tab !== 'projects'}>
            <CollaborativeProjects onChoose={chooseProject} />
          </Box>
          <Box hidden={tab !== 'templates'}>
            <TemplatePlaza onChoose={template => setSource({ template })} />
          </Box>
        </Box>
      </OverlayFrame>
      {source && <ProjectFolderDialog source={source} onDone={onClose} onClose={() => setSource(undefined)} />}
    </>
  );
}

function CollaborativeProjects({ onChoose }: { onChoose(project: CodeProject): void }) {
  const ws = useWorkspace();
  const [search, setSearch] = useState('');
  // The search text is the reset key, so a new search starts a new list instead of adding to the
  // old one. The key is the text as entered, whereas the request trims it and leaves it out when
  // blank.
  const list = useInfiniteList({
    name: 'code-collaborative-projects',
    resetKey: search,
    errorMessage: '协作应用暂时加载失败，请稍后重试',
    async fetchPage(page) {
      const { projects, pagination } = await enterpriseApi.listCollaborativeCodeProjects({
        search: search.trim() || undefined,
        page,
        pageSize,
      });
      // Page 2 of 3 has more to load, page 3 of 3 does not. With no results and zero total pages
      // this is false too, which lets the empty text appear.
      return { items: projects, hasMore: page < pagination.totalPages };
    },
  });
  return (
    <Box sx={column}>
      <SearchField apply="typing" waitMs={searchWaitMs} value={search} onSearch={setSearch} placeholder="搜索协作应用" />
      <Cards list={list} emptyText={search ? '没有符合条件的应用' : '还没有可以加入的协作应用'}>
        {listed => {
          // Replaces whatever path the server's entry carries with the one known on this computer.
          // The empty string for an unknown project is what makes `chooseProject` ask for a
          // folder.
          const project = { ...listed, localPath: ws.projectOf(listed.id)?.localPath ?? '' };
          return <ProjectCard key={project.id} project={project} onClick={() => onChoose(project)} />;
        }}
      </Cards>
    </Box>
  );
}

/**
 * Combines three independent requests: the templates, the category names and the counts. Only the
 * first is needed to pick a template; without the others the chips shrink to the "all" chip or
 * lose their numbers.
 */
function TemplatePlaza({ onChoose }: { onChoose(template: CodeTemplate): void }) {
  const [search, setSearch] = useState('');
  // The empty string stands for all categories. It matches the id of the first chip and is left
  // out of the request.
  const [categoryId, setCategoryId] = useState('');
  // Shared by the category record and the unfiltered list, so both give the same text when the
  // plaza can't be reached. Once a search or category is set, the list uses a message about
  // retrying instead.
  const failureText = '模板广场暂时加载失败，应用列表仍可正常使用';
  const categories = useRecord('code-template-categories', 'all', () => enterpriseApi.listCodeTemplateCategories(), { failureText }).value
    ?.categories;
  const counts = useRecord('code-template-counts', 'all', () => enterpriseApi.getCodeTemplateCategoryCounts()).value;
  // Search and category both belong to the reset key, since a change of either makes the pages
  // loaded so far wrong.
  const list = useInfiniteList({
    name: 'code-templates',
    resetKey: `${categoryId}:${search}`,
    errorMessage: search || categoryId ? '模板广场暂时加载失败，请稍后重试' : failureText,
    async fetchPage(page) {
      const query = { categoryId: categoryId || undefined, search: search.trim() || undefined, page, pageSize };
      const { templates, pagination } = await enterpriseApi.listCodeTemplates(query);
      // Without pagination data the page's length decides: 8 templates suggest another page, 5 end
      // the list. If the last page happens to be full, one more request returns nothing and ends
      // it.
      return { items: templates, hasMore: pagination ? page < pagination.totalPages : templates.length === pageSize };
    },
  });
  // Returns undefined until the counts arrive, and the chip then shows its name alone. After that,
  // a category absent from the counts shows 0, while the empty id shows the total.
  const countOf = (id: string) => counts && (id ? (counts.categories.find(entry => entry.categoryId === id)?.count ?? 0) : counts.total);
  return (
    <Box sx={column}>
      <Box sx={{ ...row, flexWrap: 'wrap' }}>
        <SearchField apply="typing" waitMs={searchWaitMs} value={search} onSearch={setSearch} placeholder="搜索模板" />
        {[{ id: '', name: '全部' }, ...(categories ?? [])].map(({ id, name }) => (
          <Chip
            key={id}
            label={`${name} ${countOf(id) ?? ''}`.trim()}
            color={id === categoryId ? 'primary' : 'default'}
            aria-pressed={id === categoryId}
            onClick={() => setCategoryId(id)}
          />
        ))}
      </Box>
      <Cards list={list} emptyText="没有符合条件的模板">
        {template => (
          <ClickableCard key={template.id} hover onClick={() => onChoose(template)} sx={{ ...column, gap: 1, p: 1.5 }}>
            <Box sx={row}>
              <ProjectIcon name={template.name} size={40} />
              <Box sx={{ minWidth: 0 }}>
                <Box sx={{ ...heading, ...oneLine }}>{template.name}</Box>
                <Box sx={caption}>{template.categoryName || '未分类'}</Box>
              </Box>
            </Box>
            <Box sx={{ fontSize: 13, overflowWrap: 'anywhere' }}>{template.description}</Box>
          </ClickableCard>
        )}
      </Cards>
    </Box>
  );
}

/**
 * Renders a paged list as a grid of cards with a control for loading more. The caller's function
 * draws each item and must set a key on it, because the results go straight into the grid as an
 * array.
 */
function Cards<Item>({
  list,
  emptyText,
  children,
}: {
  list: InfiniteList<Item, unknown>;
  emptyText: string;
  children(item: Item): ReactNode;
}) {
  if (list.items.length === 0 && list.loading) return <LoadingBlock />;
  // Needs `hasMore` to be false as well. A list that is empty but may still have pages, such as
  // after a failed first load, falls through to the sentinel, which is told of the failure and can
  // load again.
  if (list.items.length === 0 && !list.hasMore) return <EmptyBlock text={emptyText} />;
  return (
    <>
      <Box sx={cardGrid}>{list.items.map(children)}</Box>
      <LoadMoreSentinel manual hasMore={list.hasMore} loading={list.loading} failed={list.failed} onLoad={list.loadMore} />
    </>
  );
}
