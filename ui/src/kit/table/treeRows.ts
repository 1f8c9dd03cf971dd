/** A row as the table renders it; trees are flattened to their visible lines. */
export interface Line<Row> {
  row: Row;
  key: string;
  /** Its index among its siblings. */
  index: number;
  level: number;
  hasChildren: boolean;
}

/**
 * Lines are built anew on each call, so TableLine's memo compares their fields instead of the
 * objects. Rows are compared by identity: one changed in place counts as the same and isn't drawn
 * again.
 */
export const isSameLine = (one: Line<unknown>, other: Line<unknown>) =>
  one.row === other.row &&
  one.key === other.key &&
  one.index === other.index &&
  one.level === other.level &&
  one.hasChildren === other.hasChildren;

const childrenOf = <Row>(row: Row): Row[] => {
  const { children } = row as { children?: unknown };
  // Anything but an array counts as no children.
  return Array.isArray(children) ? children : [];
};

export function flatLines<Row>(rows: readonly Row[], keyOf: (row: Row, index: number) => string): Line<Row>[] {
  return rows.map((row, index) => ({ row, key: keyOf(row, index), index, level: 0, hasChildren: false }));
}

export function treeLines<Row>(
  rows: readonly Row[],
  keyOf: (row: Row, index: number) => string,
  collapsed: ReadonlySet<string>,
): Line<Row>[] {
  const lines: Line<Row>[] = [];
  const add = (siblings: readonly Row[], level: number) => {
    const start = lines.length;
    for (const row of siblings) {
      const index = lines.length - start;
      const key = keyOf(row, index);
      const children = childrenOf(row);
      lines.push({ row, key, index, level, hasChildren: children.length > 0 });
      // The parent is already added, so it precedes its descendants. A collapsed row keeps
      // hasChildren and thus its toggle, while its whole branch is left out.
      if (!collapsed.has(key)) add(children, level + 1);
    }
  };
  add(rows, 0);
  return lines;
}
