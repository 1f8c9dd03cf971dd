import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setBuildEnv } from './hooks';
import type { Environment } from './targets';

/** Packages that the built scripts load at run time; everything else is bundled. */
const loaded = ['@nut-tree-fork/nut-js', '@lydell/node-pty'];
/** Native modules for other platforms are only found if they were installed. */
const platformParts = ['darwin', 'linux', 'win32'].map(platform => `@nut-tree-fork/libnut-${platform}`);

export const productName = (environment: Environment) => (environment === 'prod' ? '栖梧AI' : '栖梧AI-dev');
const serverOrigin = (environment: Environment, variables = process.env) =>
  (environment === 'prod' ? variables.QIWU_API_PROD : variables.QIWU_API_DEV || 'http://127.0.0.1:5555') ?? '';

/** Every package that these need at run time, as folders of `node_modules`. */
function packagesFor(root: string, names: string[]): string[] {
  const found = new Set<string>();
  const visit = (name: string, from: string) => {
    const folder = [join(from, 'node_modules', name), join('node_modules', name)].find(path =>
      existsSync(join(root, path, 'package.json')),
    );
    if (!folder || found.has(folder)) return; // an optional package for another platform
    found.add(folder);
    const { dependencies, optionalDependencies } = JSON.parse(readFileSync(join(root, folder, 'package.json'), 'utf8'));
    for (const needed of Object.keys({ ...dependencies, ...optionalDependencies })) visit(needed, folder);
  };
  for (const name of names) visit(name, '');
  return [...found];
}

export interface Build {
  root: string;
  /** Builds scripts and product UI for a server. */
  build(origin: string): Promise<void>;
  /** The folder in which `build` leaves them. */
  built?: string;
}

/** Builds the application for a server and collects the files common to all platforms. Returns the folder. */
export async function makeApplication({ root, build, built = join(root, 'build') }: Build, environment: Environment): Promise<string> {
  const folder = join(root, 'dist', `application-${environment}`);
  await build(serverOrigin(environment));
  setBuildEnv(root, environment);
  rmSync(folder, { recursive: true, force: true });
  mkdirSync(folder, { recursive: true });
  const { version, description, main, dependencies } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  const manifest = {
    name: 'qiwu-desktop-agent',
    productName: productName(environment),
    version: process.env.PACKAGE_VERSION || version,
    description,
    main,
    dependencies: Object.fromEntries(loaded.map(name => [name, dependencies[name]])),
  };
  writeFileSync(join(folder, 'package.json'), JSON.stringify(manifest, null, 2));
  const isOurs = (path: string) => !/[\\/]build[\\/](standins|packaging)|\.map$|\.built\.json$/.test(path);
  const copy = (from: string, part: string) => cpSync(from, join(folder, part), { recursive: true, dereference: true, filter: isOurs });
  copy(built, 'build');
  for (const part of ['assets', 'build-env.json', ...packagesFor(root, [...loaded, ...platformParts])]) copy(join(root, part), part);
  return folder;
}
