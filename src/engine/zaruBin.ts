import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ENV } from '../env';
import { appRoot } from '../paths';
import { expandHome } from './homeFolder';
import { resourcesFolder } from './runtimePath';

/** Where to look for the engine's executable; the application itself uses the defaults. */
interface ZaruBinOptions {
  platform?: string;
  arch?: string;
  resourcesPath?: string;
  sourceRoot?: string;
  exists?(file: string): boolean;
  configured?: string;
}

/** The engine's executable: the configured one, else the bundled one, else its bare name for a lookup in PATH. */
export function resolveZaruBin(options: ZaruBinOptions = {}): string {
  const { platform = process.platform, arch = process.arch, sourceRoot = appRoot, exists = existsSync } = options;
  const { resourcesPath = resourcesFolder(), configured = ENV.ZARU.BIN } = options;
  if (configured) return expandHome(configured);
  const name = platform === 'win32' ? 'zaru.exe' : 'zaru';
  const kept = [...(resourcesPath ? [join(resourcesPath, 'bin', name)] : []), join(sourceRoot, 'bin', `${platform}-${arch}`, name)];
  return kept.find(file => exists(file)) ?? name;
}
