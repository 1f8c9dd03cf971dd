import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { join } from 'node:path';
import { app } from '../app/app';
import { root } from '../root';
import { realDisplay } from '../window/display';

/** The clipboard's content, by format. */
const store = new Map<string, Buffer>();
const textFormat = 'text/plain';

// On a real display the clipboard is shared with other programs, and a process must keep running to serve it.
const xsel = join(root, 'node_modules/clipboardy/fallbacks/linux/xsel');
let owner: ChildProcess | undefined;
function offer(text: string) {
  owner?.kill();
  owner = spawn(xsel, ['--clipboard', '--input', '--nodetach'], { stdio: ['pipe', 'ignore', 'ignore'] });
  owner.stdin!.end(text);
  owner.unref();
  // Wait, so that an immediate paste gets the new text.
  for (const deadline = Date.now() + 2000; readSelection() !== text && Date.now() < deadline; );
}
const readSelection = () =>
  execFileSync(xsel, ['--clipboard', '--output'], { encoding: 'utf8', timeout: 10_000, stdio: ['ignore', 'pipe', 'ignore'] });
app.ends.add(() => void owner?.kill());

type Listener = (text: string) => void;
const listeners = new Set<Listener>();
/** Calls the listener for every text that the application or one of its pages copies. */
export function onCopied(listener: Listener): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export const clipboard = {
  readText(): string {
    if (!realDisplay) return store.get(textFormat)?.toString('utf8') ?? '';
    return readSelection();
  },
  writeText(text: string) {
    store.clear();
    store.set(textFormat, Buffer.from(text));
    if (realDisplay) offer(text);
    for (const listener of listeners) listener(text);
  },
  writeBuffer(format: string, buffer: Buffer) {
    store.clear();
    store.set(format, buffer);
  },
  /** Adds another format to the current content. */
  addBuffer: (format: string, buffer: Buffer) => void store.set(format, buffer),
  readBuffer: (format: string) => store.get(format) ?? Buffer.alloc(0),
  availableFormats: () => [...store.keys()],
  has: (format: string) => store.has(format),
  clear() {
    store.clear();
    if (realDisplay) offer('');
  },
};
