import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { appRoot } from '../paths';

export type Variables = Record<string, string | undefined>;

/** Where to look for the bundled runtimes; the application itself uses the defaults. */
export interface RuntimeLookupOptions {
  platform?: string;
  arch?: string;
  /** The installed application's resources folder. */
  resourcesPath?: string | null;
  sourceRoot?: string;
}

/** The desktop runtime's resources folder; undefined in a plain Node.js process, which has only the development tree. */
export const resourcesFolder = (): string | undefined => (process as { resourcesPath?: string }).resourcesPath;

/** The folders that can hold `name`, the installed one first. */
export function runtimeCandidates(name: string, { platform, arch, resourcesPath, sourceRoot }: RuntimeLookupOptions = {}) {
  const installed = resourcesPath ?? resourcesFolder();
  const development = join(sourceRoot ?? appRoot, 'bin', `${platform ?? process.platform}-${arch ?? process.arch}`, name);
  return installed ? [join(installed, 'bin', name), development] : [development];
}

const listSeparator = (platform: string) => (platform === 'win32' ? ';' : ':');
const isPathKey = (key: string, platform: string) => (platform === 'win32' ? key.toLowerCase() === 'path' : key === 'PATH');

/** A copy of the variables whose search path begins with `folder`; Windows then has exactly one path variable. */
export function withPathFirst(environment: Variables, folder: string, platform: string = process.platform): Variables {
  const entries = Object.entries(environment);
  const old = entries.filter(([key, value]) => isPathKey(key, platform) && value).map(([, value]) => value);
  return {
    ...Object.fromEntries(entries.filter(([key]) => !isPathKey(key, platform))),
    PATH: [folder, ...old].join(listSeparator(platform)),
  };
}

/** The folders of the search path, in order. */
export function searchPath(environment: Variables, platform: string = process.platform): string[] {
  const key = Object.keys(environment).find(name => isPathKey(name, platform));
  return ((key && environment[key]) || '').split(listSeparator(platform)).filter(Boolean);
}

export const allExist = (...files: string[]) => files.every(file => existsSync(file));
