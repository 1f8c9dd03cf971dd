/*
 * Works out which employees a step of an approval flow is meant for, seen from the applicant.
 * `resolveMembers` turns a selector into archive ids and uses `departmentChain` to find the
 * leaders above the applicant. Finding nobody is not an error here: the empty list comes back with
 * a code, and the caller decides what follows.
 */
import type { ApprovalExceptionCode, ApprovalMemberSelector } from '../../../../common/api/approval';
import { type Company, company, type Employee } from '../../company';
import type { ServerKit } from '../../kit';
import { employeeArchives } from '../hr/archiveStore';

/** A role is the title of a position, or one of these keys for it. */
const rolePositions: Record<string, string> = {
  general_manager: '总经理',
  finance_manager: '财务经理',
  hr_manager: '人力资源经理',
  legal_manager: '法务经理',
  purchase_manager: '采购经理',
};

/** An employee's department, then each one above it. */
export function departmentChain({ departments }: Company, { departmentId }: Employee) {
  const chain: Company['departments'] = [];
  // The walk stops at a department without a parent, at an unknown id, or at one already in the
  // chain. Parents that form a circle therefore end it: A under B under A gives A, B.
  for (let id = departmentId; id && !chain.some(entry => entry.id === id); ) {
    const department = departments.find(entry => entry.id === id);
    if (department) chain.push(department);
    id = department?.parentId ?? null;
  }
  return chain;
}

export interface Applicant {
  employee: Employee;
  /**
   * Keyed by field key, which a `form_member` selector names.
   */
  formValues: Record<string, unknown>;
  /** The archives that the applicant chose for nodes that leave the choice to them. */
  chosenIds: string[];
}

/** Resolves a selector to employee archives for one request, with the reason to report when there are none. */
export function resolveMembers(
  kit: ServerKit,
  selector: ApprovalMemberSelector,
  { employee, formValues, chosenIds }: Applicant,
): { archiveIds: string[]; whenEmpty: ApprovalExceptionCode } {
  const people = company(kit);
  const staff = people.employees.filter(entry => entry.teamId === employee.teamId);
  // Departments name their managers by user id. Users without an employee record in this team drop
  // out.
  const archivesOf = (userIds: string[]) => userIds.flatMap(userId => staff.find(entry => entry.userId === userId)?.id ?? []);
  // One list per department, with the applicant's own first.
  const leaders = departmentChain(people, employee).map(department => archivesOf(department.managerUserIds));
  switch (selector.mode) {
    case 'direct_supervisor': {
      const archives = employeeArchives(kit).all({ id: employee.teamId });
      let id: string | undefined = employee.id;
      // Level 1 is the applicant's supervisor and level 2 that person's supervisor. Once a link is
      // missing, `id` stays undefined, so the result is empty rather than the last supervisor
      // found.
      for (let level = 0; level < selector.level; level++)
        id = archives.find(archive => archive.id === id)?.employment.directSupervisorArchiveId;
      return { archiveIds: id ? [id] : [], whenEmpty: 'supervisor_missing' };
    }
    case 'department_leader':
      // Level 1 reads index 0, the applicant's own department. A department without managers is
      // not skipped, and a level above the top gives an empty list.
      return { archiveIds: leaders[selector.level - 1] ?? [], whenEmpty: 'department_leader_missing' };
    case 'role': {
      // `hr_manager` is looked up as 人力资源经理; a key not in the table is compared as the title
      // itself.
      const holders = staff.filter(
        entry => entry.employmentStatus !== 'resigned' && entry.positionName === (rolePositions[selector.roleKey] ?? selector.roleKey),
      );
      return { archiveIds: holders.map(entry => entry.id), whenEmpty: 'role_empty' };
    }
    case 'form_member': {
      // The value may be missing, a single member or a list; all become a list.
      const picked = [formValues[selector.fieldKey] ?? []].flat() as { id: string }[];
      return { archiveIds: picked.map(member => member.id), whenEmpty: 'approver_missing' };
    }
    case 'initiator_selected':
      return { archiveIds: chosenIds.slice(0, selector.max), whenEmpty: 'approver_missing' };
    case 'specified':
      return { archiveIds: selector.archiveIds, whenEmpty: 'approver_missing' };
  }
}
