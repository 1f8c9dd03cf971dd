/*
 * Keeps the tree of a team's departments in the shared `people.departments` array. Each handler
 * resolves its caller first, and lookups are then limited to that caller's team. Creating and
 * updating need a manager and share `readDepartment`, which checks the input and returns just the
 * fields to write. Changes are made in place and then saved, and `toDepartment` shapes the entries
 * for the answers.
 */
import { type Department, teamTable } from '../../../../common/api/team';
import { type Caller, company } from '../../company';
import { moveEmployee } from '../../departmentPath';
import { Refusal, type ServerKit } from '../../kit';
import { teamManager } from './teamManager';

/**
 * Picks the fields by name, because stored entries also carry `teamId` and `duty`, which the
 * answers leave out.
 */
const toDepartment = ({ id, name, parentId, memberUserIds, managerUserIds }: Department): Department => ({
  id,
  name,
  parentId,
  memberUserIds,
  managerUserIds,
});

export function serveDepartments(kit: ServerKit) {
  const people = company(kit);
  const departmentsOf = ({ team }: Caller) => people.departments.filter(entry => entry.teamId === team.id);

  function findDepartment(caller: Caller, id: string) {
    // Searches only the caller's departments, so an id from another team gives the same 404 as an
    // unknown one.
    const found = departmentsOf(caller).find(entry => entry.id === id);
    if (!found) throw new Refusal(404, '部门不存在或已被删除', 'NOT_FOUND');
    return found;
  }

  /** Validates the given fields. A department can't be moved below itself: it would vanish from the tree. */
  function readDepartment(caller: Caller, { name, parentId, memberUserIds, managerUserIds }: Partial<Department>, id?: string) {
    if (name !== undefined && !name.trim()) throw new Refusal(400, '请输入部门名称', 'INVALID_NAME');
    const all = departmentsOf(caller);
    // Climbs from the new parent to the root. Moving A below its grandchild C visits C, B and then
    // A, which equals `id` and is refused. On creation `id` is undefined, so nothing matches.
    for (let above = parentId; above; above = all.find(entry => entry.id === above)?.parentId)
      if (above === id) throw new Refusal(400, '不能把部门移到它自己或下级部门里', 'INVALID_PARENT');
    // An unknown parent ends the climb without an error, so its existence needs this check of its
    // own.
    if (parentId) findDepartment(caller, parentId);
    // A department's managers are always among its members.
    const members = memberUserIds ?? (managerUserIds && (all.find(entry => entry.id === id)?.memberUserIds ?? []));
    // Managers [9] sent alone for stored members [3, 7] give the members [3, 7, 9]; the Set
    // removes repeats.
    const fields = {
      name: name?.trim(),
      parentId: parentId === '' ? null : parentId,
      managerUserIds,
      memberUserIds: members && [...new Set([...members, ...(managerUserIds ?? [])])],
    };
    // Leaves out what was not sent. An undefined value would overwrite the stored one on update
    // and the default on creation.
    return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Partial<Department>;
  }

  kit.serve(teamTable, {
    listDepartments: call => ({ departments: departmentsOf(people.caller(call)).map(toDepartment) }),

    createDepartment(call) {
      const caller = teamManager(kit, call);
      // A missing name must become '' to be refused; undefined would count as "not changed" and
      // pass.
      const fields = readDepartment(caller, { ...call.body, name: call.body?.name ?? '' });
      const id = `dept-${Date.now().toString(36)}-${people.departments.length}`;
      const department = {
        parentId: null,
        memberUserIds: [],
        managerUserIds: [],
        name: '',
        ...fields,
        id,
        teamId: caller.team.id,
        duty: '',
      };
      people.departments.push(department);
      kit.records.save();
      return { department: toDepartment(department) };
    },

    updateDepartment(call) {
      const caller = teamManager(kit, call);
      const department = findDepartment(caller, call.params.id);
      Object.assign(department, readDepartment(caller, call.body ?? {}, department.id));
      kit.records.save();
      return { department: toDepartment(department) };
    },

    /** Accounts and employees stay; they only lose the department. */
    deleteDepartment(call) {
      const caller = teamManager(kit, call);
      const department = findDepartment(caller, call.params.id);
      // Tested before the first change, so a refused deletion leaves the employees where they are.
      if (departmentsOf(caller).some(entry => entry.parentId === department.id))
        throw new Refusal(409, '请先删除或移走下级部门', 'HAS_CHILDREN');
      for (const employee of people.employees) if (employee.departmentId === department.id) moveEmployee(people, employee, null);
      people.departments.splice(people.departments.indexOf(department), 1);
      kit.records.save();
      return {};
    },
  });
}
