import type { DirectoryDepartment } from '../../../api/library';
import { buildDepartmentTree, type HrDepartmentNode } from '../../../kit';

type DirectoryRow = Pick<DirectoryDepartment, 'id' | 'name' | 'memberCount'> & { depth: number; hasChildren: boolean };

/** The visible rows in tree order: a department's children follow it only while it is expanded. */
export function flattenDirectoryTree(departments: DirectoryDepartment[], expandedIds: ReadonlySet<string>): DirectoryRow[] {
  const rowsOf = (nodes: HrDepartmentNode<DirectoryDepartment>[], depth: number): DirectoryRow[] =>
    nodes.flatMap(({ department: { id, name, memberCount }, children }) => [
      { id, name, memberCount, depth, hasChildren: children.length > 0 },
      ...(expandedIds.has(id) ? rowsOf(children, depth + 1) : []),
    ]);
  return rowsOf(buildDepartmentTree(departments), 0);
}
