import { type OpenAnswer, operation } from '../contract';

type Filters = Record<string, string | number | boolean | undefined>;

/** Entries that say nothing (empty, zero, false, absent) are not sent. */
const telling = (filters: Filters = {}) => ({ query: Object.fromEntries(Object.entries(filters).filter(([, value]) => value)) });

/** The kind decides where a notice leads. */
export interface ServerNotice {
  id: string;
  type: string;
  title: string;
  body: string;
  createdAt: string;
  isRead: boolean;
  desktopNotification: boolean;
  enterpriseId: string;
  targetId: string;
  targetAppKey: string;
  targetUrl: string;
}

export interface NoticeTarget {
  section: 'apps' | 'wubao' | 'tasks' | 'settings';
  enterpriseId?: string;
  enterpriseName?: string;
  appKey?: string;
  applicationUrl?: string;
  taskId?: string;
  sessionId?: string;
  settingsSection?: string;
}

/** What a notice without a team knows about its target. */
export interface NoticeContext {
  notificationId?: string;
  section: NoticeTarget['section'];
  appKey?: string;
  targetId?: string;
}

export const collaborationTable = {
  list: operation('GET /api/enterprise/collaboration/tasks', (filters: Filters = {}) => ({ ...telling(filters), alwaysQuery: true })),
  groups: operation('GET /api/enterprise/collaboration/groups', (page: number = 1, pageSize: number = 20) => ({
    query: { page, pageSize },
  })),
  counts: operation('GET /api/enterprise/collaboration/task-counts', telling),
  createGroup: operation('POST /api/enterprise/collaboration/groups'),
  updateGroup: operation('PATCH /api/enterprise/collaboration/groups/:id'),
  reorderGroups: operation('PUT /api/enterprise/collaboration/groups/order', (groupIds: string[]) => ({ body: { groupIds } })),
  deleteGroup: operation('DELETE /api/enterprise/collaboration/groups/:id'),
  artifacts: operation('GET /api/enterprise/collaboration/artifacts', telling),
  notifications: operation('GET /api/enterprise/collaboration/notifications', (limit: number = 50, knownIds: string[] = []) => ({
    query: { limit, knownIds: knownIds.join(',') },
  })).returns<{ notifications: ServerNotice[]; deletedIds: string[] }>(),
  markNotificationRead: operation('POST /api/enterprise/collaboration/notifications/:id/read').takes<undefined>().returns<OpenAnswer>(),
  markNotificationsRead: operation('POST /api/enterprise/collaboration/notifications/read-all', (scope?: string) => ({
    body: scope ? { scope } : undefined,
  })),
  resolveNotificationTarget: operation('POST /api/enterprise/notifications/target-context')
    .takes<NoticeContext>()
    .returns<{ target: NoticeTarget }>(),
  get: operation('GET /api/enterprise/collaboration/tasks/:id'),
  shareLink: operation('GET /api/enterprise/collaboration/tasks/:id/share-link'),
  create: operation('POST /api/enterprise/collaboration/tasks'),
  update: operation('PATCH /api/enterprise/collaboration/tasks/:id'),
  changeLogs: operation('GET /api/enterprise/collaboration/tasks/:id/change-logs'),
  comments: operation('GET /api/enterprise/collaboration/tasks/:id/comments'),
  comment: operation('POST /api/enterprise/collaboration/tasks/:id/comments', (id: string, content: string) => ({
    path: { id },
    body: { content },
  })),
  updates: operation(
    'GET /api/enterprise/collaboration/tasks/:id/updates',
    (id: string, page: number = 1, pageSize: number = 10, order: string = 'desc') => ({
      path: { id },
      query: { page, pageSize, order },
    }),
  ),
  createUpdate: operation('POST /api/enterprise/collaboration/tasks/:id/updates'),
  createUpdateFeedback: operation(
    'POST /api/enterprise/collaboration/tasks/:id/updates/:updateId/feedbacks',
    (id: string, updateId: string, content: string) => ({ path: { id, updateId }, body: { content } }),
  ),
  deleteUpdateFeedback: operation('DELETE /api/enterprise/collaboration/tasks/:id/updates/:updateId/feedbacks/:feedbackId'),
  favorite: operation('PATCH /api/enterprise/collaboration/tasks/:id/favorite', (id: string, favorite: boolean) => ({
    path: { id },
    body: { favorite },
  })),
  deleted: operation('PATCH /api/enterprise/collaboration/tasks/:id/deleted', (id: string, deleted: boolean) => ({
    path: { id },
    body: { deleted },
  })),
};
