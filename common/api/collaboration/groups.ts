/*
 * Declares the server operations on task groups: listing by page, creating, changing, reordering
 * and deleting. Only creation is keyed, so its caller passes the body and then a request key as
 * the last argument.
 */
import { operation } from '../contract';
import type { CollaborationGroup, CollaborationGroupFields, CollaborationPage } from './records';

/**
 * `color` and `sortOrder` are required on creation but are not in the update's type; `groups()`
 * without arguments asks for page 1 with 20 entries.
 */
export const taskGroupsTable = {
  groups: operation('GET /api/enterprise/collaboration/groups', (page: number = 1, pageSize: number = 20) => ({
    query: { page, pageSize },
  })).returns<CollaborationPage & { groups: CollaborationGroup[] }>(),
  createGroup: operation('POST /api/enterprise/collaboration/groups')
    .takes<CollaborationGroupFields & Pick<CollaborationGroup, 'color' | 'sortOrder'>>()
    .keyed()
    .returns<{ group: CollaborationGroup }>(),
  updateGroup: operation('PATCH /api/enterprise/collaboration/groups/:id')
    .takes<CollaborationGroupFields>()
    .returns<{ group: CollaborationGroup }>(),
  reorderGroups: operation('PUT /api/enterprise/collaboration/groups/order', (groupIds: string[]) => ({
    body: { groupIds },
  })).returns<object>(),
  deleteGroup: operation('DELETE /api/enterprise/collaboration/groups/:id').takes<undefined>().returns<object>(),
};
