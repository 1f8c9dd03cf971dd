/*
 * Writes a project of 5,000 small files into a temporary folder and packs it five times with
 * `packageNodeProject` and five times with `zip -9`, in turns. One shell stays open for all the
 * `zip` runs, and the medians are compared.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { load } from '../typescript.mjs';

export const title = 'Packing an application of 5,000 files, beside the system’s zip';

export async function measure() {
  const { packageNodeProject } = await load('src/code/publishing/codePackaging.ts');
  const folder = mkdtempSync(join(tmpdir(), 'package-bench-'));
  const project = join(folder, 'project');
  mkdirSync(project);
  // The shell starts each `zip`. Started from here, `zip` would leave this process with copied memory, which slows down its next packing.
  const shell = spawn('sh', { cwd: project, stdio: ['pipe', 'pipe', 'inherit'] });
  async function zip(name) {
    // The archive goes beside the project, not into it, so later rounds don't pack earlier
    // archives. With `-q`, the status from `echo` is the output that `zip` waits for below.
    shell.stdin.write(`zip -q -r -9 ../${name} .; echo $?\n`);
    const [status] = await once(shell.stdout, 'data');
    if (Number(status) !== 0) throw new Error(`zip ended with ${status}`);
  }
  try {
    // With the two package files written below, this makes 5,000 files in 100 folders.
    for (let index = 0; index < 4998; index++) {
      const below = join(project, 'src', String(index % 100));
      mkdirSync(below, { recursive: true });
      // File 0 has 20 lines and file 199 has 219; file 200 starts again at 20.
      const lines = Array.from(
        { length: 20 + (index % 200) },
        (_, line) => `export const value${index}_${line} = ${(index * 7919 + line * 104729) % 99991};`,
      );
      writeFileSync(join(below, `${index}.js`), lines.join('\n'));
    }
    writeFileSync(join(project, 'package.json'), JSON.stringify({ scripts: { build: 'vite build' } }));
    writeFileSync(join(project, 'package-lock.json'), '{}');

    /** @type {Record<string, number[]>} */
    const times = { own: [], zip: [] };
    for (let round = 0; round < 5; round++) {
      let start = performance.now();
      await packageNodeProject(project);
      times.own.push(performance.now() - start);
      start = performance.now();
      await zip(`${round}.zip`);
      times.zip.push(performance.now() - start);
    }
    // Taken before the sorting below, which reorders `times.own` in place and would lose which run
    // came first.
    const first = times.own[0];
    // Index 2 of five sorted times is the median.
    const [own, other] = [times.own, times.zip].map(all => all.sort((one, other) => one - other)[2]);
    return [
      `package ${own.toFixed(0)} ms, zip ${other.toFixed(0)} ms: ${(own / other).toFixed(2)} times (aim: at most 1)`,
      `the first time after a start: ${first.toFixed(0)} ms`,
    ];
  } finally {
    shell.stdin.end();
    rmSync(folder, { recursive: true, force: true });
  }
}
