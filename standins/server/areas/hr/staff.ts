import { beijingDay } from '../../beijingDay';
import { company, type Employee } from '../../company';
import { type DepartmentPath, pathTo } from '../../departmentPath';
import { Refusal, type ServerKit } from '../../kit';
import { employeeArchives } from './archiveStore';

export type Team = { id: string };

/** A team's employees, as attendance, performance and pay need them. */
export function staffOf(kit: ServerKit, team: Team) {
  const people = company(kit);
  const all = people.employees.filter(employee => employee.teamId === team.id);
  const working = all.filter(employee => employee.employmentStatus !== 'resigned');

  const deleted = employeeArchives(kit).deletedEmployees(team);

  const paths = new Map<string | null, DepartmentPath>();
  /** The employee's department and those above it, from the top down: today, or on an earlier day. */
  function departmentsOf({ departmentId, formerDepartments = [] }: Employee, date = '9999'): DepartmentPath {
    const former = formerDepartments.find(({ lastDay }) => date <= lastDay);
    if (former) return former.path;
    if (!paths.has(departmentId)) paths.set(departmentId, pathTo(people, team.id, departmentId));
    return paths.get(departmentId)!;
  }

  /** In one of these departments or below it. */
  const isIn = (employee: Employee, departmentIds: string[], date?: string): boolean =>
    departmentsOf(employee, date).some(({ id }) => departmentIds.includes(id));

  return {
    all,
    working,
    /** Their archives were deleted; reports about the time before still name them. */
    deleted,
    departmentsOf,
    isIn,
    find: (id: string | undefined) => [...all, ...deleted].find(employee => employee.id === id),
    departmentNameOf: (employee: Employee, date?: string) => departmentsOf(employee, date).at(-1)?.name ?? '',
    /** Everybody who is in one of the departments or named alone, each once; by default only those who still work here. */
    chosen: (departmentIds: string[], archiveIds: string[], among = working) =>
      among.filter(employee => archiveIds.includes(employee.id) || isIn(employee, departmentIds)),
  };
}
export type Staff = ReturnType<typeof staffOf>;

/** The Beijing month `offset` months from now. */
export function monthFromNow(offset: number): string {
  const [year, month] = beijingDay(Date.now()).split('-').map(Number);
  return new Date(Date.UTC(year, month - 1 + offset)).toISOString().slice(0, 7);
}

export function readMonth(text: unknown): string {
  if (typeof text === 'string' && /^\d{4}-(0[1-9]|1[0-2])$/.test(text)) return text;
  throw new Refusal(400, '请选择月份', 'INVALID_MONTH');
}
