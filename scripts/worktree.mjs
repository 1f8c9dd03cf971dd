// Creates a second checkout next to this one, on its own branch, with linked packages and separate caches.
import { execFileSync } from 'node:child_process';
import { existsSync, symlinkSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { root } from './setup.mjs';

const name = process.argv[2];
if (!name || !/^[\w.-]+$/.test(name)) {
  console.error('Usage: npm run worktree -- <name>');
  process.exit(1);
}
const folder = resolve(root, '..', name);
const git = (...args) => execFileSync('git', args, { cwd: root, stdio: 'inherit' });
if (existsSync(folder)) {
  console.log(`${folder} is there already`);
} else {
  git('worktree', 'add', '-B', name, folder);
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'), 'junction');
  console.log(`${folder} is ready, on the branch ${name}`);
}
