/*
 * Serves the employee pickers: departments with head counts, filtered employee lists, and each
 * user's recently chosen people. Requests start from the caller, whose team limits which
 * departments and staff are visible. Recents are stored as bare ids and turned into items at each
 * read, so they show current names and departments.
 */
import { type EmployeePickerItem, employeesTable } from '../../../../common/api/hr/employees';
import { type Caller, company, type Employee } from '../../company';
import type { Area } from '../../kit';
import { matches, pageOf } from '../../paging';
import { staffOf } from './staff';

const maxRecents = 20;

/** The employee archive as the pickers read it. */
export const employees: Area = kit => {
  const people = company(kit);
  const departmentsOf = ({ team }: Caller) =>
    people.departments.filter(entry => entry.teamId === team.id).map(({ id, name, parentId }) => ({ id, name, parentId }));
  // One list per user and team. The handlers change it in place before saving, so assigning a new
  // array instead would leave the recorded list as it was.
  const recentsOf = ({ team, user }: Caller) => kit.records.list<string>(`recentEmployees/${team.id}/${user.id}`);

  function toItem(employee: Employee): EmployeePickerItem {
    // Everything not named here goes out to the pickers, so a new private field of an employee has
    // to be added to this list.
    const { teamId: _team, departmentId, formerDepartments: _former, userId: _user, phone: _phone, hiredAt: _hired, ...shown } = employee;
    return { ...shown, departmentName: people.departments.find(entry => entry.id === departmentId)?.name ?? '' };
  }

  /** The employees whose ids still exist, in the given order. */
  function resolve(caller: Caller, ids: string[]): EmployeePickerItem[] {
    const staff = new Map(staffOf(kit, caller.team).all.map(employee => [employee.id, employee]));
    return ids.flatMap(id => staff.get(id) ?? []).map(toItem);
  }

  kit.serve(employeesTable, {
    listHrDepartments: call => ({ departments: departmentsOf(people.caller(call)) }),

    listEmployeePickerDepartments(call) {
      const caller = people.caller(call);
      const { all, working, isIn } = staffOf(kit, caller.team);
      // Counts leave out employees who have resigned; they appear only in the resigned figure,
      // which is the difference between all and working.
      const count = (fits: (employee: Employee) => boolean) => working.filter(fits).length;
      return {
        departments: departmentsOf(caller).map(entry => ({
          ...entry,
          employeeCount: count(employee => isIn(employee, [entry.id])),
        })),
        counts: {
          all: working.length,
          unassigned: count(employee => !employee.departmentId),
          resigned: all.length - working.length,
          recent: resolve(caller, recentsOf(caller)).length,
        },
      };
    },

    listEmployeePickerEmployees(call) {
      const { scope = 'all', departmentId, keyword } = call.filters;
      const { all, isIn } = staffOf(kit, people.caller(call).team);
      // Resigned employees appear only under their own scope; every other scope hides them, even
      // when the department matches.
      const found = all
        .filter(employee => (employee.employmentStatus === 'resigned') === (scope === 'resigned'))
        .filter(employee => scope !== 'unassigned' || !employee.departmentId)
        .filter(employee => scope !== 'department' || isIn(employee, [departmentId ?? '']))
        .map(toItem)
        .filter(item => matches(keyword, item.realName, item.aliasName, item.employeeNo, item.departmentName, item.positionName));
      const { items, total, page } = pageOf(found, call, 50);
      return { items, total, page };
    },

    listEmployeePickerRecents(call) {
      const caller = people.caller(call);
      return { items: resolve(caller, recentsOf(caller)) };
    },
    saveEmployeePickerRecents(call) {
      const recents = recentsOf(people.caller(call));
      // Keeps the end of an overlong selection: of 25 ids, the first five are dropped.
      const chosen = (call.body?.ids ?? []).slice(-maxRecents);
      recents.splice(0, recents.length, ...new Set([...chosen, ...recents].slice(0, maxRecents)));
      kit.records.save();
      return {};
    },
    clearEmployeePickerRecents(call) {
      recentsOf(people.caller(call)).length = 0;
      kit.records.save();
      return {};
    },
    resolveEmployeePickerItems(call) {
      // Ids after the first 200 are neither resolved nor counted as unavailable. If 3 of 200 no
      // longer exist, the answer has 197 items and a count of 3.
      const ids = (call.body?.ids ?? []).slice(0, 200);
      const items = resolve(people.caller(call), ids);
      return { items, unavailableCount: ids.length - items.length };
    },
  });
};
