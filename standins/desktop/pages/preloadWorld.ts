// Runs in an isolated world of every frame that gets the preload script: gives it Electron's page modules.
import { decode, encode } from '../page/wire';
import { joinWorlds } from './joinWorlds';

/** Filled in by the main process around this script's text. */
declare const settings: { process: Record<string, unknown>; subFrames: boolean; binding: string; receive: string };
/**
 * The preload script's text wrapped as a function, with parameters as in a CommonJS module.
 */
declare const runPreload: (require: (name: string) => unknown, module: { exports: unknown }, exports: unknown, process: unknown) => void;

type Listener = (event: unknown, ...values: unknown[]) => void;

function start() {
  const world = globalThis as unknown as Record<string, (value: string) => void>;
  const sendToMain = world[settings.binding];
  const line = document.createElement('i');
  // Dispatching is synchronous: when this returns, the page's own world has attached its listeners
  // to the element, so the preload script can expose something right away.
  document.dispatchEvent(new MouseEvent('desktop-worlds', { relatedTarget: line }));
  const mainWorld = joinWorlds(line, 'preload', 'main');

  // Listeners by channel, in order of registration. The arrays are replaced and never changed in
  // place, so a listener that adds or removes others doesn't disturb the loop that is delivering a
  // message.
  const listeners = new Map<string, { call: Listener; original: Listener }[]>();
  const asked = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastId = 0;

  // Removes only the latest registration of this listener, as Node's emitters do. It compares the
  // original function, so one added with once can be removed although a wrapper is what gets
  // called.
  const remove = (channel: string, listener: Listener) => {
    const left = (listeners.get(channel) ?? []).slice();
    const at = left.findLastIndex(({ original }) => original === listener);
    if (at >= 0) left.splice(at, 1);
    listeners.set(channel, left);
    return ipcRenderer;
  };
  const on = (channel: string, listener: Listener) => {
    listeners.set(channel, [...(listeners.get(channel) ?? []), { call: listener, original: listener }]);
    return ipcRenderer;
  };
  const ipcRenderer = {
    // The id links the question to its answer: a first invoke('open', 5) sends the list [1,
    // 'open', 5], and the promise waits in the map until a text with id 1 arrives.
    invoke(channel: string, ...values: unknown[]) {
      const id = ++lastId;
      return new Promise((resolve, reject) => {
        sendToMain(`invoke ${encode([id, channel, ...values])}`);
        asked.set(id, { resolve, reject });
      });
    },
    send: (channel: string, ...values: unknown[]) => sendToMain(`send ${encode([channel, ...values])}`),
    /** A page can't wait for the main process here. */
    sendSync: (channel: string, ...values: unknown[]) => sendToMain(`send ${encode([channel, ...values])}`),
    on,
    addListener: on,
    once(channel: string, listener: Listener) {
      // Removed before it is called, so a message that arrives during the call, or an error in it,
      // can't make it run twice.
      const call: Listener = (...args) => {
        remove(channel, listener);
        listener(...args);
      };
      listeners.set(channel, [...(listeners.get(channel) ?? []), { call, original: listener }]);
      return ipcRenderer;
    },
    off: remove,
    removeListener: remove,
    removeAllListeners(channel?: string) {
      if (channel === undefined) listeners.clear();
      else listeners.delete(channel);
      return ipcRenderer;
    },
    listenerCount: (channel: string) => listeners.get(channel)?.length ?? 0,
  };

  // Entry point for the main process. A 'message' goes to the channel's listeners; other kinds
  // settle an invoke, where 'answer' resolves and anything else rejects with the value as the
  // error's message.
  world[settings.receive] = text => {
    const [kind, ...rest] = decode(text) as [string, ...unknown[]];
    if (kind === 'message') {
      const [channel, ...values] = rest as [string, ...unknown[]];
      for (const { call } of listeners.get(channel) ?? []) {
        try {
          call({ sender: ipcRenderer, ports: [] }, ...values);
        } catch (error) {
          // Thrown again from a timer, so the error still shows up as uncaught but the remaining
          // listeners get the message.
          setTimeout(() => {
            throw error;
          });
        }
      }
      return;
    }
    const [id, value] = rest as [number, unknown];
    const question = asked.get(id);
    // Forgotten at once, so a second answer with this id has no effect.
    asked.delete(id);
    if (kind === 'answer') question?.resolve(value);
    else question?.reject(new Error(value as string));
  };

  const electron = {
    ipcRenderer,
    contextBridge: {
      exposeInMainWorld: (name: string, api: unknown) => mainWorld.expose(name, api),
      // The function crosses over as source text, so it can't use variables from around it; what
      // it needs must come in args.
      executeInMainWorld: ({ func, args = [] }: { func: unknown; args?: unknown[] }) => mainWorld.run(String(func), args),
      exposeInIsolatedWorld: () => {
        throw new Error('The stand-in desktop has one isolated world');
      },
    },
  };
  const require = (name: string) => {
    if (name === 'electron' || name === 'electron/renderer') return electron;
    throw new Error(`module not found: ${name}`);
  };
  // Only what the script does while running counts; its exports are not read afterwards.
  const module = { exports: {} };
  runPreload(require, module, module.exports, settings.process);
}

// A frame that stays on about:blank never gets the script.
const isServed = window === window.top || (settings.subFrames && !location.href.startsWith('about:blank'));
// Chromium's own error pages get no preload script either.
if (isServed && location.protocol !== 'chrome-error:') start();
