import { operation } from '../contract';

/** `targetAppKey` of a notice about the user's own feedback; `targetId` is the feedback's id. */
export const feedbackTargetKey = 'feedback';

/** The kind decides which page a notice opens. */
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
  section: 'apps' | 'wubao' | 'tasks' | 'settings' | 'code';
  enterpriseId?: string;
  enterpriseName?: string;
  appKey?: string;
  applicationUrl?: string;
  taskId?: string;
  sessionId?: string;
  settingsSection?: string;
  feedbackId?: string;
  /** The code project to show. */
  projectId?: string;
}

/** The target details of a notice that carries no team. */
export interface NoticeContext {
  notificationId?: string;
  section: NoticeTarget['section'];
  appKey?: string;
  targetId?: string;
}

export const noticesTable = {
  notifications: operation('GET /api/enterprise/collaboration/notifications', (limit: number = 50, knownIds: string[] = []) => ({
    query: { limit, knownIds: knownIds.join(',') },
  })).returns<{ notifications: ServerNotice[]; deletedIds: string[] }>(),
  markNotificationRead: operation('POST /api/enterprise/collaboration/notifications/:id/read')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  markNotificationsRead: operation('POST /api/enterprise/collaboration/notifications/read-all', (scope?: string) => ({
    body: scope ? { scope } : undefined,
  }))
    .unkeyed()
    .returns<object>(),
  resolveNotificationTarget: operation('POST /api/enterprise/notifications/target-context')
    .takes<NoticeContext>()
    .unkeyed()
    .returns<{ target: NoticeTarget }>(),
};
