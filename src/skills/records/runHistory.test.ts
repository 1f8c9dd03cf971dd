/*
 * Exercises the run records against real files in a temporary folder, from the history file to the
 * journals of active runs. A test writes through one instance from `startApplication` and reads
 * through the same or a later one; a later one knows of no running runs, so it takes the journals
 * left on disk for interrupted runs. The account is a shared variable that is read at each call,
 * so assigning it also switches the user of instances that already exist.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Account } from '../../../common/account';
import type { SkillRunResult, TraceEntry } from '../../../common/skill/run';
import type { SkillRun } from '../skillRun';
import { createConcealer } from '../variables';
import { createRunRecords } from './index';

let userDataDir: string;
const logged: string[] = [];
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'run-history-'));
  logged.length = 0;
  account = undefined;
});
afterEach(() => rmSync(userDataDir, { recursive: true, force: true }));

let account: Account | undefined;
const startApplication = () =>
  createRunRecords({
    userDataDir,
    workspaceRoot: () => join(userDataDir, 'workspace'),
    account: () => account,
    log: message => logged.push(message),
  });
const file = () => join(userDataDir, 'browser-skill-runs-v1.jsonl');
/**
 * A partial run behind a cast: code under test that reads another field gets undefined.
 */
const runOf = (id: string, name = '对账', spec = {}) =>
  ({
    id,
    meta: { name, skillId: `skill-${name}` },
    outputDirectory: '/out',
    flow: { spec: { steps: [], ...spec } },
    conceal: createConcealer({}, new Set()),
  }) as unknown as SkillRun;
const resultOf = (error = '') =>
  ({
    status: error ? 'failed' : 'success',
    error,
    startedAt: 'a',
    finishedAt: 'b',
    artifacts: [],
    runTrace: [],
    technicalEvidence: [],
  }) as unknown as SkillRunResult;
const entry = (stepId: string, more: Partial<TraceEntry> = {}): TraceEntry => ({
  stepId,
  action: 'click',
  path: 'fast',
  ok: true,
  ...more,
});

test('a truncated line is skipped without losing the others', () => {
  const records = startApplication();
  records.persistLocalRun(runOf('browser-run-1'), resultOf());
  // Has no line break at its end, so the next record must start a new line itself or it would
  // merge with this one and be lost.
  appendFileSync(file(), '{"localRunId":"browser-run-2","na');
  records.persistLocalRun(runOf('browser-run-3'), resultOf('坏了'));
  expect(records.listLocalRuns()).toMatchObject([
    { localRunId: 'browser-run-3', status: 'failed', error: '坏了', batch: null },
    { localRunId: 'browser-run-1', status: 'success', skillId: 'skill-对账' },
  ]);
  expect(logged.at(-1)).toContain('读取本地技能执行历史失败');
  expect(statSync(file()).mode & 0o777).toBe(0o600);
});

test('each account finds its own runs; those of older versions belong to the user to whom the computer is bound', () => {
  const [tea, studio, chen] = ['lin tea', 'lin studio', 'chen tea'].map(text => {
    const [userId, enterpriseId] = text.split(' ');
    return { userId, enterpriseId };
  });
  // Has no `userId`, so the first read with an account assigns it to `lin` and rewrites the file.
  writeFileSync(file(), '{"localRunId":"older","finishedAt":""}\n');
  account = { userId: 'lin', enterpriseId: '' };
  const records = startApplication();
  const names = () => records.listLocalRuns().map(({ localRunId }) => localRunId);
  expect([records.recoverInterruptedRuns(), names()]).toEqual([[], ['older']]);

  account = tea;
  const late = runOf('ended-after-sign-out');
  records.begin(late);
  records.begin(runOf('interrupted'));
  // The late run was begun by `tea`, so it stays out of this account's list although it is saved
  // now.
  account = chen;
  records.persistLocalRun(late, resultOf());
  records.persistLocalRun(runOf('of-chen'), resultOf());
  expect([names(), records.listLocalRuns({ localRunId: 'older' })]).toEqual([['of-chen'], []]);
  const restarted = startApplication();
  // The interrupted run enters the history but isn't reported, as it belongs to `tea` while `chen`
  // is signed in.
  expect(restarted.recoverInterruptedRuns()).toEqual([]);
  account = studio;
  // `older` has a user but no enterprise, so `lin` sees it from either one; the runs begun under
  // `tea` stay there.
  expect(names()).toEqual(['older']);
  account = tea;
  expect(names()).toEqual(['interrupted', 'ended-after-sign-out', 'older']);
});

test('200 runs are kept with their screenshots, as are the screenshots of runs in progress', () => {
  const records = startApplication();
  const lines = Array.from({ length: 200 }, (_, at) => JSON.stringify({ localRunId: `browser-run-${at}`, name: `第${at}次` }));
  // With the new run the file has 202 lines but 201 readable records, so trimming drops
  // `browser-run-0` and, by rewriting the file, the torn line too.
  writeFileSync(file(), `${lines.join('\n')}\n{torn\n`);
  const snapshots = join(userDataDir, 'browser-skill-snapshots');
  for (const name of ['browser-run-0', 'browser-run-1', 'browser-run-going', 'other'])
    mkdirSync(join(snapshots, name), { recursive: true });
  records.begin(runOf('browser-run-going'));
  records.persistLocalRun(runOf('browser-run-new'), resultOf());

  expect(readFileSync(file(), 'utf8').trim().split('\n')).toHaveLength(200);
  // Run 0 has left the history, so its folder goes; the running one is spared because it is still
  // active, and `other` because it lacks the `browser-run-` prefix.
  expect(readdirSync(snapshots).sort()).toEqual(['browser-run-1', 'browser-run-going', 'other']);
  const ids = (query: object) => records.listLocalRuns({ ...query }).map(({ localRunId }) => localRunId.replace('browser-run-', ''));
  // A limit of 0 falls back to 10, one of 500 is capped at 50, and an offset of -3 becomes 0.
  expect([ids({ limit: 0 }).length, ids({ limit: 500 }).length, ids({ offset: -3, limit: 2 })]).toEqual([10, 50, ['new', '199']]);
  // The name is trimmed and then compared whole, so `第7` finds neither `第7次` nor `第70次`.
  expect([ids({ name: ' 第7次 ' }), ids({ name: '第7' })]).toEqual([['7'], []]);
});

test('a run interrupted by the application’s exit appears once in the history at the next start', () => {
  const before = startApplication();
  const run = runOf('browser-run-cut');
  before.begin(run);
  before.note(run, { entry: entry('open') });
  const items = [entry('read', { item: 0 }), entry('read', { item: 1 })];
  for (const item of items) before.note(run, { entry: item });
  // The journal stores just the count 2 for the children; reading it back takes the last two
  // entries off the trace and nests them under `list`.
  before.note(run, { entry: entry('list', { children: items }) });
  const artifact = { kind: 'collected-content', name: 'a.csv', path: '/out/a.csv', format: 'csv' } as const;
  // Both have the same path, so the later one, with count 2, replaces the first.
  for (const count of [1, 2]) before.note(run, { artifact: { ...artifact, count } });
  before.note(run, { entry: entry('last', { item: 0 }) });
  appendFileSync(join(userDataDir, 'browser-skill-running/browser-run-cut.jsonl'), '{"entry":{"st');

  const after = startApplication();
  const [interrupted, ...others] = after.recoverInterruptedRuns();
  expect(others).toEqual([]);
  // The 3 completed steps are the top-level entries `open`, `list` and `last`; the children of
  // `list` don't add to them.
  expect(interrupted).toMatchObject({
    name: '对账',
    status: 'stopped',
    error: '应用在技能执行中退出，执行被中断（已完成 3 步，下一步可能已经生效，请核对后再执行）',
    artifacts: [{ ...artifact, count: 2 }],
    runTrace: [{ stepId: 'open' }, { stepId: 'list', children: items }, { stepId: 'last' }],
  });
  expect(after.listLocalRuns()).toEqual([interrupted]);
  // The journal was deleted once it had been read, so a third start finds nothing to recover.
  expect(startApplication().recoverInterruptedRuns()).toEqual([]);
});

test('an interrupted batch tells which rows were done, and keeps the values of the others', () => {
  const before = startApplication();
  const rows = ['甲', '乙', '丙', '丁', '戊', '己'].map(who => ({ who }));
  const run = runOf('browser-run-rows', '开户', { params: { who: '' }, runtime: { batchRows: rows } });
  before.begin(run);
  // Rows count from 1. The same error text is passed for all three, but `ok` is false for row 2
  // alone.
  for (const batchItem of [1, 2, 3]) {
    before.note(run, { begunRow: batchItem });
    before.note(run, { entry: entry('save', { batchItem, ok: batchItem !== 2, error: '没有保存' }) });
  }
  before.note(run, { entry: entry('seen', { batchItem: 3, action: 'verify', outcomeReached: false }) });
  before.note(run, { begunRow: 4 });
  // Row 4 fails before its first step, so no trace entry tells of it, just this note.
  before.note(run, { failedRow: 4, error: '缺少必填运行参数：who' });
  before.note(run, { begunRow: 5 }); // its first step may have submitted something

  const [{ batch, summary }] = startApplication().recoverInterruptedRuns();
  // 甲 succeeded, 丙 awaits confirmation, 乙, 丁 and 戊 failed, and 己 was not begun: 1 + 1 + 3 + 1 = 6
  // rows.
  expect(summary?.outcome.note).toBe('1 条成功，1 条待确认，3 条失败，1 条没有执行；丙：页面上没找到明确的成功提示，请人工确认是否达成');
  expect(batch?.items).toMatchObject([
    { label: '甲', ok: true },
    { label: '乙', ok: false, error: '没有保存', values: { who: '乙' } },
    { label: '丙', ok: true, unconfirmed: true },
    { label: '丁', ok: false, error: '缺少必填运行参数：who', values: { who: '丁' } },
    { label: '戊', ok: false, error: expect.stringContaining('请核对后再决定是否重试'), values: { who: '戊' } },
    { label: '己', notBegun: true, values: { who: '己' } },
  ]);
});
