/*
 * Lays out the collaboration workspace: a header with a search box, a sidebar of views and groups,
 * and a panel that switches between tasks and artifacts. The outer component loads the team first
 * and shares it through a context, so the badges and chips below can turn user ids into people.
 * Inside, the chosen view, status filter, keyword and tab are the only local state; the list
 * query, the counts and the empty texts are derived from them on each render. The list, groups and
 * counts then feed one operations hook, which supplies the handlers for the table and the
 * quick-create box as well as the overlays rendered last.
 */
import { type ReactNode, useMemo, useState } from 'react';
import type { TaskFilter, TaskView } from '../../api';
import type { BuiltInAppProps } from '../../host/applications';
import { Box, Button, fontSizes, NoticeAlert, PersonnelTabs, RegionalLoading, SearchField, Tab, Typography, useRecord } from '../../kit';
import { CollaborationSidebar } from './groups/CollaborationSidebar';
import { useTaskGroups } from './groups/useTaskGroups';
import { TaskQuickCreate } from './list/TaskQuickCreate';
import { type StatusFilter, TaskTable } from './list/TaskTable';
import { caption, card, line, row } from './look';
import { TaskArtifactsView } from './TaskArtifactsView';
import { loadTeam, TeamContext } from './team';
import type { TaskRequest } from './useTaskDetail';
import { useTaskCounts, useTaskList } from './useTaskList';
import { useTaskOperations } from './useTaskOperations';

/** 任务协作: a team's tasks with their groups, progress and results. */
export function TaskCollaborationApp({ session, ...request }: TaskRequest & Pick<BuiltInAppProps, 'session'>) {
  const { value: team, loading, reload } = useRecord('collaboration-team', 'own', loadTeam, { failureText: '加载任务协作失败' });
  // The order of the spread matters: the empty `departments` holds only until a team is there, and
  // `currentUserId` comes last so that the session decides who the current user is. Memoising
  // keeps the context value stable, so consumers don't rerender each time this component does.
  const context = useMemo(() => ({ departments: [], ...team, currentUserId: session.user.id }), [team, session.user.id]);
  // Only loading holds the workspace back. After a failed load it still renders, with an alert
  // offering a reload in place of names.
  if (loading) return <RegionalLoading minHeight="100%" />;
  return (
    <TeamContext value={context}>
      <Workspace request={request}>
        {!team && (
          <NoticeAlert severity="error" action={<Button onClick={reload}>重新加载</Button>}>
            成员名单加载失败，暂时无法显示姓名。
          </NoticeAlert>
        )}
      </Workspace>
    </TeamContext>
  );
}

/**
 * Owns the view, filter and tab state; `children` is the slot for the team alert, placed above the
 * tabs.
 */
function Workspace({ request, children }: { request: TaskRequest; children: ReactNode }) {
  /** `mine`, `all` or the id of a group. */
  const [view, setView] = useState('mine');
  const [statusFilter, setStatusFilter] = useState<StatusFilter>('active');
  const [keyword, setKeyword] = useState('');
  const [tab, setTab] = useState<'tasks' | 'artifacts'>('tasks');
  // A group id shares one string state with the two fixed views, so anything other than `mine` and
  // `all` is taken as a group.
  const groupId = view === 'mine' || view === 'all' ? undefined : view;
  // `all` and a cleared search become undefined, meaning no restriction. Status `overdue` with
  // keyword `api` gives { statusScope: 'overdue', keyword: 'api' }.
  const filter: TaskFilter = { statusScope: statusFilter === 'all' ? undefined : statusFilter, keyword: keyword || undefined };
  // View `mine` gives { view: 'mine' }, `all` gives an undefined `groupId`, and a group gives its
  // id. The artifacts tab puts `view: 'all'` in front of this, which `mine` overrides and a group
  // id merely joins.
  const scope: TaskView = view === 'mine' ? { view } : { groupId };

  const list = useTaskList({ ...filter, ...scope }, tab === 'tasks');
  // Counts get the filter without the scope, because the sidebar shows them for its views
  // whichever one is open.
  const counts = useTaskCounts(filter);
  // A newly created group is opened at once, since its id is itself a valid view.
  const groups = useTaskGroups({
    onCreated: setView,
    onRemoved(id) {
      // Strips the removed group from the tasks already loaded, so their group ids match the
      // groups without another fetch.
      list.setItems(tasks => tasks.map(task => ({ ...task, groupIds: task.groupIds.filter(other => other !== id) })));
      // Falls back to `mine` only when the removed group is the open one. The updater form
      // compares with the view at that moment, not with the one from the render that created this
      // callback.
      setView(now => (now === id ? 'mine' : now));
    },
  });
  // Empty in the two fixed views; in a group it holds that one id, which the quick-create box
  // takes as its default.
  const currentGroupIds = groupId ? [groupId] : [];
  const operations = useTaskOperations({ list, groups: groups.items, currentGroupIds, counts, request });

  return (
    <Box
      data-application-workspace=""
      sx={{ ...card, display: 'flex', flexDirection: 'column', height: '100%', minHeight: 0, overflow: 'hidden' }}
    >
      <Box
        component="header"
        sx={{
          ...row,
          justifyContent: 'space-between',
          px: 2,
          py: 1.25,
          borderBottom: line,
          '& input::placeholder': { fontSize: fontSizes.caption },
        }}
      >
        <div>
          <Typography data-app-title="" variant="h2">
            任务协作
          </Typography>
          <Box sx={caption}>拆解工作、分配成员并同步进度</Box>
        </div>
        {tab === 'tasks' && (
          <SearchField
            apply="typing"
            waitMs={300}
            width={260}
            maxLength={100}
            label="搜索任务"
            placeholder="搜索任务、创建人、负责人、协作人"
            clearLabel="清除搜索"
            value={keyword}
            onSearch={setKeyword}
          />
        )}
      </Box>
      <Box sx={{ display: 'flex', flex: 1, minHeight: 0 }}>
        <CollaborationSidebar view={view} counts={counts} groups={groups} onView={setView} />
        <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, gap: 1.5, minWidth: 0, p: 2, pt: 1 }}>
          {children}
          <PersonnelTabs aria-label="任务协作内容" value={tab} onChange={(_, next) => setTab(next)}>
            <Tab value="tasks" label="任务" />
            <Tab value="artifacts" label="产出物" />
          </PersonnelTabs>
          <Box hidden={tab !== 'tasks'}>
            <TaskQuickCreate defaultGroupIds={currentGroupIds} onSaved={operations.onSaved} onMore={operations.editNewTask} />
          </Box>
          <Box data-task-list="" sx={{ ...card, flex: 1, minHeight: 0, overflow: 'auto', contain: 'strict' }}>
            {tab === 'tasks' ? (
              <TaskTable
                list={list}
                statusFilter={statusFilter}
                empty={emptyListTexts(keyword, statusFilter, view)}
                onStatusFilterChange={setStatusFilter}
                onOpen={operations.openTask}
                onStatus={operations.setStatus}
              />
            ) : (
              <TaskArtifactsView scope={{ view: 'all', ...scope }} keyword={keyword} onSearch={setKeyword} />
            )}
          </Box>
        </Box>
      </Box>
      {operations.overlays}
    </Box>
  );
}

/**
 * The keyword wins over the status, as the search is then the likelier reason for an empty list.
 * Without one, `view` matters only for status `all`: `mine` says nothing is assigned to you, other
 * views that there are no tasks yet.
 */
function emptyListTexts(keyword: string, statusFilter: StatusFilter, view: string) {
  if (keyword) return { text: `没有匹配「${keyword}」的任务`, hint: '换个关键词试试，或切换到「全部任务」扩大搜索范围。' };
  const texts = { active: '暂无进行中的任务', overdue: '暂无延期任务', all: view === 'mine' ? '还没有分配给你的任务' : '还没有任务' };
  return { text: texts[statusFilter], hint: '可以通过上方输入框，直接 @ 成员并创建任务。' };
}
