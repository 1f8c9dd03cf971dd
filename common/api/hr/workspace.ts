/*
 * Lists the HR menus that can be granted and declares the operations that read access and manage
 * the application's members. Saving takes a member without its `id`, while removal names the id in
 * the path.
 */
import { type ApplicationAccess, type ApplicationMember, operation } from '../contract';

/** The menus that can be granted to a member. */
export const hrMenuKeys = ['archive-entry', 'records', 'recruitment', 'attendance', 'performance', 'payroll', 'costs'] as const;
/**
 * Derived from the array, so a key added there joins this union without a second edit. The `as
 * const` is what keeps the literals from widening to string.
 */
export type HrMenuKey = (typeof hrMenuKeys)[number];

/** Who may use the HR application. */
export const hrTable = {
  getHrMemberAccess: operation('GET /api/enterprise/hr/access').takes<undefined>().returns<{ access: ApplicationAccess }>(),
  listHrApplicationMembers: operation('GET /api/enterprise/hr/members').takes<undefined>().returns<{ members: ApplicationMember[] }>(),
  saveHrApplicationMember: operation('PUT /api/enterprise/hr/members').takes<Omit<ApplicationMember, 'id'>>().returns<object>(),
  removeHrApplicationMember: operation('DELETE /api/enterprise/hr/members/:id').takes<undefined>().returns<object>(),
};
