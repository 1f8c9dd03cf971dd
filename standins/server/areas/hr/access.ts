import { type HrMenuKey, hrMenuKeys, hrTable } from '../../../../common/api/hr';
import { applicationAccess } from '../../applicationAccess';
import { type Caller, company } from '../../company';
import type { Area, Call, ServerKit } from '../../kit';

const seededGrants = { 潘晓彤: ['archive-entry', 'records', 'recruitment', 'attendance'], 谢慧敏: ['payroll', 'costs'] };

const grants = (kit: ServerKit) => applicationAccess(kit, 'hr', '人事管理', hrMenuKeys, { seededGrants });

/** The rights check of every HR module. */
export function hrAccess(kit: ServerKit) {
  const access = grants(kit);
  return {
    /** Returns the caller if they have one of the menus. */
    enter: (call: Pick<Call, 'token'>, ...menus: HrMenuKey[]): Caller => access.enter(call, ...menus),
    opens: (call: Pick<Call, 'token'>, menu: HrMenuKey): boolean => access.access(call).menuKeys.includes(menu),
    /** Returns the caller if they manage the application. */
    manage: (call: Pick<Call, 'token'>): Caller => company(kit).manager(call),
  };
}

/** Who may use the HR application. */
export const hrWorkspace: Area = kit => {
  const access = grants(kit);
  kit.serve(hrTable, {
    getHrMemberAccess: call => ({ access: access.access(call) }),
    listHrApplicationMembers: call => ({ members: access.list(call) }),
    saveHrApplicationMember: call => ({ member: access.save(call) }),
    removeHrApplicationMember: call => access.remove(call),
  });
};
