/*
 * Turns a snapshot into the text that a model reads and looks elements up by number. The flat
 * records are first linked into nested items, because a snapshot refers to children by id, and are
 * then printed depth first. A numbered element's line gathers the text beneath it up to the next
 * numbered element, so that text is not printed again on its own. One lookup reads the snapshot
 * itself, while the other parses printed lines, so the line format and its pattern have to change
 * together.
 */
import type { FlatTree, FlatTreeElement, FlatTreeText } from './flatTree';
import { listedAttributes, SEMANTIC_TAGS } from './tables';

interface ListedElement {
  record: FlatTreeElement;
  parent?: ListedElement;
  children: (ListedElement | FlatTreeText)[];
}

/** The page as the model reads it: one line per numbered element, indented under its numbered ancestor. */
export function flatTreeToString(tree: FlatTree, includeAttributes: string[] = [], keepSemanticTags = false): string {
  const root = tree.rootId === undefined ? undefined : link(tree, tree.rootId);
  if (!root || 'type' in root) return '';
  const names = [...includeAttributes, ...listedAttributes];
  const lines: string[] = [];

  // Elements that print no line add no depth either, so a button inside three such wrappers stands
  // where the outermost wrapper would. Once isUnderIndexed is true, it stays true for the whole
  // subtree.
  const print = (item: ListedElement | FlatTreeText, depth: number, parent?: ListedElement, isUnderIndexed = false) => {
    const indent = '\t'.repeat(depth);
    if ('type' in item) {
      // Text below a numbered element is already part of a numbered line. Other text depends on
      // its direct parent being visible and on top.
      if (!isUnderIndexed && parent?.record.isVisible && parent.record.isTopElement) lines.push(indent + item.text);
      return;
    }
    const { record, children } = item;
    const isIndexed = record.highlightIndex !== undefined;
    const isKept = keepSemanticTags && !isIndexed && SEMANTIC_TAGS.has(record.tagName);
    if (isIndexed) lines.push(indent + elementLine(item, names));
    if (isKept) lines.push(`${indent}<${record.tagName}>`);
    const before = lines.length;
    for (const child of children) print(child, isIndexed || isKept ? depth + 1 : depth, item, isUnderIndexed || isIndexed);
    if (!isKept) return;
    // Nothing was printed since the opening tag, so that tag is taken back instead of being
    // closed.
    if (lines.length === before) lines.pop();
    else lines.push(`${indent}</${record.tagName}>`);
  };
  print(root, 0);
  return lines.join('\n');
}

function link({ map }: FlatTree, id: string, parent?: ListedElement): ListedElement | FlatTreeText {
  const record = map[id]!;
  // Text records are used as they are. Their type key tells them from linked items, which have no
  // such key.
  if (record.type) return record;
  const item: ListedElement = { record, parent, children: [] };
  for (const child of record.children) item.children.push(link({ map }, child, item));
  return item;
}

function elementLine(item: ListedElement, names: string[]): string {
  const { record } = item;
  const text = getAllTextTillNextClickableElement(item);
  const attributes = selectAttributes(record, names, text);
  let line = `${record.isNew ? '*' : ''}[${record.highlightIndex}]<${record.tagName}`;
  // A value of 25 characters is cut to its first 20 and three dots, while one of exactly 20 stays
  // whole. Duplicates were compared before this cut, on full values.
  for (const [name, value] of attributes) line += ` ${name}=${value.length > 20 ? `${value.slice(0, 20)}...` : value}`;
  if (record.extra) {
    const { left, top, right, bottom } = record.extra.scrollData;
    let distances = '';
    // A distance of 0 is left out: top 120 and bottom 300 with nothing sideways give "top=120,
    // bottom=300".
    if (left) distances += `left=${left}, `;
    if (top) distances += `top=${top}, `;
    if (right) distances += `right=${right}, `;
    if (bottom) distances += `bottom=${bottom}`;
    line += ` data-scrollable="${distances}"`;
  }
  if (!attributes.size) line += ' ';
  return `${line}${text && `>${text}`} />`;
}

/** The text of an element without that of numbered elements inside it. */
function getAllTextTillNextClickableElement(item: ListedElement, maxDepth = -1): string {
  const texts: string[] = [];
  const collect = (from: ListedElement, depth: number) => {
    // Depth 0 stands for the element's own children, and -1 sets no limit.
    if (maxDepth !== -1 && depth > maxDepth) return;
    for (const child of from.children) {
      if ('type' in child) texts.push(child.text);
      else if (child.record.highlightIndex === undefined) collect(child, depth + 1);
    }
  };
  collect(item, 0);
  return texts.join('\n').trim();
}

function selectAttributes({ attributes, tagName }: FlatTreeElement, names: string[], text: string): Map<string, string> {
  const selected = matchAttributes(attributes, names);
  if (selected.size > 1) {
    const seen = new Set<string>();
    for (const [name, value] of selected) {
      // Short values such as "true" may repeat without meaning the same, so they stay. Among
      // longer equal values the first name wins: if type comes before name and both are "submit",
      // name is dropped.
      if (value.length <= 5) continue;
      if (seen.has(value)) selected.delete(name);
      seen.add(value);
    }
  }
  if (selected.get('role') === tagName) selected.delete('role');
  const plain = text.trim().toLowerCase();
  // Selected values are never empty, so an element without text loses nothing here.
  for (const name of ['aria-label', 'placeholder', 'title']) if (selected.get(name)?.trim().toLowerCase() === plain) selected.delete(name);
  return selected;
}

/** The non-empty attributes that match the names or `*` patterns, in the order of the names. */
function matchAttributes(attributes: Record<string, string>, names: string[]): Map<string, string> {
  const selected = new Map<string, string>();
  const select = (name: string) => {
    const value = attributes[name]?.trim();
    if (value && !selected.has(name)) selected.set(name, value);
  };
  for (const name of names) {
    // A pattern is tried on the attributes the element has, in their own order. A name that was
    // selected earlier keeps its place.
    if (name.includes('*')) for (const candidate of Object.keys(attributes)) globToRegex(name).test(candidate) && select(candidate);
    else select(name);
  }
  return selected;
}

const globs = new Map<string, RegExp>();

function globToRegex(glob: string): RegExp {
  let found = globs.get(glob);
  if (!found) {
    // Everything special except the star is escaped before runs of stars become ".*", so data-*
    // turns into ^data-.*$. In the opposite order the new dots would be escaped too.
    const literal = glob.replace(/[.+?^${}()|[\]\\]/g, '\\$&');
    globs.set(glob, (found = new RegExp(`^${literal.replace(/\*+/g, '.*')}$`, 's')));
  }
  return found;
}

/** Each numbered element that can be acted on, by its number. */
export function getSelectorMap({ map }: FlatTree): Map<number, FlatTreeElement> {
  const found = new Map<number, FlatTreeElement>();
  for (const id of Object.keys(map)) {
    const record = map[id]!;
    if (!record.type && record.isInteractive && record.highlightIndex !== undefined) found.set(record.highlightIndex, record);
  }
  return found;
}

/** Each element's line of the list, by its number; lines of new elements have no entry. */
export function getElementTextMap(text: string): Map<number, string> {
  const found = new Map<number, string>();
  for (const line of text.split('\n')) {
    const trimmed = line.trim();
    // Element text may contain line breaks, so an entry holds just the line that begins with the
    // number. The match is a string, so element 0 passes the check below.
    const number = /^\[(\d+)\]<[^>]+>/.exec(trimmed)?.[1];
    if (number) found.set(Number(number), trimmed);
  }
  return found;
}
