import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { WebPreferences } from 'electron';
import { versions } from './versions';

/** The isolated world in which preload scripts run, and what only that world sees. */
export const preloadWorld = { name: 'desktop-preload', binding: 'tellMainProcess', receive: 'hearMainProcess' } as const;

const texts = new Map<string, string>();
/** A script of the stand-in's own that runs in pages; the build makes one text of it. */
export function ownPageScript(name: string): string {
  let text = texts.get(name);
  if (text === undefined) {
    text = readFileSync(join(__dirname, '../../build/standins/desktop', `${name}.js`), 'utf8');
    texts.set(name, text);
  }
  return text;
}

/** The same with the values that it finds as `settings`. */
export const withSettings = (name: string, settings: unknown) => `(settings => {${ownPageScript(name)}\n})(${JSON.stringify(settings)});`;

export interface DocumentScript {
  source: string;
  worldName?: string;
}

/** What runs in each new document of a page with this preload script. The page's own world comes first: it waits for the other. */
export function preloadScripts({
  preload,
  additionalArguments = [],
  nodeIntegrationInSubFrames = false,
}: WebPreferences): DocumentScript[] {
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
