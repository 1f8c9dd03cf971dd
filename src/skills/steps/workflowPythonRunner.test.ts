/*
 * Tests Python script steps from both ends: as part of a skill run, where results, logs and errors
 * reach later steps and the trace, and directly on the runner, where scripts are stopped or
 * refused. The last test checks how the program is looked up, using a temporary folder that takes
 * the place of the source root and is removed at the end.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { appRoot } from '../../paths';
import { setUpRunner } from '../testing/run';
import { createWorkflowPythonRunner, resolveRunner } from './workflowPythonRunner';

const override = join(appRoot, 'standins/sidecars/workflow-python/workflow-python-runner');
const workflowPythonRunner = createWorkflowPythonRunner({ override });
const ask = (code: string) => ({ code, vars: {}, fileName: 'a.py' });
const folder = mkdtempSync(join(tmpdir(), 'python-runner-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const setup = setUpRunner();
test('a script step transforms rows for the steps after it', async () => {
  const { run } = await setup.open('about:blank', {}, { workflowPythonRunner });
  // Prints a secret on purpose, to see that the logs in the trace hide it.
  const code = `def main(input, vars):
    print('行数', len(input), vars['pin'])
    return [{'姓名': row['name'].upper(), '税': round(row['pay'] * vars['rate'], 2)} for row in input]`;
  const rows = [
    { name: 'li', pay: 100.5 },
    { name: 'wang', pay: 200 },
  ];
  // The second step compares the stored rows with `wanted`: 100.5 × 0.1 is rounded to 10.05, and
  // 200 × 0.1 is 20. The third step fails on the second line of its script, and the error has to
  // name that line.
  const result = await run(
    [
      { id: 'tax', action: 'script', script: { code }, input: 'rows', into: 'taxed', timeoutMs: 60_000 },
      { id: 'seen', action: 'verify', assertion: 'variableEquals', variable: 'taxed', expectedValue: '{{wanted}}' },
      { id: 'bad', action: 'script', script: { code: 'def main(input, vars):\n    return input["x"]' }, timeoutMs: 60_000 },
    ],
    {},
    {
      meta: { paramDefinitions: { pin: { secret: true } } },
      params: {
        pin: 'hunter-2',
        rows,
        rate: 0.1,
        wanted: [
          { 姓名: 'LI', 税: 10.05 },
          { 姓名: 'WANG', 税: 20 },
        ],
      },
    },
  );
  expect(result.runTrace).toMatchObject([
    { ok: true, path: 'python', logs: '行数 2 ••••••\n' },
    { ok: true },
    { ok: false, error: expect.stringMatching(/^Python 脚本执行失败：TypeError: .*（第 2 行）$/) },
  ]);
});

// A limit of 1 ms is raised to the minimum, which is why the message says 100ms. The 300 ms signal
// starts when this table is built, so it may already be aborted when its test begins; the runner
// gives the same message either way.
test.each<[string, string, object, string]>([
  ['too long', 'while True: pass', { timeoutMs: 1 }, 'Python 脚本执行超过 100ms，已停止'],
  ['too much', 'def main(input, vars): return "x" * 3_000_000', { timeoutMs: 60_000 }, 'Python 脚本输出超过 2MB 限制'],
  ['stopped', 'while True: pass', { timeoutMs: 60_000, signal: AbortSignal.timeout(300) }, 'Python 脚本已停止'],
  ['without main', 'x = 1', { timeoutMs: 60_000 }, 'TypeError: 脚本需要定义函数 main(input, vars)'],
])('a script that fails: %s', async (_what, code, options, message) => {
  await expect(workflowPythonRunner.run(ask(code), options)).rejects.toThrow(message);
});

test('the runner is the one that comes with the application', async () => {
  // Names every field, so that nothing falls back to the process or environment in which the tests
  // run.
  const place = { platform: 'linux', arch: 'x64', sourceRoot: folder, resourcesPath: '', override: '', isPackaged: false };
  expect(() => resolveRunner(place)).toThrow('sidecar/build-workflow-python-runner.sh');
  expect(() => resolveRunner({ ...place, isPackaged: true })).toThrow(
    '当前客户端缺少 Python 工作流组件（workflow-python-runner），请升级客户端',
  );
  // The checks build on each other and must keep this order: first the folder has no program, then
  // a single executable, and finally a `python-runtime` folder beside it that lacks its content,
  // which is an error although the executable is still there.
  const bin = join(folder, 'bin/linux-x64');
  mkdirSync(bin, { recursive: true });
  writeFileSync(join(bin, 'workflow-python-runner'), '');
  expect(resolveRunner(place)).toEqual({ cmd: join(bin, 'workflow-python-runner'), args: [] });
  mkdirSync(join(bin, 'python-runtime'));
  expect(() => resolveRunner(place)).toThrow('内置 Python 运行环境不完整');
  // Creating the runner doesn't look for the program; the missing file only shows when a script is
  // run.
  const missing = createWorkflowPythonRunner({ override: join(folder, 'none') });
  await expect(missing.run(ask(''))).rejects.toThrow('内置 Python 工作流组件不存在，请重建组件或更新客户端');
});
