export type TaskPriority = 'low' | 'normal' | 'high' | 'urgent';
export type TaskType = 'fixed_time' | 'recurring' | 'long_term';

export interface TaskRecurrenceRule {
  freq: 'daily' | 'weekly' | 'monthly';
  interval: 1;
  /** HH:mm in Beijing. */
  time: string;
  until?: string;
}

/** What the signed-in user may do with a task; the server decides. */
export interface TaskPermissions {
  canEdit: boolean;
  canDelete: boolean;
  /** Complete, reopen, post progress and add sub-tasks. */
  canProgress: boolean;
  canComment: boolean;
  /** See the change log and delete the comments of others. */
  canViewHistory: boolean;
}

/** What can be set on a task. */
export interface CollaborationTaskFields {
  title: string;
  description: string;
  assigneeUserId: string | null;
  collaboratorUserIds: string[];
  viewerUserIds: string[];
  visibilityMode: 'enterprise' | 'participants';
  /** True exactly for `participants`. */
  isConfidential: boolean;
  groupIds: string[];
  priority: TaskPriority;
  taskType: TaskType;
  parentTaskId: string | null;
  /** Only for `fixed_time`, as is `dueAt`. */
  startAt: string | null;
  dueAt: string | null;
  recurrenceRule: TaskRecurrenceRule | null;
  status: 'todo' | 'done';
}

export interface CollaborationTask extends CollaborationTaskFields {
  id: string;
  createdByUserId: string;
  createdAt: string;
  permissions: TaskPermissions;
  latestProgress?: Pick<TaskUpdate, 'userId' | 'content' | 'attachments' | 'createdAt'>;
  lastProgressAt?: string;
  /** Only in lists: the task has sub-tasks under the same filter. */
  hasChildren?: boolean;
}

/** A task with a due time that has passed, and that is not done. */
export const isTaskOverdue = ({ status, dueAt }: Pick<CollaborationTaskFields, 'status' | 'dueAt'>, now = Date.now()) =>
  status !== 'done' && !!dueAt && Date.parse(dueAt) < now;

export interface TaskAttachment {
  name: string;
  url: string;
  kind: 'image' | 'file';
  /** Bytes. */
  size: number;
}

export interface TaskUpdateFeedback {
  id: string;
  userId: string;
  content: string;
  createdAt: string;
}

export interface TaskUpdate {
  id: string;
  userId: string;
  /** Markdown; attachments appear as links where they were inserted. */
  content: string;
  attachments: TaskAttachment[];
  updateType: 'progress' | 'comment' | 'completion_summary';
  createdAt: string;
  feedbacks?: TaskUpdateFeedback[];
}
export type NewTaskUpdate = Pick<TaskUpdate, 'content' | 'attachments' | 'updateType'>;

/** An update that carries attachments. */
export interface TaskArtifact extends Pick<TaskUpdate, 'id' | 'userId' | 'content' | 'createdAt' | 'attachments'> {
  taskTitle: string;
  isConfidential: boolean;
}

export interface TaskChangeLog {
  id: string;
  operatorUserId: string;
  changeType: 'created' | 'updated' | 'status_changed' | 'deleted' | 'restored';
  createdAt: string;
  /** Values are in the task's own form; the field `deleted` is a boolean. */
  changes: { field: string; oldValue: unknown; newValue: unknown }[];
}

export interface TaskCounts {
  all: number;
  mine: number;
  /** By group id. */
  groups: Record<string, number>;
  /** Sub-tasks by the id of their parent. */
  children: Record<string, number>;
}

export interface CollaborationGroupFields {
  name: string;
  visibilityMode: 'enterprise' | 'restricted';
  /** Who sees a restricted group besides its departments and managers. */
  memberUserIds: string[];
  departmentIds: string[];
  managerUserIds: string[];
  /** Tasks join the group when their assignee belongs to one of its departments. */
  autoAssignDepartmentTasks: boolean;
}

export interface CollaborationGroup extends CollaborationGroupFields {
  id: string;
  createdByUserId: string;
  canManage: boolean;
  canDelete: boolean;
  taskCount?: number;
  color: string;
  sortOrder: number;
}

/** The paging fields of this area's list responses. */
export interface CollaborationPage {
  page: number;
  hasMore: boolean;
}
