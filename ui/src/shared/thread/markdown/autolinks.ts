/** The parts of a Markdown syntax tree that the autolink fix reads. */
interface SyntaxNode {
  type: string;
  value?: string;
  url?: string;
  children?: SyntaxNode[];
  position?: { start: { offset?: number }; end: { offset?: number } };
}

const punctuation = /[。，、；：！？“”‘’]/;
/** Every address in the text after an address is parsed with all that follows it, so a long list of them would take long. */
const longestSentence = 2000;
type Parse = (text: string) => SyntaxNode;
const openingOf: Record<string, string> = { '）': '（', '】': '【', '》': '《', '」': '「', '』': '『' };

/** Autolinks end only at white space, which Chinese doesn't have between sentences. This moves what follows an address back into the text. */
export function trimAutolinkPunctuation(node: SyntaxNode, source: string, parse: Parse): void {
  if (!node.children) return;
  /** What an autolink has swallowed may hold markup, and further addresses. */
  function parseInline(text: string): SyntaxNode[] {
    if (text.length > longestSentence) return [{ type: 'text', value: text }];
    const rest = parse(text);
    trimAutolinkPunctuation(rest, text, parse);
    const [block, ...others] = rest.children ?? [];
    return block?.type === 'paragraph' && others.length === 0 ? block.children! : [{ type: 'text', value: text }];
  }
  const repaired: SyntaxNode[] = [];
  for (const child of node.children) {
    trimAutolinkPunctuation(child, source, parse);
    repaired.push(...(isAutolink(child, source) ? repair(child, repaired.at(-1), parseInline) : [child]));
  }
  node.children = repaired;
}

function isAutolink({ type, position, children }: SyntaxNode, source: string): boolean {
  if (type !== 'link' || position?.start.offset === undefined || children?.length !== 1) return false;
  const written = source.slice(position.start.offset, position.end.offset);
  return /^(https?:\/\/|www\.)/i.test(written) && children[0].type === 'text' && children[0].value === written;
}

function repair(link: SyntaxNode, before: SyntaxNode | undefined, parseInline: (text: string) => SyntaxNode[]): SyntaxNode[] {
  const written = link.children![0].value!;
  const opensBold = before?.type === 'text' && before.value!.endsWith('**') && written.includes('**');
  const sentence = written.search(punctuation);
  const end = Math.min(...[opensBold ? written.indexOf('**') : -1, sentence].filter(place => place >= 0), written.length);
  const address = dropStrayBrackets(dropNote(written.slice(0, end)));
  if (address === written) return [link];

  const shortened = { ...link, url: toUrl(address), children: [{ type: 'text', value: address }] };
  const rest = written.slice(address.length);
  if (!opensBold || !rest.startsWith('**')) return [shortened, ...parseInline(rest)];
  before.value = before.value!.slice(0, -2);
  return [{ type: 'strong', children: [shortened] }, ...parseInline(rest.slice(2))];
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
