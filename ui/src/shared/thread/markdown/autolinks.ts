/** The parts of a Markdown syntax tree that the autolink fix reads. */
interface SyntaxNode {
  type: string;
  value?: string;
  url?: string;
  children?: SyntaxNode[];
  position?: { start: { offset?: number }; end: { offset?: number } };
}

const punctuation = '。，、；：！？“”‘’';
/** A kind of blank that nobody types. */
const rareBlank = '\u2005';
/** Only a common blank ends every kind of autolink. */
const separator = ` ${rareBlank}`;
/** Chinese ends a host, but belongs to the path behind it, where files have Chinese names. */
const host = String.raw`[\w.:@-]+(?=[\p{Script=Han}\u3000-\u303f\uff00-\uffef${punctuation}])`;
const address = String.raw`[^\s<>${punctuation}]+(?=[${punctuation}])`;
const addressInSentence = new RegExp(String.raw`(?<!\]\(|<)\b(?:https?://|www\.)(?:${host}|${address})`, 'giu');

/**
 * Parses a text in which addresses end where their Chinese sentence goes on. Autolinks end only at white space, which Chinese doesn't have
 * there, so the parser sees a separator, and the syntax tree doesn't.
 */
export function parseWithAutolinks<Tree extends SyntaxNode>(text: string, parse: (text: string) => Tree): Tree {
  const source = text.replaceAll(rareBlank, ' ').replace(addressInSentence, `$&${separator}`);
  const tree = parse(source);
  trimAutolinkPunctuation(tree, source);
  if (source.includes(separator)) removeSeparators(tree);
  return tree;
}

function removeSeparators(node: SyntaxNode): void {
  if (node.value) node.value = node.value.replaceAll(separator, '');
  for (const child of node.children ?? []) removeSeparators(child);
}

const openingOf: Record<string, string> = { '）': '（', '】': '【', '》': '《', '」': '「', '』': '『' };

/** Moves brackets, notes and bold marks after an address back into the text. */
function trimAutolinkPunctuation(node: SyntaxNode, source: string): void {
  if (!node.children) return;
  const repaired: SyntaxNode[] = [];
  for (const child of node.children) {
    trimAutolinkPunctuation(child, source);
    repaired.push(...(isAutolink(child, source) ? repair(child, repaired.at(-1)) : [child]));
  }
  node.children = repaired;
}

function isAutolink({ type, position, children }: SyntaxNode, source: string): boolean {
  if (type !== 'link' || children?.length !== 1) return false;
  // Links that the parser finds in finished texts have no position.
  const written = position ? source.slice(position.start.offset, position.end.offset) : (children[0].value ?? '');
  return /^(https?:\/\/|www\.)/i.test(written) && children[0].type === 'text' && children[0].value === written;
}

function repair(link: SyntaxNode, before: SyntaxNode | undefined): SyntaxNode[] {
  const written = link.children![0].value!;
  const opensBold = before?.type === 'text' && before.value!.endsWith('**') && written.includes('**');
  const address = dropTrailingMarks(dropNote(opensBold ? written.slice(0, written.indexOf('**')) : written));
  if (address === written) return [link];

  const url = /^www\./i.test(address) ? `http://${address}` : address;
  const shortened = { ...link, url, children: [{ type: 'text', value: address }] };
  const rest = written.slice(address.length);
  if (!opensBold || !rest.startsWith('**')) return [shortened, { type: 'text', value: rest }];
  before.value = before.value!.slice(0, -2);
  return [
    { type: 'strong', children: [shortened] },
    { type: 'text', value: rest.slice(2) },
  ];
}

/** A parenthesis right after a folder or a file name begins a note. */
function dropNote(address: string): string {
  const start = address.slice(0, Math.max(0, address.indexOf('（')));
  return !/[?#]/.test(start) && /(\/|\.[a-z0-9]{1,10})$/i.test(start) ? start : address;
}

function dropTrailingMarks(address: string): string {
  let kept = address;
  const count = (sign: string) => kept.split(sign).length - 1;
  const isStray = (last: string) => punctuation.includes(last) || (last in openingOf && count(last) > count(openingOf[last]));
  while (kept && isStray(kept.at(-1)!)) kept = kept.slice(0, -1);
  return kept;
}
