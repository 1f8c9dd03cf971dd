/*
 * Turns message text into cleaned text and into element trees, and keeps both for finished
 * messages in two bounded maps. It also remembers which long messages are expanded, in a set that
 * is read from storage once, when the module loads, and written back on each change.
 */
import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import remarkRehype from 'remark-rehype';
import { unified } from 'unified';
import { jsonStorage } from '../../../kit';
import { parseWithAutolinks } from './autolinks';
import { hashFnv1aBase36 } from './hashFnv1aBase36';
import { cleanMessageMarkup, vendorMarker } from './messageMarkup';

const messageRenderCacheLimit = 400;
const expandedStorageKey = 'qiwu-expanded-long-messages-v1';
const maxExpandedKeys = 500;

/** HTML never becomes an element. It stays text, so that `List<String>` can be read; line-break tags and comments become a blank. */
const htmlAsText = (_state: unknown, { value }: { value: string }) => ({
  type: 'text' as const,
  value: value.replace(/<br\s*\/?>|<!--[\s\S]*?-->/gi, ' '),
});
const processor = unified()
  .use(remarkParse)
  .use(remarkGfm)
  .use(remarkRehype, { handlers: { html: htmlAsText } });

/** Parses the Markdown dialect of messages into an element tree. */
export function parseMarkdown(text: string) {
  return processor.runSync(parseWithAutolinks(text, source => processor.parse(source)));
}
/**
 * A text without "<" or the vendor marker skips the tag patterns and is only trimmed.
 */
const clean = (text: string) => (text.includes('<') || text.includes(vendorMarker) ? cleanMessageMarkup(text) : text.trim());

const cleanedTexts = new Map<string, string>();
/**
 * Callers with the same key and text get the same tree object, so changing it in place would alter
 * later renders too.
 */
const trees = new Map<string, ReturnType<typeof parseMarkdown>>();

/** Only finished messages have a key: streaming text is never cached. */
export const cleanedText = (text: string, messageKey?: string) => cached(cleanedTexts, clean, text, messageKey);
export const documentTree = (text: string, messageKey?: string) => cached(trees, parseMarkdown, text, messageKey);

function cached<Value>(cache: Map<string, Value>, compute: (text: string) => Value, text: string, messageKey?: string): Value {
  if (!messageKey) return compute(text);
  // The hash gives an edited text its own entry under the same message key, where the key alone
  // would return the old result.
  const key = `${messageKey}:${hashFnv1aBase36(text)}`;
  const value = cache.get(key) ?? compute(text);
  // Deleting before setting moves the key to the end of the map's insertion order. The first key
  // is therefore the least recently used, and dropping one per call is enough, since a call adds
  // at most one.
  cache.delete(key);
  cache.set(key, value);
  if (cache.size > messageRenderCacheLimit) cache.delete(cache.keys().next().value!);
  return value;
}

const stored = jsonStorage.get<unknown>(expandedStorageKey, []);
const expandedKeys = new Set<unknown>(Array.isArray(stored) ? stored : []);

export const isMessageExpanded = (messageKey: string) => expandedKeys.has(messageKey);

export function setMessageExpanded(messageKey: string, expanded: boolean): void {
  expandedKeys[expanded ? 'add' : 'delete'](messageKey);
  // Storage gets the last 500 keys in insertion order. With 501, the oldest is missing after a
  // reload but still counts as expanded until then.
  jsonStorage.set(expandedStorageKey, [...expandedKeys].slice(-maxExpandedKeys));
}
