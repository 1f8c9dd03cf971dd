/*
 * Checks what `Records` writes, when it writes, and what a new instance on the same folder finds.
 * A second instance stands for a restart, since it knows only the files. Rows with a counting
 * `toJSON` reveal how often a collection is serialised.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Records } from './records';

function dataFolder() {
  const data = mkdtempSync(join(tmpdir(), 'records-'));
  onTestFinished(() => rmSync(data, { recursive: true, force: true }));
  return data;
}

test('a save of one collection neither reads nor writes another', async () => {
  const data = dataFolder();
  const records = new Records(data);
  const toJSON = vi.fn(() => '龙井');
  records.borrow('teas', () => [{ toJSON }]);
  records.flush();
  records.borrow('cups').push('盖碗');
  records.save('cups');
  // The write waits for a timer, so the file appears only after a short delay.
  await expect.poll(() => existsSync(join(data, 'records/cups.json'))).toBe(true);
  expect(toJSON).toHaveBeenCalledOnce();
  expect([new Records(data).list('teas'), new Records(data).list('cups')]).toEqual([['龙井'], ['盖碗']]);
});

test('rows that are only replaced as a whole are written once, together with the other changes, and found after a restart', () => {
  const data = dataFolder();
  const records = new Records(data);
  const toJSON = vi.fn(() => '龙井');
  records.list('cups').push('盖碗');
  records.replaceFixed('teas', [{ toJSON }]);
  // `replaceFixed` has started the timer, without which `settle` would write nothing.
  records.settle();
  const after = new Records(data);
  expect([after.listFixed('teas'), after.list('cups')]).toEqual([['龙井'], ['盖碗']]);
  records.save();
  records.flush();
  expect(toJSON).toHaveBeenCalledOnce();
});

test('a seed that comes later fills a collection that never had rows, not one that was emptied', () => {
  const data = dataFolder();
  writeFileSync(join(data, 'server.json'), JSON.stringify({ teas: ['龙井'], pots: [] }));
  const before = new Records(data);
  // Listing without a seed must not create a file, or the later seed would be ignored. The emptied
  // teas do get one, holding an empty list.
  before.list('cups');
  expect(before.list('teas').pop()).toBe('龙井');
  before.flush();
  const after = new Records(data);
  expect(['teas', 'cups', 'pots'].map(name => after.list(name, () => ['新']))).toEqual([[], ['新'], ['新']]);
});

test.each([
  ['all files were written', true, ['新', '新']],
  ['one file was missing', false, ['旧', '旧']],
])('after a crash in the middle of a save, when %s, all collections are equally old', (_moment, isComplete, found) => {
  const data = dataFolder();
  const before = new Records(data);
  for (const name of ['orders', 'stock']) before.list(name).push('旧');
  before.flush();
  // Without complete.json, a leftover .new file is ignored and the old rows stay. With it, stock
  // is replaced, while orders has no .new file left and is skipped.
  writeFileSync(join(data, 'records/stock.json.new'), '["新"]');
  if (isComplete) {
    writeFileSync(join(data, 'records/orders.json'), '["新"]'); // this one had already been replaced
    writeFileSync(join(data, 'complete.json'), '["orders","stock"]');
  }
  const after = new Records(data);
  expect(['orders', 'stock'].flatMap(name => after.list(name))).toEqual(found);
});
