/*
 * Finds the packages in an application's folders that have a `dev` script and describes each as a
 * front end or a back end, ready to be started. Candidate folders are listed, their manifests read
 * and classified, and the results sorted before ids and labels are made unique, because the
 * numbering depends on that order. Nothing is started here: the services come back with an empty
 * address, token and error, and their run state is filled in on the same objects later. Discovery
 * can be repeated to see whether an application has changed.
 */
import type { ChildProcess } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join, relative, resolve, sep } from 'node:path';
import { isRecord } from '../../common/looseValues';

/** A development server of an application: its discovered settings and its current run state. */
export interface PreviewService extends DiscoveredService {
  /**
   * A service without a process counts as stopped and is started again by a refresh.
   */
  process?: ChildProcess;
  port?: number;
  backendPort?: number;
  /** Kept across restarts, so that the address doesn't change. */
  launchPort?: number;
  backendTargetPort?: number;
  /** The address of its page; empty while it isn't running. */
  url: string;
  /** The development session that its process was started with. */
  token: string;
  /**
   * Holds the reason when a restart fails, and is passed on to the canvas's page.
   */
  error: string;
  /**
   * Compared with log timestamps on a refresh: server errors logged earlier than this don't count
   * against the service.
   */
  startedAt?: number;
  /**
   * While it is missing, a refresh treats the service as `checking`.
   */
  health?: ServiceHealth;
  launchDiagnostics?: { command: string; args: string[]; preferredUrl: string; frontendPort: number; backendPort: number };
  federatedLogin?: FederatedLogin;
  /** A single-use sign-in address for the next page load. */
  initialLoginUrl: string;
}
interface DiscoveredService {
  id: string;
  label: string;
  cwd: string;
  workspacePath: string;
  /**
   * Written with forward slashes on every platform; `.` stands for the root itself.
   */
  relativePath: string;
  packageName: string;
  kind: 'frontend' | 'backend';
  previewable: boolean;
  framework: 'vite' | 'next' | 'generic';
  devScript: string;
  /** The dev script starts several processes. */
  orchestrated: boolean;
  command: string;
}
interface ServiceHealth {
  status: 'checking' | 'healthy' | 'failed' | 'stopped';
  checkedAt?: number;
  durationMs?: number;
  message?: string;
}
export interface FederatedLogin {
  status: 'not_attempted' | 'ready' | 'failed' | 'administrator_action_required';
  code?: string;
  message?: string;
  httpStatus?: number;
  requestId?: string;
  retryable?: boolean;
  projectCodeRelated?: false;
}

/** Whether an application still has the services that were found before, each with the same dev script. */
export function hasSameServices(roots: readonly string[], services: readonly PreviewService[]) {
  // The order counts as well, so `services` must still be in the order in which discovery returned
  // them. Labels and package names are not compared.
  const describe = (found: readonly PreviewService[]) =>
    JSON.stringify(found.map(({ id, cwd, kind, framework, devScript }) => [id, cwd, kind, framework, devScript]));
  return describe(discoverPreviewServices(roots)) === describe(services);
}

interface Manifest {
  name: string;
  /**
   * Empty if the script is missing, blank or not a string; such a package is not offered as a
   * service.
   */
  dev: string;
  hasWorkspaces: boolean;
  /**
   * Names from both `dependencies` and `devDependencies`, because tools such as Vite are usually
   * listed in the latter.
   */
  dependencies: Set<string>;
}
interface Package {
  manifest: Manifest;
  folder: string;
  root: string;
}

const ignoredFolders = new Set(['node_modules', '.git', '.qiwu', 'dist', 'build', 'coverage', '.next', '.nuxt', '.output']);
const frontendDependencies = [
  ...['vite', 'next', 'react', 'react-dom', 'vue', 'nuxt', '@angular/core', 'svelte', '@sveltejs/kit', 'astro', 'react-scripts'],
];
const backendDependencies = ['express', 'fastify', '@nestjs/core', 'koa', '@hapi/hapi', 'hono', 'restify', 'polka'];
const backendLabel = '服务端';
/** In the order in which the front ends are shown. */
const frontendLabels = [
  { label: '管理端', order: 10, words: /(?<![a-z0-9])(admin|management|console|backoffice)(?![a-z0-9])/ },
  { label: '商家端', order: 30, words: /(?<![a-z0-9])(merchant|seller|vendor)(?![a-z0-9])/ },
  { label: '移动端', order: 40, words: /(?<![a-z0-9])(mobile|h5|miniapp)(?![a-z0-9])/ },
  { label: '用户端', order: 20, words: /(?<![a-z0-9])(web|client|portal|site|frontend)(?![a-z0-9])/ },
];
/**
 * The lookarounds accept a word only between characters other than letters and digits:
 * `apps/server` matches, `observer` doesn't. The tested text must already be in lower case.
 */
const backendWords = /(?<![a-z0-9])(server|backend|api|service)(?![a-z0-9])/;
/**
 * Catches names that the whole-word test misses, such as `node apiserver.js`. Excluding `;`, `&`
 * and `|` keeps the match within one command.
 */
const backendProgram = /(^|\s)(node|tsx|ts-node|nodemon)\s[^;&|]*(server|backend|api)/;

/** Finds the development servers in an application's folders, in tab order. Folders without a valid manifest are skipped. */
export function discoverPreviewServices(projectRoots: string | readonly string[]): PreviewService[] {
  // Blank entries must go before `resolve`, which would turn an empty path into the current
  // working directory. Resolving first also lets the set drop two spellings of the same folder.
  const roots = [...new Set([projectRoots].flat().flatMap(root => (String(root ?? '').trim() ? [resolve(String(root).trim())] : [])))];
  const found = roots.flatMap((root, position) =>
    candidatesOf(root).map(({ manifest, folder, kind }) => {
      const relativePath = relative(root, folder).split(sep).join('/') || '.';
      const name = kind === 'backend' ? backendLabel : frontendLabel(relativePath, manifest);
      // Back ends come last with 90. A front end labelled with its own name gets 50, after the
      // four known labels, which use 10 to 40.
      const order = kind === 'backend' ? 90 : (frontendLabels.find(({ label }) => label === name)?.order ?? 50);
      return { manifest, folder, kind, root, relativePath, name, position, order };
    }),
  );
  // Folders keep the order in which they were passed; the label's rank and then the path decide
  // within each.
  found.sort((a, b) => a.position - b.position || a.order - b.order || a.relativePath.localeCompare(b.relativePath));

  const labels = new Set<string>();
  // Filled while mapping, so earlier services keep the plain id. `apps-admin`, `apps-admin-2` and
  // `apps/admin` sort in this order; the last one also becomes `apps-admin`, finds that and
  // `apps-admin-2` taken, and ends as `apps-admin-3`.
  const ids = new Set<string>();
  return found.map(({ manifest, folder, kind, root, relativePath, name }) => ({
    id: numbered(toId(roots.length > 1 ? `${basename(root)}/${relativePath}` : relativePath), '-', ids),
    label: numbered(roots.length > 1 ? `${basename(root)} · ${name}` : name, ' ', labels),
    cwd: folder,
    workspacePath: root,
    relativePath,
    packageName: manifest.name,
    kind,
    previewable: kind === 'frontend',
    framework: frameworkOf(manifest),
    devScript: manifest.dev,
    orchestrated: isOrchestrated(manifest.dev),
    command: 'npm run dev',
    url: '',
    token: '',
    error: '',
    initialLoginUrl: '',
  }));
}

function candidatesOf(root: string): (Package & { kind: PreviewService['kind'] })[] {
  let packages = candidateFolders(root).flatMap((folder): Package[] => {
    const manifest = readManifest(folder);
    return manifest?.dev ? [{ manifest, folder, root }] : [];
  });
  const own = packages.find(({ folder }) => folder === root);
  // Skip a root script that only starts the other services: they are started individually, and the ports would conflict.
  const coordinates = own?.manifest.hasWorkspaces && isOrchestrated(own.manifest.dev) && !isFrontend(own);
  // A root without other runnable packages is kept, as the application would otherwise have no
  // service at all.
  if (coordinates && packages.length > 1) packages = packages.filter(entry => entry !== own);

  const frontends = packages.filter(isFrontend);
  // Without a known front-end dependency, whatever doesn't look like a back end is taken for a
  // front end, so a plain `node index.js` package can still get a preview.
  if (frontends.length === 0) return packages.map(entry => ({ ...entry, kind: isBackend(entry) ? 'backend' : 'frontend' }));
  // Once a real front end is known, packages that look like neither kind are dropped. One with
  // both `vite` and `express` is listed once, as a front end.
  return [
    ...frontends.map(entry => ({ ...entry, kind: 'frontend' as const })),
    ...packages.filter(entry => !isFrontend(entry) && isBackend(entry)).map(entry => ({ ...entry, kind: 'backend' as const })),
  ];
}

/**
 * Searches the root, its direct subfolders and those of `apps` and `packages`; packages nested
 * deeper are not found. Symbolic links are skipped, because `isDirectory` is false for their
 * entries.
 */
function candidateFolders(root: string): string[] {
  const inner = (folder: string) => {
    try {
      return readdirSync(folder, { withFileTypes: true })
        .filter(entry => entry.isDirectory() && !ignoredFolders.has(entry.name))
        .map(({ name }) => join(folder, name));
    } catch {
      return []; // the path is missing or not a folder
    }
  };
  return [...new Set([root, ...inner(root), ...inner(join(root, 'apps')), ...inner(join(root, 'packages'))])];
}

function readManifest(folder: string): Manifest | undefined {
  try {
    const read: unknown = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    if (!isRecord(read)) return undefined;
    const { name, scripts, workspaces, dependencies, devDependencies } = read;
    // Becomes `false` when `scripts` isn't an object, which the type check below turns into an
    // empty script.
    const dev = isRecord(scripts) && scripts.dev;
    return {
      name: typeof name === 'string' ? name : '',
      dev: typeof dev === 'string' && dev.trim() ? dev : '',
      hasWorkspaces: Boolean(workspaces),
      dependencies: new Set([dependencies, devDependencies].flatMap(names => (isRecord(names) ? Object.keys(names) : []))),
    };
  } catch {
    return undefined; // most folders have no manifest
  }
}

const isFrontend = ({ manifest }: Package) => frontendDependencies.some(name => manifest.dependencies.has(name));
function isBackend({ manifest, folder }: Package) {
  // A known dependency settles it; only without one do the folder, package name and script serve
  // as hints.
  if (backendDependencies.some(name => manifest.dependencies.has(name))) return true;
  const hint = `${folder} ${manifest.name} ${manifest.dev}`.toLowerCase();
  return backendWords.test(hint) || backendProgram.test(hint);
}
/**
 * A lone `&` in the pattern also covers `&&`, so `tsc && vite` counts as several processes. A
 * single `|` doesn't.
 */
const isOrchestrated = (devScript: string) =>
  /(^|\s)(concurrently|npm-run-all|run-p|run-s)(\s|$)|&|\|\||;/.test(devScript.trim().toLowerCase());

function frameworkOf({ dependencies, dev }: Manifest): PreviewService['framework'] {
  const script = dev.toLowerCase();
  // Vite is tested first, so a package that has both Vite and Next counts as `vite`.
  if (dependencies.has('vite') || /(^|\s)vite(\s|$)/.test(script)) return 'vite';
  return dependencies.has('next') || /(^|\s)next\s+dev(\s|$)/.test(script) ? 'next' : 'generic';
}

function frontendLabel(relativePath: string, { name }: Manifest) {
  const hint = `${relativePath} ${name}`.toLowerCase();
  // The first matching entry in the list wins, whatever its `order`: `merchant-portal` fits both
  // 商家端 and 用户端 and becomes 商家端.
  const known = frontendLabels.find(({ words }) => words.test(hint))?.label;
  return known || name.replace(/^@[^/]*\//, '').trim() || relativePath.split('/').pop()?.replace(/^\.$/, '') || '用户端';
}

/**
 * `apps/Web_App` becomes `apps-web-app`. A path without any ASCII letter or digit shrinks to
 * nothing and becomes `frontend`; different paths can give the same id, so the caller numbers
 * them.
 */
function toId(path: string) {
  if (!path || path === '.') return 'root';
  return (
    path
      .replace(/[^a-zA-Z0-9]+/g, '-')
      .replace(/^-|-$/g, '')
      .toLowerCase() || 'frontend'
  );
}

/** Makes a name unique by appending the next free number if it is taken. */
function numbered(name: string, separator: string, taken: Set<string>) {
  let own = name;
  for (let number = 2; taken.has(own); number++) own = name + separator + number;
  taken.add(own);
  return own;
}
