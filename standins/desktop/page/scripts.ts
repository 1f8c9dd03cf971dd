import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WebPreferences } from 'electron';
import { versions } from '../app/versions';
import type { DevtoolsSession } from '../chromium/devtools';
import { root } from '../root';
import { guardPermissions } from '../session/permissions';
import { schemeProxyUrl } from '../session/protocolHandlers';
import { ipcMain } from './ipcMain';
import type { WebContents } from './webContents';

/** The isolated world in which preload scripts run, and the names visible only in that world. */
export const preloadWorld = { name: 'desktop-preload', binding: 'sendToMainProcess', receive: 'receiveFromMainProcess' } as const;

const texts = new Map<string, string>();
/** The world of the watcher script, which provides information that the protocol doesn't. */
export const watcher = { worldName: 'desktop-watcher', binding: 'reportToDesktop' } as const;

/** The bundled text of a stand-in script that runs in pages. */
export function ownPageScript(name: string): string {
  let text = texts.get(name);
  if (text === undefined) {
    text = readFileSync(join(root, 'build/standins/desktop', `${name}.js`), 'utf8');
    texts.set(name, text);
  }
  return text;
}

/** The same script with a `settings` variable in scope. */
export const withSettings = (name: string, settings: unknown) => `(settings => {${ownPageScript(name)}\n})(${JSON.stringify(settings)});`;

interface DocumentScript {
  source: string;
  worldName?: string;
}

/** The scripts for each new document of a page with this preload script. The main world's script runs first and waits for the other. */
function preloadScripts({ preload, additionalArguments = [], nodeIntegrationInSubFrames = false }: WebPreferences): DocumentScript[] {
  if (!preload) return [];
  const settings = {
    binding: preloadWorld.binding,
    receive: preloadWorld.receive,
    subFrames: nodeIntegrationInSubFrames,
    process: {
      type: 'renderer',
      platform: process.platform,
      arch: process.arch,
      versions,
      argv: [process.execPath, '--type=renderer', ...additionalArguments],
      env: {},
      sandboxed: true,
      contextIsolated: true,
    },
  };
  const text = readFileSync(preload, 'utf8');
  return [
    { source: nodeIntegrationInSubFrames ? ownPageScript('mainWorld') : `if (window === window.top) {${ownPageScript('mainWorld')}\n}` },
    {
      worldName: preloadWorld.name,
      source: `((settings, runPreload) => {${ownPageScript('preloadWorld')}\n})(${JSON.stringify(settings)}, (require, module, exports, process) => {${text}\n});`,
    },
  ];
}

/** Injects the scripts into every new document and receives their messages. */
export function addScripts(page: WebContents, session: DevtoolsSession) {
  const { protocol, permissionHandler, permissionCheck } = page.session;
  const schemes = protocol.schemes();
  const add = (script: DocumentScript) => session.trySend('Page.addScriptToEvaluateOnNewDocument', script);
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === watcher.binding) return page.navigation.noticed(JSON.parse(payload));
    const frame = name === preloadWorld.binding && page.frames.ofContext(executionContextId);
    if (frame) ipcMain.receive(payload, page, frame);
  });
  session.trySend('Runtime.addBinding', { name: watcher.binding, executionContextName: watcher.worldName });
  add({ source: ownPageScript('watcher'), worldName: watcher.worldName });
  if (schemes.length) add({ source: withSettings('schemes', { schemes, proxyUrl: schemeProxyUrl }) });
  if (permissionHandler || permissionCheck) guardPermissions(page, session);
  session.trySend('Runtime.addBinding', { name: preloadWorld.binding, executionContextName: preloadWorld.name });
  for (const script of preloadScripts(page.preferences)) add(script);
}
