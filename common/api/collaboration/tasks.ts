/*
 * Declares the server operations on tasks and on their comments, progress updates and feedback,
 * with the filter types for listing. Entries with a pack function shape their own request. The
 * others take the path ids in route order and then, unless `takes<undefined>` rules it out, one
 * record, which becomes the query of a GET or DELETE and otherwise the body.
 */
import { operation, type PageQuery } from '../contract';
import type {
  CollaborationPage,
  CollaborationTask,
  CollaborationTaskFields,
  NewTaskUpdate,
  TaskArtifact,
  TaskChangeLog,
  TaskCounts,
  TaskUpdate,
  TaskUpdateFeedback,
} from './records';

/**
 * Shared by `list` and `counts`, so passing both the same filter keeps the numbers in step with
 * the tasks shown.
 */
export interface TaskFilter {
  statusScope?: 'active' | 'overdue';
  /**
   * An empty string is dropped from the query, but a text of spaces is truthy and passes
   * `nonEmptyQuery` untrimmed.
   */
  keyword?: string;
}

/** With neither field set: every task that the user may see. */
export interface TaskView {
  view?: 'mine' | 'all';
  /**
   * An empty id is dropped like an unset one, so the request is then no longer limited to a group.
   */
  groupId?: string;
}

/** `root` also lists sub-tasks whose parent is not among the tasks of this view and filter. */
export type TaskListQuery = TaskFilter & TaskView & PageQuery & { parentTaskId?: string };

/** Empty values (empty string, zero, false, undefined) are not sent. */
const nonEmptyQuery = <Filters extends object>(filters?: Filters) => ({
  query: Object.fromEntries(Object.entries(filters ?? {}).filter(([, value]) => value)) as Filters,
});

type OneTask = { task: CollaborationTask };

/**
 * For example, `list({ view: 'mine', keyword: '', page: 0 })` packs only `view`, and
 * `updates('t1')` packs page 1, size 10 and order `desc`. In keyed entries with a pack function,
 * the key follows the declared arguments and is removed before packing: `comment(id, content,
 * key)`.
 */
export const collaborationTasksTable = {
  list: operation('GET /api/enterprise/collaboration/tasks', (filters?: TaskListQuery) => ({
    ...nonEmptyQuery(filters),
    alwaysQuery: true,
  })).returns<CollaborationPage & { tasks: CollaborationTask[] }>(),
  counts: operation('GET /api/enterprise/collaboration/task-counts', (filters?: TaskFilter) => nonEmptyQuery(filters)).returns<{
    /**
     * One response covers all tasks, the user's own, each group and the sub-tasks, which is why
     * the filter accepts neither `view` nor `groupId`.
     */
    counts: TaskCounts;
  }>(),
  artifacts: operation('GET /api/enterprise/collaboration/artifacts', (filters?: TaskView & PageQuery & { keyword?: string }) =>
    nonEmptyQuery(filters),
  ).returns<CollaborationPage & { artifacts: TaskArtifact[] }>(),

  get: operation('GET /api/enterprise/collaboration/tasks/:id').takes<undefined>().returns<OneTask>(),
  shareLink: operation('GET /api/enterprise/collaboration/tasks/:id/share-link')
    .takes<undefined>()
    .returns<{ url: string; taskId: string }>(),
  create: operation('POST /api/enterprise/collaboration/tasks').takes<Partial<CollaborationTaskFields>>().keyed().returns<OneTask>(),
  update: operation('PATCH /api/enterprise/collaboration/tasks/:id').takes<Partial<CollaborationTaskFields>>().returns<OneTask>(),
  changeLogs: operation('GET /api/enterprise/collaboration/tasks/:id/change-logs')
    .takes<undefined>()
    .returns<{ changeLogs: TaskChangeLog[] }>(),
  favorite: operation('PATCH /api/enterprise/collaboration/tasks/:id/favorite', (id: string, favorite: boolean) => ({
    path: { id },
    body: { favorite },
  })).returns<{ favorite: boolean }>(),
  /** Moves a task to the recycle bin, or out of it. */
  deleted: operation('PATCH /api/enterprise/collaboration/tasks/:id/deleted', (id: string, deleted: boolean) => ({
    path: { id },
    body: { deleted },
  })).returns<object>(),

  comments: operation('GET /api/enterprise/collaboration/tasks/:id/comments').takes<undefined>().returns<{ comments: TaskUpdate[] }>(),
  comment: operation('POST /api/enterprise/collaboration/tasks/:id/comments', (id: string, content: string) => ({
    path: { id },
    body: { content },
  }))
    .keyed()
    .returns<{ comment: TaskUpdate }>(),
  updates: operation(
    'GET /api/enterprise/collaboration/tasks/:id/updates',
    (id: string, page: number = 1, pageSize: number = 10, order: 'asc' | 'desc' = 'desc') => ({
      path: { id },
      query: { page, pageSize, order },
    }),
  ).returns<CollaborationPage & { updates: TaskUpdate[] }>(),
  createUpdate: operation('POST /api/enterprise/collaboration/tasks/:id/updates')
    .takes<NewTaskUpdate>()
    .keyed()
    .returns<{ update: TaskUpdate }>(),
  createUpdateFeedback: operation(
    'POST /api/enterprise/collaboration/tasks/:id/updates/:updateId/feedbacks',
    (id: string, updateId: string, content: string) => ({ path: { id, updateId }, body: { content } }),
  )
    .keyed()
    .returns<{ feedback: TaskUpdateFeedback }>(),
  deleteUpdateFeedback: operation('DELETE /api/enterprise/collaboration/tasks/:id/updates/:updateId/feedbacks/:feedbackId')
    .takes<undefined>()
    .returns<object>(),
};
