/*
 * Takes coding tasks through their whole life in two launches of the application that share one
 * data folder and one session. In the first launch a task is answered, another is stopped, a third
 * follows, and a fourth is cut off by killing the application. The second launch has to report
 * what became of the fourth, run a new task, and ask before quitting ends the last one. Task
 * progress is collected inside the page and read from there by the test.
 */
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { CodeTaskProgressEvent, Qiwu } from '../common/bridge';
import { device } from '../standins/server/areas/device';
import { deviceHub } from '../standins/server/areas/device/hub';
import { launchApp, signInPageOf } from './support/app';
import { isAlive } from './support/processes';
import { removeFolder } from './support/removeFolder';
import { openServer } from './support/server';

declare const qiwu: Qiwu;
/**
 * The window of the application's page, not of this process; heard exists there once open has
 * created it.
 */
declare const window: { heard: CodeTaskProgressEvent[] };

test('a code task asks a question, builds an application, is stopped and continued, and reports its real state after a crash; quitting asks before it stops one', async () => {
  const server = await openServer({ areas: [device] });
  const { people } = server;
  // Made once, outside open, so that the second launch finds the task state the first one left.
  const data = mkdtempSync(join(tmpdir(), 'code-task-'));
  onTestFinished(() => removeFolder(data));
  const cwd = join(data, 'todo');
  mkdirSync(cwd);

  async function open() {
    const app = await launchApp({ env: { QIWU_API_DEV: server.origin }, data });
    const page = await signInPageOf(app);
    await page.evaluate(token => qiwu.syncAuth(token), people.signIn(people.accounts[0].id, people.teams[0].id).token);
    const { id } = deviceHub(server.kit).devices.at(-1)!;
    await expect.poll(() => deviceHub(server.kit).isOnline(id)).toBe(true);
    // Listening starts before any task runs, so a question asked early can't be missed.
    await page.evaluate(() => {
      window.heard = [];
      qiwu.code.onProgress(event => void window.heard.push(event));
    });
    // A failed task yields its message as a string, so a promise that is awaited much later never
    // counts as an unhandled rejection.
    const run = (executionId: string, task: string) =>
      page.evaluate(request => qiwu.code.runTask(request).catch((error: Error) => error.message), {
        cwd,
        task,
        executionId,
        sessionId: 's',
      });
    /** Waits for the question that a task asks. */
    async function question(executionId: string) {
      const find = () =>
        page.evaluate(
          id => window.heard.find(event => event.executionId === id && event.stream === 'interaction')?.interaction,
          executionId,
        );
      await expect.poll(find).toBeTruthy();
      // Polling only checks the value and doesn't return it, so it is fetched once more.
      return (await find()) as { requestId: string; questions: { id: string }[] };
    }
    const state = () => page.evaluate(() => qiwu.code.getTaskState('s'));
    return { app, page, id, run, question, state };
  }

  const first = await open();

  // Not awaited here: the task stops at its question and can't finish before the answer below.
  const building = first.run('e1', '做一个“待办”应用');
  const { requestId, questions } = await first.question('e1');
  const answer = { requestId, answer: { answers: [{ questionId: questions[0].id, selected: ['绿色'] }] } };
  expect(await first.page.evaluate(sent => qiwu.code.resolveInteraction(sent), answer)).toEqual({ resolved: true });
  expect(await building).toEqual({ status: 'completed', content: expect.stringContaining('主题色是绿色') });
  expect(readFileSync(join(cwd, 'public/index.html'), 'utf8')).toContain('<h1>待办</h1>');
  expect(await first.state()).toMatchObject({ executionId: 'e1', status: 'completed', resourceDeviceId: first.id });

  const interrupted = first.run('e2', '做一个“日历”应用');
  await first.question('e2');
  expect(await first.page.evaluate(() => qiwu.code.stopTask({ sessionId: 's' }))).toEqual({ stopped: true, executionId: 'e2' });
  // The engine's own message follows once the engine has exited.
  expect(await first.state()).toMatchObject({ status: 'aborted', error: expect.stringMatching(/^(已停止本次回复|任务已被停止)$/) });
  expect(await first.run('e3', '把标题改成“清单”')).toMatchObject({ status: 'completed' });
  // The stopped task's own call ends with a message about the stop, even though another task has
  // run in the session since.
  expect(await interrupted).toContain('停止');
  expect(readFileSync(join(cwd, 'public/index.html'), 'utf8')).toContain('<h1>清单</h1>');

  // An engine that neither writes output nor reads input would otherwise keep running unnoticed.
  void first.run('e4', 'zaru-scene:deaf').catch(() => {}); // its page dies with the application
  const stateFile = join(await first.app.desktop.userData(), 'code-task-state-v1.json');
  // Yields an empty list as long as the file has no line with the two process numbers, so the poll
  // goes on until both are there.
  const engines = () => /pids (\d+) (\d+)/.exec(readFileSync(stateFile, 'utf8'))?.slice(1).map(Number) ?? [];
  await expect.poll(engines).toHaveLength(2);
  // Read before the kill, as the numbers are needed afterwards to see whether those processes are
  // gone.
  const running = engines();
  // SIGKILL leaves the application no chance to end its engines, so they must disappear without
  // its help.
  first.app.process.kill('SIGKILL');
  await first.app.exited;
  await first.app.close();
  await expect.poll(() => running.filter(isAlive)).toEqual([]);

  const second = await open();
  // The state on disk still came from a running task; after the restart it has to read as failed,
  // not as running.
  expect(await second.state()).toMatchObject({ executionId: 'e4', status: 'failed', error: '桌面应用退出，任务未能继续执行' });
  expect((await second.state())!.events.at(-1)!.text).toContain('pids');
  expect(await second.run('e5', '把标题改成“账本”')).toMatchObject({ status: 'completed' });

  void second.run('e6', 'zaru-scene:deaf').catch(() => {});
  await expect.poll(second.state).toMatchObject({ executionId: 'e6', status: 'running' });
  const { desktop } = second.app;
  const question = async () => (await desktop.desk()).dialogs[0];
  // The first round cancels, and the application must go on, or the second question could not
  // appear. The second round agrees to stop the task and quit.
  for (const button of ['取消', '停止并退出']) {
    desktop.quit().catch(() => {}); // the application may exit before it responds
    await expect.poll(async () => (await question())?.detail).toContain('AI 编程任务');
    await desktop.answerDialog((await question()).id, { button });
  }
  // An exit code of 0 shows a regular end, in contrast to the kill above.
  expect(await second.app.exited).toBe(0);
  await second.app.close();
});
