import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { onTestFinished } from 'vitest';

/** Creates a folder with these files; an object becomes a JSON file. The folder is removed after the test. */
export function createProject(files: Record<string, string | object>): string {
  // discovery also looks at the folder's path
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'app-')));
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(dirname(join(root, name)), { recursive: true });
    writeFileSync(join(root, name), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return root;
}

/** A manifest with a dev script and these packages. */
export const manifest = (name: string, dev: string, ...packages: string[]) => ({
  name,
  scripts: { dev },
  dependencies: Object.fromEntries(packages.map(entry => [entry, '*'])),
});
