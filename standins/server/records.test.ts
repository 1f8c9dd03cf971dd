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
  await expect.poll(() => existsSync(join(data, 'records/cups.json'))).toBe(true);
  expect(toJSON).toHaveBeenCalledOnce();
  expect([new Records(data).list('teas'), new Records(data).list('cups')]).toEqual([['龙井'], ['盖碗']]);
});

test('a seed that comes later fills a collection that never had rows, not one that was emptied', () => {
  const data = dataFolder();
  writeFileSync(join(data, 'server.json'), JSON.stringify({ teas: ['龙井'], pots: [] }));
  const before = new Records(data);
  before.list('cups');
  expect(before.list('teas').pop()).toBe('龙井');
  before.flush();
  const after = new Records(data);
  expect(['teas', 'cups', 'pots'].map(name => after.list(name, () => ['新']))).toEqual([[], ['新'], ['新']]);
});
