import { beijingDay } from './beijingDay';
import type { Company, Employee } from './company';

/** A department and those above it, from the top down. */
export type DepartmentPath = { id: string; name: string }[];

/** Empty for a department that the team does not have. */
export function pathTo(people: Company, teamId: string, departmentId: string | null | undefined): DepartmentPath {
  const path: DepartmentPath = [];
  for (let id = departmentId; id && !path.some(step => step.id === id); ) {
    const department = people.departments.find(entry => entry.id === id && entry.teamId === teamId);
    if (department) path.unshift({ id: department.id, name: department.name });
    id = department?.parentId;
  }
  return path;
}

/** Moves an employee to another department, or to none. The former one is kept for reports about the time up to yesterday. */
export function moveEmployee(people: Company, employee: Employee, departmentId: string | null): void {
  if (departmentId === employee.departmentId) return;
  const lastDay = beijingDay(Date.now() - 86_400_000);
  const path = pathTo(people, employee.teamId, employee.departmentId);
  employee.departmentId = departmentId;
  employee.formerDepartments ??= [];
  // A department of less than a day, or none at all, belongs to no past day: the next one counts for the time before.
  if (path.length > 0 && employee.formerDepartments.at(-1)?.lastDay !== lastDay) employee.formerDepartments.push({ lastDay, path });
}
