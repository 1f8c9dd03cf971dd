/*
 * Supplies what is needed to choose employees: departments, pages of employees and a stored list
 * of recent choices. A picker reads the departments with their counts, pages through employees by
 * scope, and saves the chosen ids as recents. Ids held elsewhere are turned back into display
 * items by the resolve call, which also counts those that are unavailable.
 */
import { type ItemPage, operation, type PageQuery } from '../contract';

export type EmploymentStatus = 'intern' | 'active' | 'resigned';

export interface HrDepartment {
  id: string;
  name: string;
  /**
   * Null marks a top-level department. The departments arrive as a flat list, and the tree is
   * built from these links.
   */
  parentId: string | null;
}

/** One employee as the pickers show it. `id` is the employee's archive, not an account. */
export interface EmployeePickerItem {
  id: string;
  realName: string;
  aliasName: string;
  employeeNo: string;
  positionName: string;
  departmentName: string;
  jobLevel: string;
  avatarUrl: string;
  employmentStatus: EmploymentStatus;
}

export interface EmployeeQuery extends PageQuery {
  /**
   * `department` is the scope that needs `departmentId`; the type does not enforce the pair.
   */
  scope: 'all' | 'department' | 'unassigned' | 'resigned';
  departmentId?: string;
  keyword?: string;
}

/**
 * Delivered with the departments by a call without arguments, so a keyword typed into the picker
 * does not change them.
 */
export interface EmployeeCounts {
  all: number;
  unassigned: number;
  resigned: number;
  recent: number;
}

export const employeesTable = {
  listHrDepartments: operation('GET /api/enterprise/hr/departments').takes<undefined>().returns<{ departments: HrDepartment[] }>(),
  listEmployeePickerDepartments: operation('GET /api/enterprise/employee-picker/departments')
    .takes<undefined>()
    .returns<{ departments: (HrDepartment & { employeeCount: number })[]; counts: EmployeeCounts }>(),
  listEmployeePickerEmployees: operation('GET /api/enterprise/employee-picker/employees')
    .takes<EmployeeQuery>()
    .returns<ItemPage<EmployeePickerItem> & { page: number }>(),
  listEmployeePickerRecents: operation('GET /api/enterprise/employee-picker/recents')
    .takes<undefined>()
    .returns<{ items: EmployeePickerItem[] }>(),
  saveEmployeePickerRecents: operation('PUT /api/enterprise/employee-picker/recents', (ids: string[]) => ({
    body: { ids },
  })).returns<object>(),
  clearEmployeePickerRecents: operation('DELETE /api/enterprise/employee-picker/recents').takes<undefined>().returns<object>(),
  resolveEmployeePickerItems: operation('POST /api/enterprise/employee-picker/resolve', (ids: string[]) => ({
    body: { ids },
  }))
    .unkeyed()
    .returns<{ items: EmployeePickerItem[]; unavailableCount: number }>(),
};
