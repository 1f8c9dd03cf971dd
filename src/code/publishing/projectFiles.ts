/*
 * Walks a project folder and lists the files that may go into an upload, in sorted order and
 * within limits on count and total size. Fixed rules for folder names, secrets and databases come
 * first. The project's own `.qiwuignore` rules can then exclude further files, but can't bring
 * back what the fixed rules exclude. An optional list of include paths narrows the result at the
 * end.
 */
import { existsSync, lstatSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { globSource } from '../../globSource';
import { hasOnlyNames } from '../../insideFolder';

export interface ProjectFileEntry {
  absolutePath: string;
  /** Relative to the project's folder, with `/` separators. */
  relativePath: string;
  size: number;
}

interface ProjectIgnoreRule {
  negated: boolean;
  regex: RegExp;
}

export const MAX_EXPANDED_BYTES = 1024 ** 3;
export const MAX_ARCHIVE_ENTRIES = 10_000;
/** Archive entries reserved for a release's generated files. */
const generatedEntries = 4;

const IGNORED_DIRECTORIES = new Set(
  '.git .qiwu .qiwu-template-recovery .venv venv node_modules dist build .next .nuxt .cache .parcel-cache .turbo coverage tmp temp'.split(
    ' ',
  ),
);
/**
 * Matches in either letter case and at any depth: `web/.ENV.local` is a secret, `.envrc` isn't.
 * The extensions need at least one character before the dot, as in `secretFilePatterns`, which
 * must be kept in step.
 */
const SECRET_FILE_RE = /(^|\/)\.env(\..*)?$|[^/]\.(pem|key|p12|pfx)$|(^|\/)id_(rsa|ed25519)$/is;
export const isSecretFile = (path: string) => SECRET_FILE_RE.test(path);
/** The same names as Git ignore patterns. */
export const secretFilePatterns = ['.env', '.env.*', '?*.pem', '?*.key', '?*.p12', '?*.pfx', 'id_rsa', 'id_ed25519'];
const databases = ['db', 'db3', 'sqlite', 'sqlite3'];
/** Local databases with their working files, and their backups. */
export const databaseExtensions = [
  ...databases.flatMap(name => [name, `${name}-wal`, `${name}-shm`, `${name}-journal`]),
  ...['dump', 'bak', 'sql.gz', 'sql.bz2', 'sql.xz'],
];
const DATABASE_DATA_FILE_RE = new RegExp(`[^/]\\.(${databaseExtensions.join('|').replaceAll('.', '\\.')})$`, 'i');
export const isDatabaseFile = (path: string) => DATABASE_DATA_FILE_RE.test(path);

/**
 * A leading `/` ties the pattern to the project's root; otherwise it may start at any folder. The
 * ending `(?:$|/)` makes a folder's pattern cover its contents: `/docs/` matches `docs/a.md` but
 * not `web/docs/a.md`.
 */
function ignorePatternRegex(pattern: string): RegExp {
  const start = pattern.startsWith('/') ? '^' : '(?:^|/)';
  const name = pattern.replace(/^\//, '').replace(/\/$/, '');
  return new RegExp(`${start}${globSource(name)}(?:$|/)`, 'su');
}

function projectIgnoreRules(root: string): ProjectIgnoreRule[] {
  const file = join(root, '.qiwuignore');
  if (!existsSync(file)) return [];
  const lines = readFileSync(file, 'utf8')
    .split(/\r?\n/)
    .map(line => line.trim());
  return lines
    .filter(line => line && !line.startsWith('#'))
    .map(line => ({ negated: line.startsWith('!'), regex: ignorePatternRegex(line.replace(/^!/, '')) }));
}

function shouldExclude(path: string, isDirectory: boolean, rules: ProjectIgnoreRule[]): boolean {
  if (path.split('/').some(segment => IGNORED_DIRECTORIES.has(segment))) return true;
  // A later rule may re-include a single file inside an ignored folder.
  if (isDirectory) return false;
  if (isSecretFile(path) || isDatabaseFile(path)) return true;
  // The last matching rule wins, so `*.log` followed by `!keep.log` excludes `a.log` and keeps
  // `keep.log`.
  const decisive = rules.findLast(({ regex }) => regex.test(path));
  return !!decisive && !decisive.negated;
}

/** The valid paths among those that limit a template to a part of the project. */
export function normalizedIncludePaths(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const paths = value.map(item =>
    String(item ?? '')
      .trim()
      .replaceAll('\\', '/')
      .replace(/^\.\//, '')
      .replace(/\/+$/, ''),
  );
  return [...new Set(paths.filter(hasOnlyNames))].slice(0, 200);
}

/** The project files that may be uploaded: excludes secrets, data, build output, installed packages and links. */
export function collectProjectFiles(root: string, options: { includePaths?: unknown } = {}): ProjectFileEntry[] {
  const rules = projectIgnoreRules(root);
  const included = normalizedIncludePaths(options.includePaths);
  // Without include paths every file is selected. The added `/` keeps `src` from also selecting
  // `src2/a.ts`.
  const isSelected = (path: string) => !included.length || included.some(start => path === start || path.startsWith(`${start}/`));
  const files: ProjectFileEntry[] = [];
  const folders = [''];
  let total = 0;
  // The root is the empty string, so the loop must test for `undefined`, not for a falsy value.
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      const relativePath = folder ? `${folder}/${entry.name}` : entry.name;
      if (shouldExclude(relativePath, entry.isDirectory(), rules)) continue;
      if (entry.isDirectory()) folders.push(relativePath);
      // Folders are searched even if they aren't selected, since a selected path may lie deeper. A
      // link is neither a file nor a directory here, so it is skipped and never followed.
      if (!entry.isFile() || !isSelected(relativePath)) continue;
      const absolutePath = join(root, relativePath);
      const { size } = lstatSync(absolutePath);
      total += size;
      files.push({ absolutePath, relativePath, size });
      // 9,996 files still pass, as 9,996 + 4 = 10,000; the next one throws and ends the walk
      // early.
      if (files.length + generatedEntries > MAX_ARCHIVE_ENTRIES) throw new Error('应用文件超过 10000 个，无法发布');
      if (total > MAX_EXPANDED_BYTES) throw new Error('应用展开大小超过 1GB，无法发布');
    }
  }
  const { compare } = new Intl.Collator();
  return files.sort((one, other) => compare(one.relativePath, other.relativePath));
}
