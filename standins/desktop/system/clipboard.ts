import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { join } from 'node:path';
import { app } from '../app/app';
import { root } from '../root';
import { realDisplay } from '../window/display';

/** What lies on the clipboard, by format. */
const store = new Map<string, Buffer>();
const textFormat = 'text/plain';

// On a real display the clipboard belongs to the display's programs too. A program has to stay to serve it.
const xsel = join(root, 'node_modules/clipboardy/fallbacks/linux/xsel');
let owner: ChildProcess | undefined;
function offer(text: string) {
  owner?.kill();
  owner = spawn(xsel, ['--clipboard', '--input', '--nodetach'], { stdio: ['pipe', 'ignore', 'ignore'] });
  owner.stdin!.end(text);
  owner.unref();
  // Whoever pastes right after this must get the new text.
  for (const deadline = Date.now() + 2000; readSelection() !== text && Date.now() < deadline; );
}
const readSelection = () =>
  execFileSync(xsel, ['--clipboard', '--output'], { encoding: 'utf8', timeout: 2000, stdio: ['ignore', 'pipe', 'ignore'] });
app.ends.add(() => void owner?.kill());

type Listener = (text: string) => void;
const listeners = new Set<Listener>();
/** Hears of every text that the application or a page of it copies. */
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
  /** Another format of what lies there already. */
  addBuffer: (format: string, buffer: Buffer) => void store.set(format, buffer),
  readBuffer: (format: string) => store.get(format) ?? Buffer.alloc(0),
  availableFormats: () => [...store.keys()],
  has: (format: string) => store.has(format),
  clear() {
    store.clear();
    if (realDisplay) offer('');
  },
};
