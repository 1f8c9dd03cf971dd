/** Records that refer to their parent by code, such as companies and accounting subjects. */
interface ArchiveRecord {
  code?: string | null;
  parentCode?: string | null;
}

interface ArchiveOption {
  value: string;
  label: string;
  depth: number;
  hasChildren: boolean;
  parentValue?: string;
}

const codeOf = (record: ArchiveRecord): string => String(record.code ?? '');
const parentOf = (record: ArchiveRecord): string => String(record.parentCode ?? '').trim();

interface Forest<Item> {
  roots: Item[];
  childrenOf(item: Item): Item[];
}

/**
 * Parents with their children, every record exactly once. A record without a listed parent is a root, and so is the first one
 * of a loop.
 */
function growForest<Item extends ArchiveRecord>(records: readonly Item[]): Forest<Item> {
  const codes = new Set(records.map(codeOf).filter(Boolean));
  const children = new Map<string, Item[]>();
  const roots: Item[] = [];
  for (const record of records) {
    const parent = parentOf(record);
    if (!parent || parent === codeOf(record) || !codes.has(parent)) roots.push(record);
    else children.set(parent, [...(children.get(parent) ?? []), record]);
  }

  const below = new Map<Item, Item[]>();
  const placed = new Set<Item>();
  const place = (item: Item) => {
    placed.add(item);
    const own = (children.get(codeOf(item)) ?? []).filter(child => !placed.has(child));
    for (const child of own) placed.add(child);
    below.set(item, own);
    for (const child of own) place(child);
  };
  for (const root of roots) place(root);
  for (const record of records) {
    if (placed.has(record)) continue;
    roots.push(record);
    place(record);
  }
  return { roots, childrenOf: item => below.get(item) ?? [] };
}

/** Options of a select that shows the tree, parents before their children. */
export function flattenArchiveTree(records: readonly (ArchiveRecord & { value: string; label: string })[]): ArchiveOption[] {
  const { roots, childrenOf } = growForest(records);
  const options: ArchiveOption[] = [];
  const add = (record: (typeof records)[number], depth: number, parentValue?: string) => {
    const children = childrenOf(record);
    const { value, label } = record;
    options.push({ value, label, depth, hasChildren: children.length > 0, ...(parentValue !== undefined && { parentValue }) });
    for (const child of children) add(child, depth + 1, value);
  };
  for (const root of roots) add(root, 0);
  return options;
}

type Nested<Item> = Item & { children: Nested<Item>[] };

/** Copies of the records, each with its `children`, for tables with `treeData`. */
export function buildArchiveTree<Item extends ArchiveRecord>(records: readonly Item[]): Nested<Item>[] {
  const { roots, childrenOf } = growForest(records);
  const nest = (record: Item): Nested<Item> => ({ ...record, children: childrenOf(record).map(nest) });
  return roots.map(nest);
}

/** The matching records and their ancestors, in their original order. */
export function filterArchiveTreeWithAncestors<Item extends ArchiveRecord>(
  records: readonly Item[],
  test: (record: Item) => boolean,
): Item[] {
  const byCode = new Map(records.map(record => [codeOf(record), record]));
  const kept = new Set<string>();
  for (const record of records) {
    if (!test(record)) continue;
    for (let at: Item | undefined = record; at && !kept.has(codeOf(at)); at = byCode.get(parentOf(at))) {
      kept.add(codeOf(at));
      if (!parentOf(at)) break;
    }
  }
  return records.filter(record => kept.has(codeOf(record)));
}

/** All items except one and its descendants: the valid choices for its parent. */
export function withoutBranch<Item>(
  items: Item[],
  id: string,
  idOf: (item: Item) => string,
  parentOf: (item: Item) => string | undefined,
): Item[] {
  const branch = new Set([id]);
  for (let size = 0; size !== branch.size; ) {
    size = branch.size;
    for (const item of items) if (branch.has(parentOf(item) ?? '')) branch.add(idOf(item));
  }
  return items.filter(item => !branch.has(idOf(item)));
}
