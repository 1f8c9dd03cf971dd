/*
 * These tests feed hand-made runs to the functions behind the run history. They check how copies
 * of one run are merged, how rows of an old batch are matched with later runs, and which files of
 * a run are listed. The objects hold just the fields that matter and are cast to the full types,
 * so a function that starts to read another field may need more data here.
 */
import { expect, test } from 'vitest';
import { artifactsOf } from '../run/runResults';
import { mergeRunHistory, type RunHistoryItem, type RunSources, withLaterRuns } from './runHistory';

/**
 * Gives times that differ by seconds, as the merging depends on how far apart two starts are.
 */
const at = (seconds: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, seconds)).toISOString();

test('a run that several sources know is listed once, with the copy that has its files', () => {
  const run = (seconds: number, more: object) => ({ skillId: 's', status: 'success', startedAt: at(seconds), ...more });
  // The local copy of `both` starts 4 seconds after the server's, so they are one run. `elsewhere`
  // starts exactly 5 seconds after that local copy, which is just too far. The three copies of
  // `live` lie at 30, 31 and 32 seconds.
  const sources = {
    serverRuns: [run(0, { id: 'both' }), run(9, { id: 'elsewhere', summary: { executionDevice: { name: '门店电脑' } } })],
    localRuns: [run(4, { localRunId: 'both', artifacts: [{ path: '/a.csv' }] }), run(31, { localRunId: 'live' })],
    localTasks: [run(30, { taskId: 'live', running: true })],
    serverTasks: [run(32, { taskId: 'live' }), run(50, { taskId: 'far', deviceName: '仓库电脑' })],
  } as unknown as RunSources;
  // Newest first. `both` keeps its server key but takes the device and the file from the local
  // copy.
  expect(mergeRunHistory(sources).map(({ key, deviceName, result }) => [key, deviceName, result.artifacts?.length])).toEqual([
    ['remote-task:far', '仓库电脑', undefined],
    ['task:live', '当前设备', undefined],
    ['server:elsewhere', '门店电脑', undefined],
    ['server:both', '当前设备', 1],
  ]);
});

// The start times are single digits, which is enough because they are compared as text.
test('rows of a stopped batch that a later run has done are not offered again', () => {
  const run = (startedAt: string, ...items: object[]) =>
    ({ skillId: 's', startedAt, result: { batch: { items } } }) as unknown as RunHistoryItem;
  const row = (label: string, more = {}) => ({ label, ok: false, ...more });
  const stopped = run('2', row('甲', { ok: true }), row('乙'), row('丙', { notBegun: true }), row('丁', { notBegun: true }));
  // Run 3 completes 丙 but fails with 乙 again. The success of 丁 is in run 1, before the stopped
  // batch, and must not count: two done, one failed, one not begun.
  const history = [run('3', row('丙', { ok: true }), row('乙')), stopped, run('1', row('丁', { ok: true }))];
  expect(withLaterRuns(stopped, history).result).toMatchObject({
    batch: { succeeded: 2, failed: 1, notBegun: 1 },
    summary: { outcome: { note: '加上之后的执行：2 条成功，1 条失败，1 条没有执行' } },
  });
  // An unconfirmed row is settled by a confirmed success alone, so 甲 is done and 乙 stays open. The
  // failed 丙 becomes unconfirmed, which makes two of them.
  const unsure = { ok: true, unconfirmed: true };
  const unclear = run('2', row('甲', unsure), row('乙', unsure), row('丙'));
  const since = [run('3', row('甲', { ok: true }), row('丙', unsure))];
  expect(withLaterRuns(unclear, since).result.batch).toMatchObject({ succeeded: 1, unconfirmed: 2, failed: 0 });
  // Two rows with one label and no digest can't be told apart, so neither is matched and the very
  // same object comes back.
  const alike = run('2', row('乙'), row('乙'));
  expect(withLaterRuns(alike, [run('3', row('乙', { ok: true }))])).toBe(alike);
});

// Each case lists the rows of a batch, the rows done later, and which of the first count as done.
// In the last one, row `1#1` is reached through `2#1`, though its digest has changed twice; `1#2`
// has the digest of the final success but doesn't get it, as that belongs to the row it was
// repeated from.
test.each<[string, object[], object[], boolean[]]>([
  ['with other values is another one', [{ label: '一店', digest: 'a' }], [{ label: '一店', digest: 'b', ok: true }], [false]],
  ['with the same values is the same', [{ label: '一店', digest: 'a' }], [{ label: '首店', digest: 'a', ok: true }], [true]],
  [
    'that is there twice has to be done twice',
    [
      { label: '张伟', digest: 'a' },
      { label: '张伟', digest: 'a' },
      { label: '张伟', digest: 'b' },
    ],
    [
      { label: '张伟', digest: 'a', ok: true },
      { label: '张伟', digest: 'b', ok: true },
    ],
    [true, false, true],
  ],
  [
    'that was repeated counts with its corrected values, also after another failure',
    [
      { id: '1#1', label: '一店', digest: 'a' },
      { id: '1#2', label: '二店', digest: 'c' },
    ],
    [
      { id: '2#1', repeats: '1#1', digest: 'b' },
      { id: '3#1', repeats: '2#1', label: '一店', digest: 'c', ok: true },
    ],
    [true, false],
  ],
])('a row %s', (_behaviour, rows, later, done) => {
  const run = (startedAt: string, items: object[]) =>
    ({ skillId: 's', startedAt, result: { batch: { items: items.map(item => ({ ok: false, ...item })) } } }) as unknown as RunHistoryItem;
  // Puts each later row in a run of its own, started at 2, 3 and so on, so that their order is the
  // order of the list.
  const [before, ...since] = [run('1', rows), ...later.map((item, at) => run(String(at + 2), [item]))];
  expect(withLaterRuns(before, [...since, before]).result.batch?.items.map(({ ok }) => ok)).toEqual(done);
});

test('the files of a run are listed once each, without unfinished and hidden ones', () => {
  const download = (path: string, state = 'completed') => ({ download: { state, path } });
  // `/a.csv` is also among the artifacts, with spaces around its path, and must appear once with
  // the count from there. The dot folder and the cancelled download are left out, and the name is
  // cut from a Windows path too.
  const runTrace = [{ children: [download('/a.csv'), download('C:\\out\\b.PDF'), download('/.cache/c'), download('/d', 'cancelled')] }];
  expect(artifactsOf({ artifacts: [{ path: ' /a.csv ', count: 8 }], runTrace } as never)).toEqual([
    { kind: 'collected-content', name: 'a.csv', path: '/a.csv', count: 8, format: 'csv' },
    { kind: 'downloaded-file', name: 'b.PDF', path: 'C:\\out\\b.PDF', count: 1, format: 'PDF' },
  ]);
});
