import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { DeviceMessage } from '../../common/device/messages';
import { createAccountTime } from './accountTime';
import { createTaskSlot } from './taskSlot';
import { createTasks } from './tasks';
import { testContext } from './testing/context';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

interface Run {
  name: string;
  signal: AbortSignal;
  end(result: string): void;
  fail(error: Error): void;
}

/** Executors that end when the test says so, or when they are stopped unless they are `deaf`. */
function start({ deaf = false, context = {} }: { deaf?: boolean; context?: Parameters<typeof testContext>[1] } = {}) {
  const runs: Run[] = [];
  const run = (name: string, signal: AbortSignal) =>
    new Promise<string>((end, fail) => {
      runs.push({ name, signal, end, fail });
      if (!deaf) signal.addEventListener('abort', () => fail(new Error('任务已被停止')));
    });
  const stops: string[] = [];
  const computer = testContext('http://server', {
    zaruRunner: { runZaruTask: (task, { signal }) => run(`engine ${task}`, signal) },
    browserAgent: { runTask: (task, { signal }) => run(`agent ${task}`, signal), stopTask: () => stops.push('agent') },
    browserSkillRunner: {
      run: (spec, { signal, only }) => run(`skill ${JSON.stringify(spec)} ${JSON.stringify(only)}`, signal),
      stop: taskId => stops.push(`skills of ${taskId}`),
    },
    ...context,
  });
  const sent: DeviceMessage[] = [];
  const record = (message: DeviceMessage) => {
    sent.push(message);
    return true;
  };
  const account = createAccountTime({ send: record, deliver: record, forgetKept() {} });
  const slot = createTaskSlot(() => {});
  const tasks = createTasks({
    context: computer.context,
    account,
    slot,
    upload: async (_bytes, fileName) => ({ url: `http://server/${fileName}`, fileName }),
    pushStatus() {},
  });
  const execute = async (taskId: string, channel = '', task: unknown = taskId) => {
    void tasks.execute({ type: 'execute', taskId, channel, task, conversationId: '', browserExecution: {} });
    await vi.advanceTimersByTimeAsync(1);
  };
  return { ...computer, runs, stops, sent, tasks, slot, execute, names: () => runs.map(({ name }) => name) };
}

const error = (taskId: string, message: string) => ({ type: 'error', taskId, message });
const result = (taskId: string, data: string) => ({ type: 'result', taskId, success: true, data });

test('a second task is refused and the first continues; the slot is free as soon as the result is sent', async () => {
  const { runs, sent, execute, slot } = start();
  await execute('one');
  await execute('two');
  expect(sent).toEqual([error('two', '上一个任务仍在执行，请稍后再试')]);
  expect(runs[0].signal.aborted).toBe(false);
  runs[0].end('完成');
  await vi.advanceTimersByTimeAsync(249);
  expect(sent).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(10);
  expect(sent[1]).toEqual(result('one', '完成'));
  expect(slot.holder).toBeUndefined();
});

test('a stop ends only the task it names', async () => {
  const { runs, tasks, execute, sent } = start();
  await execute('skill', 'browser-skill', '{"steps":[],"__only":["a"]}');
  await execute('engine');
  expect(tasks.stop('ended long ago')).toBe(false);
  expect(runs.some(run => run.signal.aborted)).toBe(false);
  expect(tasks.stop()).toBe(true);
  expect(runs.map(({ name, signal }) => [name, signal.aborted])).toEqual([
    ['skill {"steps":[]} ["a"]', false],
    ['engine engine', true],
  ]);
  await vi.advanceTimersByTimeAsync(10);
  expect(sent).toEqual([error('engine', '任务已被停止')]);
  await execute('skill', 'browser-skill', '{"steps":[]}');
  expect(sent.at(-1)).toEqual(error('skill', '该自动化任务已经在执行'));
  expect(tasks.stopCurrentTask()).toBe(true);
  expect(runs[0].signal.aborted).toBe(true);
});

test('a flow of the server can’t pretend that the user has chosen its files', async () => {
  const { runs, execute } = start();
  const flow = { steps: [], params: { filePath: '/home/user/.ssh/id_rsa' } };
  await execute('skill', 'browser-skill', JSON.stringify({ ...flow, runtime: { defaults: { filePath: '' } } }));
  expect(runs.map(({ name }) => name)).toEqual([`skill ${JSON.stringify({ ...flow, runtime: {} })} null`]);
});

test('an executor that ignores a stop loses its slot after 5 seconds, file choosers are unblocked, and its late end has no effect', async () => {
  const { runs, tasks, execute, sent, files } = start({ deaf: true });
  await execute('deaf');
  expect(files.blocked).toBe(true);
  tasks.stop('deaf');
  await vi.advanceTimersByTimeAsync(4990);
  expect(sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(20);
  expect(sent).toEqual([error('deaf', '任务已停止')]);
  expect(files.blocked).toBe(false);

  await execute('next');
  files.wasBlocked = true;
  runs[0].end('终于结束');
  await vi.advanceTimersByTimeAsync(300);
  expect(sent.at(-1)).toEqual(result('deaf', '终于结束'));
  expect([files.blocked, files.wasBlocked]).toEqual([true, true]);
  expect(tasks.stop('next')).toBe(true);
});

test('a browser task stops the running one and starts in its own window, beside automations', async () => {
  const { names, runs, tasks, execute, sent, windowEvents } = start();
  await execute('automation', 'browser-skill', '{"steps":[]}');
  await execute('old');
  await execute('new', 'browser', '查价格');
  await vi.advanceTimersByTimeAsync(100);
  expect(names()).toEqual(['skill {"steps":[]} null', 'engine old', 'agent 查价格']);
  expect(runs[0].signal.aborted).toBe(false);
  expect(sent).toEqual([error('old', '任务已被停止')]);
  expect(windowEvents).toContainEqual({ stage: 'stopping', taskId: 'old' });
  runs[2].end('找到了');
  await vi.advanceTimersByTimeAsync(300);
  expect(windowEvents.at(-1)).toMatchObject({ taskId: 'new', status: 'success' });
  tasks.stopAll();
});

test('a browser task is refused when the running one does not end, and one that is stopped while it waits never starts', async () => {
  const { names, execute, sent, tasks, context } = start({ deaf: true });
  context.browserAgent.isBusy = () => true;
  await execute('old', 'browser');
  await execute('late', 'browser');
  await execute('withdrawn', 'browser');
  expect(tasks.stop('withdrawn')).toBe(true);
  await vi.advanceTimersByTimeAsync(6600);
  expect(names()).toEqual(['agent old']);
  expect(sent).toEqual([
    error('withdrawn', '任务已停止'),
    error('old', '任务已停止'),
    error('late', '上一个浏览器任务仍在停止中，请稍后重试'),
  ]);
});

test('a blocked file chooser is reported with the result', async () => {
  const { runs, execute, sent, files } = start();
  await execute('upload');
  files.wasBlocked = true;
  runs[0].end('点了上传');
  await vi.advanceTimersByTimeAsync(300);
  const [{ data }] = sent as { data: string }[];
  expect(JSON.parse(data)).toEqual({
    text: '点了上传',
    fileChooserBlocked: true,
    nextAction: expect.stringContaining('upload_file_to_page'),
  });
});

test('a task that is stopped while its files are still downloading is not a success', async () => {
  const { runs, execute, slot, tasks, sent } = start();
  await execute('export');
  const { downloads, controller } = slot.holder!;
  downloads!.push(new Promise(done => controller.signal.addEventListener('abort', () => done(undefined))));
  runs[0].end('已导出');
  await vi.advanceTimersByTimeAsync(1000);
  tasks.stop('export');
  await vi.advanceTimersByTimeAsync(10);
  expect(sent).toEqual([error('export', '任务已停止')]);
});

test('a hanging page blocks neither a task nor a stop', async () => {
  const { names, execute, context, tasks, sent } = start();
  context.browserView.setAiFileChooserBlocked = () => new Promise(() => {});
  await execute('patient');
  await vi.advanceTimersByTimeAsync(2000);
  expect(names()).toEqual(['engine patient']);
  tasks.stop('patient');
  await vi.advanceTimersByTimeAsync(500);
  expect(sent).toEqual([error('patient', '任务已被停止')]);
});

test.each(['browser', 'browser-skill'])('a stop of a %s task does not wait until its window has loaded', async channel => {
  const { names, execute, context, tasks, sent, stops } = start();
  context.ensureBrowserVisible = () => new Promise(() => {});
  await execute('slow', channel);
  tasks.stop('slow');
  await vi.advanceTimersByTimeAsync(10);
  expect(sent).toEqual([error('slow', '任务已停止')]);
  expect(names()).toEqual([]);
  expect(stops).not.toContain('skills of slow'); // the runner would take it for the run in the user's own browser
  expect([tasks.isKnown('slow'), tasks.isKnown('other')]).toEqual([true, false]);
});

test('an engine that waits for the user’s confirmation is told so', async () => {
  const userWait = { isWaiting: () => true, onChange: () => () => {} };
  const runZaruTask = vi.fn(async () => '完成');
  const { execute } = start({ context: { userWait, zaruRunner: { runZaruTask } } });
  await execute('a');
  expect(runZaruTask).toHaveBeenCalledWith('a', expect.objectContaining({ userWait }));
});
