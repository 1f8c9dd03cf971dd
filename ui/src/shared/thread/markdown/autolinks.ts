/** The parts of a Markdown syntax tree that the autolink fix reads. */
interface SyntaxNode {
  type: string;
  value?: string;
  url?: string;
  children?: SyntaxNode[];
  position?: { start: { offset?: number }; end: { offset?: number } };
}

const punctuation = /[。，、；：！？“”‘’]/;
const openingOf: Record<string, string> = { '）': '（', '】': '【', '》': '《', '」': '「', '』': '『' };

/** Autolinks end only at white space, which Chinese doesn't have between sentences. This moves what follows an address back into the text. */
export function trimAutolinkPunctuation(node: SyntaxNode, source: string): void {
  if (!node.children) return;
  const repaired: SyntaxNode[] = [];
  for (const child of node.children) {
    trimAutolinkPunctuation(child, source);
    repaired.push(...(isAutolink(child, source) ? repair(child, repaired.at(-1)) : [child]));
  }
  node.children = repaired;
}

function isAutolink({ type, position, children }: SyntaxNode, source: string): boolean {
  if (type !== 'link' || position?.start.offset === undefined || children?.length !== 1) return false;
  const written = source.slice(position.start.offset, position.end.offset);
  return /^(https?:\/\/|www\.)/i.test(written) && children[0].type === 'text' && children[0].value === written;
}

function repair(link: SyntaxNode, before: SyntaxNode | undefined): SyntaxNode[] {
  const written = link.children![0].value!;
  const opensBold = before?.type === 'text' && before.value!.endsWith('**') && written.includes('**');
  const sentence = written.search(punctuation);
  const end = Math.min(...[opensBold ? written.indexOf('**') : -1, sentence].filter(place => place >= 0), written.length);
  const address = dropStrayBrackets(dropNote(written.slice(0, end)));
  if (address === written) return [link];

  const shortened = { ...link, url: toUrl(address), children: [{ type: 'text', value: address }] };
  const rest = written.slice(address.length);
  if (!opensBold || !rest.startsWith('**')) return [shortened, ...linkRest(rest)];
  before.value = before.value!.slice(0, -2);
  return [{ type: 'strong', children: [shortened] }, ...linkRest(rest.slice(2))];
}

/** The text after an address may hold further ones: "https://a.cn、https://b.cn". */
function linkRest(text: string): SyntaxNode[] {
  const start = text.search(/https?:\/\/[a-z0-9]|www\.[a-z0-9]/i);
  if (start < 0) return [{ type: 'text', value: text }];
  const next = text.slice(start);
  const link = { type: 'link', url: toUrl(next), children: [{ type: 'text', value: next }] };
  return [{ type: 'text', value: text.slice(0, start) }, ...repair(link, undefined)];
}

const toUrl = (address: string) => (/^www\./i.test(address) ? `http://${address}` : address);

/** A parenthesis right after a folder or a file name begins a note. */
function dropNote(address: string): string {
  const start = address.slice(0, Math.max(0, address.indexOf('（')));
  return !/[?#]/.test(start) && /(\/|\.[a-z0-9]{1,10})$/i.test(start) ? start : address;
}

function dropStrayBrackets(address: string): string {
  let kept = address;
  const count = (sign: string) => kept.split(sign).length - 1;
  const isStray = (last: string) => last in openingOf && count(last) > count(openingOf[last]);
  while (kept && isStray(kept.at(-1)!)) kept = kept.slice(0, -1);
  return kept;
}
