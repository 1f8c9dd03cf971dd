export interface HrDepartment {
  id: string;
  name: string;
  parentId?: string | null;
  employeeCount?: number;
}

export interface HrDepartmentNode<Department extends HrDepartment = HrDepartment> {
  department: Department;
  /** The names from the top down to this one. */
  path: string;
  children: HrDepartmentNode<Department>[];
}

/** The flat list as trees, in its own order. Every department appears once: one without a listed parent, or the first of a loop, is a root. */
export function buildDepartmentTree<Department extends HrDepartment>(departments: readonly Department[]): HrDepartmentNode<Department>[] {
  const ids = new Set(departments.map(({ id }) => id));
  const children = new Map<string, Department[]>();
  for (const department of departments) {
    const parent = department.parentId && ids.has(department.parentId) ? department.parentId : '';
    children.set(parent, [...(children.get(parent) ?? []), department]);
  }
  const placed = new Set<string>();

  const grow = (list: readonly Department[], above: string): HrDepartmentNode<Department>[] =>
    list.flatMap(department => {
      if (placed.has(department.id)) return [];
      placed.add(department.id);
      const path = above + department.name;
      return { department, path, children: grow(children.get(department.id) ?? [], `${path} / `) };
    });
  const roots = grow(children.get('') ?? [], '');
  return [...roots, ...departments.flatMap(department => grow([department], ''))];
}

export const flattenDepartmentTree = <Department extends HrDepartment>(
  nodes: HrDepartmentNode<Department>[],
): HrDepartmentNode<Department>[] => nodes.flatMap(node => [node, ...flattenDepartmentTree(node.children)]);

/** Departments whose name contains the text, with everything above them. */
export function filterDepartmentTree<Department extends HrDepartment>(
  nodes: HrDepartmentNode<Department>[],
  text: string,
): HrDepartmentNode<Department>[] {
  const wanted = text.trim().toLocaleLowerCase('zh-CN');
  if (!wanted) return nodes;
  return nodes.flatMap(node => {
    const children = filterDepartmentTree(node.children, text);
    return children.length || node.department.name.toLocaleLowerCase('zh-CN').includes(wanted) ? { ...node, children } : [];
  });
}

/** A department and its ancestors, from the top down; a loop of parents ends the walk. */
export function departmentPath<Department extends HrDepartment>(departments: readonly Department[], id: string): Department[] {
  const path: Department[] = [];
  let current = departments.find(department => department.id === id);
  while (current && !path.includes(current)) {
    path.unshift(current);
    const { parentId } = current;
    current = parentId ? departments.find(department => department.id === parentId) : undefined;
  }
  return path;
}

/** Every department above the given ones. */
export const ancestorIds = (departments: readonly HrDepartment[], ids: readonly string[]): Set<string> =>
  new Set(
    ids.flatMap(id =>
      departmentPath(departments, id)
        .slice(0, -1)
        .map(department => department.id),
    ),
  );

export const toggled = (set: ReadonlySet<string>, id: string): Set<string> =>
  set.has(id) ? new Set([...set].filter(other => other !== id)) : new Set([...set, id]);
