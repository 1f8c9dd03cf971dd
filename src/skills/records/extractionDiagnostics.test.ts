import { execFileSync } from 'node:child_process';
import { closeSync, constants, mkdtempSync, openSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { removeFolder } from '../../../tests/support/removeFolder';
import type { SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';
import { writeExtractionDiagnostics } from './extractionDiagnostics';

test('a folder that no longer responds delays the notes, not the application', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'qiwu-notes-'));
  // Like a file on a drive that has gone, a pipe without a reader can't be opened for writing: the call never returns.
  const file = join(folder, '..采集诊断.json.new');
  execFileSync('mkfifo', [file]);
  const { files } = waitMs;
  waitMs.files = 100;
  onTestFinished(() => {
    waitMs.files = files;
    closeSync(openSync(file, constants.O_RDONLY | constants.O_NONBLOCK)); // ends the call that still waits
    return removeFolder(folder);
  });

  const log = vi.fn();
  const collections = { extractionDiagnostics: [{ engine: 'browser-dom' }], extractCollections: new Map() };
  await writeExtractionDiagnostics({ collections, outputDirectory: folder, log } as unknown as SkillRun);
  expect(log.mock.calls).toEqual([['写入采集诊断失败：保存位置没有响应']]);
});
