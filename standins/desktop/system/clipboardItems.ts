/*
 * Puts promises around the synchronous clipboard store and passes its content as items with one
 * blob per format. Reading gathers the stored formats into at most one item, and writing resolves
 * the items' contents before it replaces what the store holds. Text takes the store's own text
 * calls, because on a real display it is read from the system's selection and not from the map.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { clipboard as store } from './clipboard';

type Content = string | Blob | Promise<string | Blob>;

/** One clipboard item in its formats, like Electron's class. */
export class ClipboardItem {
  readonly types: string[];

  constructor(private readonly content: Record<string, Content>) {
    this.types = Object.keys(content);
  }

  async getType(type: string): Promise<Blob> {
    if (!this.types.includes(type)) throw new Error(`The type '${type}' was not found`);
    const content = await this.content[type];
    return typeof content === 'string' ? new Blob([content], { type }) : content;
  }
}

/** On a real display, written text takes a moment to become available. */
async function settled(text: string) {
  // Gives up after 100 waits of 10 ms, so a text that another program replaces meanwhile can't
  // hold the caller forever.
  for (let tries = 0; store.readText() !== text && tries < 100; tries++) await wait(10);
}

/** The clipboard API given to the application. */
export const clipboard = {
  readText: async () => store.readText(),
  async writeText(text: string) {
    store.writeText(text);
    await settled(text);
  },
  async read(): Promise<ClipboardItem[]> {
    const text = store.readText();
    const others = store.availableFormats().filter(format => format !== 'text/plain');
    const content = Object.fromEntries(
      others.map(type => [type, new Blob([store.readBuffer(type) as Buffer<ArrayBuffer>], { type })] as [string, Content]),
    );
    // An empty text counts as none, so a clipboard without text and other formats reads as an
    // empty list.
    if (text) content['text/plain'] = text;
    return Object.keys(content).length > 0 ? [new ClipboardItem(content)] : [];
  },
  async write(items: ClipboardItem[]) {
    // Every content is awaited before the store is cleared, so a promise that rejects leaves the
    // old content in place.
    const parts = await Promise.all(items.flatMap(item => item.types.map(async type => [type, await item.getType(type)] as const)));
    const text = await parts.find(([type]) => type === 'text/plain')?.[1].text();
    store.clear();
    // Text has to go first, since writing it clears the store; the other formats are then added
    // beside it.
    if (text !== undefined) await clipboard.writeText(text);
    for (const [type, content] of parts) if (type !== 'text/plain') store.addBuffer(type, Buffer.from(await content.arrayBuffer()));
  },
  has: async (format: string) => store.has(format),
  clear: () => store.clear(),
};
