/*
 * Each test starts the real application on its own data folder and watches it from outside:
 * through its pages, the desktop's windows and dialogs, its output and log, and the process list.
 * Most use a small site that stands in for the product UI and reports typed text as its window
 * title. `start` and `mainPage` bring an application to the point where its UI is ready, and a
 * test then disturbs it, for example by closing, crashing, restarting or killing it. The site and
 * the parent folder are shared by the tests and removed at the end.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { Qiwu } from '../common/bridge/index';
import { launchApp, openTrayPopover, type RunningApp, userDataIn } from './support/app';
import { drawn } from './support/drawn';
import { removeFolder } from './support/removeFolder';
import { type Site, startSite } from './support/site';

declare const qiwu: Qiwu;

const folder = mkdtempSync(join(tmpdir(), 'application-'));
let site: Site;
// One address serves both the main window and the tray popover, and the hash tells them apart.
// Because the input copies its value to the title, a test can read what was typed from the list of
// windows.
beforeAll(async () => {
  // A minimal product UI that makes only the real UI's calls to the shell.
  site = await startSite({
    '/': `<meta charset="utf-8"><title></title><body style="margin:0"><script>
      const isTray = location.hash === '#tray';
      document.title = isTray ? '个人中心' : '主界面';
      document.body.innerHTML = isTray
        ? '<button style="display:block;width:100%;height:300px" onclick="qiwu.trayAction(\\'quit\\')">退出应用</button>'
        : '<input oninput="document.title = value" style="position:absolute;left:0;top:0;width:400px;height:60px"><iframe src="/framed"></iframe>';
      if (isTray) { qiwu.onTrayPrepare(id => qiwu.trayReady(id)); qiwu.trayResize(300); }
      qiwu.onTrayNavigate(place => { document.title = place; });
    </script>`,
    '/framed': '<p>',
    '/elsewhere': '<title>别处</title>',
  });
});
afterAll(async () => {
  await site.close();
  await removeFolder(folder);
});

/**
 * `env` is spread last, so a test can replace either address, as the unreachable and crash tests
 * do.
 */
const start = (name: string, env = {}) =>
  launchApp({ data: join(folder, name), env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin, ...env } });
/**
 * Finds processes by the data folder in their command line. It is a substring match, so no test's
 * folder name may be the beginning of another's, or their processes would be mixed up.
 */
const processesOf = (name: string) =>
  execFileSync('ps', ['axww', '-o', 'args'], { encoding: 'utf8' })
    .split('\n')
    .filter(line => line.includes(join(folder, name)));
/** The main window's page, after the second load of the start-up sequence. */
async function mainPage(app: RunningApp) {
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  return app.page('主界面');
}
/**
 * Asks the desktop anew on each call, so it can be polled. The result is undefined once the window
 * no longer exists.
 */
async function windowOf(app: RunningApp, id: number) {
  return (await app.desktop.desk()).windows.find(window => window.id === id);
}

test('a person writes, closes the window, starts again, and ends the application from the tray', async () => {
  await using app = await start('person');
  const { page, window } = await mainPage(app);
  await drawn(page);
  // The point (20, 20) lies in the input, which covers 400 by 60 pixels from the top left corner.
  // The click gives it the focus that typing needs.
  await app.desktop.click(window, 20, 20);
  await app.desktop.type('你好，梧桐');
  await expect.poll(() => page.inputValue('input')).toBe('你好，梧桐');

  await app.desktop.closeWindow(window);
  // A destroyed window would give undefined here, so `false` means that it is hidden but still
  // exists.
  expect((await windowOf(app, window))?.visible).toBe(false);
  // The second start ends with code 0, and the window already known is shown again under the same
  // id.
  expect(await app.startAgain()).toBe(0);
  await expect.poll(async () => (await windowOf(app, window))?.visible).toBe(true);

  await openTrayPopover(app);
  const tray = await app.page('个人中心');
  await expect.poll(async () => (await windowOf(app, tray.window))?.visible).toBe(true);
  // The height of 300 is what the tray page asked for with `trayResize(300)`.
  await expect.poll(async () => (await windowOf(app, tray.window))?.bounds).toMatchObject({ width: 328, height: 300, x: 1108 });
  expect(await app.desktop.isInDock()).toBe(true);
  await drawn(tray.page);
  // (100, 100) falls on the quit button, which fills the popover's width and is 300 pixels high.
  await app.desktop.click(tray.window, 100, 100);
  expect(await app.exited).toBe(0);
  // An exit code of 0 covers the main process only, so the process list has to become empty as
  // well.
  await expect.poll(() => processesOf('person')).toEqual([]);
});

test('the bridge is available only to a window’s own page, and the window cannot navigate away', async () => {
  await using app = await start('bridge');
  const { page, window } = await mainPage(app);
  await expect(page.evaluate(() => qiwu.code.getCanvasState())).rejects.toThrow('该操作只能在 AI编程预览窗口中执行');
  await expect(page.evaluate(() => qiwu.setSecurity('text' as never))).rejects.toThrow('登录用户已变化，请刷新后重新设置');
  expect(await page.evaluate(() => qiwu.getAppInfo())).toMatchObject({ buildEnv: 'dev', platform: process.platform });
  // Frame 0 is the page itself and frame 1 the iframe. `typeof` gives 'undefined' for a missing
  // global where a plain reference would throw.
  expect(await page.frames()[1].evaluate(() => typeof qiwu)).toBe('undefined');

  // The page tries to leave for another address. That address must turn up in a different window,
  // without the bridge, while this page keeps its own.
  await page.evaluate(address => location.assign(address), `${site.origin}/elsewhere`);
  const link = await app.page('/elsewhere');
  expect(link.window).not.toBe(window);
  expect(await link.page.evaluate(() => typeof qiwu)).toBe('undefined');
  expect(page.url()).toBe(`${site.origin}/`);

  // Two kinds of failure that nobody handles. The error is thrown from a timer because one thrown
  // directly would only reject this `evaluate` call.
  await page.evaluate(() => {
    setTimeout(() => {
      throw new Error('页面出错');
    });
    void Promise.reject('没有人接');
  });
  // An `Error` has to arrive with its stack. The rejected value below is a plain string, so only
  // its text is expected.
  await expect.poll(app.output).toMatch(/\[error\] \[renderer\] Error: 页面出错\n\s+at /);
  await expect.poll(app.output).toContain('[error] [renderer] unhandledrejection: 没有人接');
});

test('private images are served only to the application’s pages, and no page gets a permission without a prompt', async () => {
  await using app = await start('private');
  const { page } = await mainPage(app);
  writeFileSync(join(folder, 'private.svg'), '<svg xmlns="http://www.w3.org/2000/svg"/>');
  const picture = `qiwu-project://file/?root=${encodeURIComponent(folder)}&path=private.svg`;
  const statusOf = (address: string) => fetch(address).then(({ status }) => status);
  expect(await page.evaluate(statusOf, picture)).toBe(200);
  // Both names lead to the same server, but they are different origins to the browser, so the
  // iframe becomes foreign without a second site.
  const foreign = site.origin.replace('127.0.0.1', 'localhost');
  await page.evaluate(address => void (document.querySelector('iframe')!.src = address), `${foreign}/framed`);
  await page.frames()[1].waitForURL(`${foreign}/framed`);
  expect(await page.frames()[1].evaluate(statusOf, picture)).toBe(403);

  // The popup is kept on `window` because the next steps steer it and ask whether it has closed.
  await page.evaluate(() => void Object.assign(window, { opened: open('about:blank') }));
  await expect.poll(async () => (await app.desktop.desk()).windows.filter(({ visible }) => visible).length).toBe(2);
  // Passed as a string, since `opened` is a global that TypeScript doesn't know.
  await page.evaluate(`void (opened.location = '${foreign}/elsewhere')`);
  const link = await app.page('/elsewhere');
  // The new page has no way back to its opener, and its user agent consists of printable ASCII
  // characters only.
  expect(await link.page.evaluate(() => [window.opener, /^[ -~]+$/.test(navigator.userAgent)])).toEqual([null, true]);
  await expect.poll(() => page.evaluate('opened.closed')).toBe(true);
  expect(await page.evaluate(async () => (await navigator.permissions.query({ name: 'camera' })).state)).toBe('denied');
});

test('a product UI that fails to load does not count as a successful start', async () => {
  await using app = await start('unreachable', { QIWU_APP_DEV_URL: 'http://127.0.0.1:1/' });
  await expect.poll(app.output).toContain('页面加载失败');
  // The failed address still identifies the page, which the reloads below need.
  const { page } = await app.page('127.0.0.1:1/');
  // Two more loads of the error page: a start counts as successful with the second load.
  for (const failures of [2, 3]) {
    // Splitting yields one part more than there are messages. The first failure gives 2 parts, so
    // `> 2` needs a second failure and `> 3` a third. Each poll reloads again until that is
    // reached.
    const failedLoads = async () => {
      await page.reload().catch(() => {}); // aborted if the last failure is still being shown
      return app.output().split('页面加载失败').length;
    };
    await expect.poll(failedLoads).toBeGreaterThan(failures);
  }
  expect(app.output()).not.toContain('界面已就绪');
});

test('a packaged product UI loads from a file, and reaches a server that is not configured for it', async () => {
  await using app = await start('packaged', { QIWU_APP_DEV_URL: '' });
  const { page } = await app.page('build/ui/index.html');
  await page.getByRole('tab', { name: '账号登录' }).waitFor();
  // The Authorization header makes this a request that the browser checks with a preflight across
  // origins. The site has no rules for that, yet the text must come through.
  const ask = (address: string) => fetch(address, { headers: { Authorization: 'Bearer token' } }).then(answer => answer.text());
  expect(await page.evaluate(ask, `${site.origin}/elsewhere`)).toContain('别处');

  // Resolves with whichever happens first: the violated directive, or 'ran' if the inline handler
  // was executed. `done` is put on `window` because an inline handler sees only globals.
  const violated = page.evaluate(
    () =>
      new Promise(done => {
        addEventListener('securitypolicyviolation', event => done(event.effectiveDirective));
        Object.assign(window, { done });
        document.body.insertAdjacentHTML('beforeend', '<img src="none.png" onerror="done(\'ran\')">');
      }),
  );
  expect(await violated).toBe('script-src-attr');
  expect(await page.evaluate(() => localStorage.getItem('qiwu-desktop-theme-mode-v1'))).toBe('clean-preview');
});

test('every bridge method responds, whatever a page sends', async () => {
  await using app = await start('senseless');
  const { page } = await mainPage(app);
  const asked = await page.evaluate(() => {
    // Skipped: these wait for the user or quit the application.
    const left = /^on[A-Z]|^pick|^restartApp$/;
    let asked = 0;
    const pending = new Set<string>();
    const call = (group: object, path: string) => {
      // Nested groups such as `browser` are walked by recursion, with the group's name put before
      // the method's.
      for (const [name, method] of Object.entries(group)) {
        if (typeof method !== 'function') call(method, `${name}.`);
        else if (!left.test(name))
          for (const value of [undefined, null, 'text', {}, [null]]) {
            // Names the exact call, for example `getStatus(null)`, so that whatever is left at the
            // end tells which method and value got no response.
            const which = `${path}${name}(${JSON.stringify(value)})`;
            asked += 1;
            pending.add(which);
            // A rejection counts as a response just like a result. Only a call that stays open, or
            // one without a handler, remains in the set.
            Promise.resolve(method(value, value)).then(
              () => pending.delete(which),
              error => {
                if (!String(error).includes('No handler registered')) pending.delete(which);
              },
            );
          }
      }
    };
    call(qiwu, '');
    Object.assign(window, { pending });
    return asked;
  });
  // Five values are sent to each method, so more than 800 calls means at least 161 methods.
  // Without this check, a walk that found nothing would pass.
  expect(asked).toBeGreaterThan(800);
  const pending = () => page.evaluate(() => [...(window as unknown as { pending: Set<string> }).pending]);
  await expect.poll(pending).toEqual([]);
  expect(app.output()).not.toMatch(/主进程未/);
  app.process.kill('SIGKILL'); // it would ask whether the edits that the page has reported may be lost
});

test('a crashed page can be reloaded, and the crash is reported to the server', async () => {
  let reported = '';
  // Collects the body of every request, whatever its path, so the crash report can be searched for
  // as text.
  const api = await startSite(request => {
    request.on('data', data => (reported += data));
    return '';
  });
  onTestFinished(api.close);
  await using app = await start('crashed', { QIWU_API_DEV: api.origin });
  const { page, window } = await mainPage(app);
  /** Crashes the page and answers the question that follows. */
  const crash = async (button: string) => {
    const devtools = await page.context().newCDPSession(page);
    devtools.send('Page.crash').catch(() => {}); // the crashed page never responds
    // Requires exactly one open dialog, so the answer below can't go to a different one.
    await expect.poll(async () => (await app.desktop.desk()).dialogs.map(({ title }) => title)).toEqual(['界面崩溃了']);
    await app.desktop.answerDialog((await app.desktop.desk()).dialogs[0].id, { button });
  };
  // A letter in the window title proves that the page is drawn, takes input and runs its script.
  // Repeated polls may type it several times, hence `toContain`.
  const isUsable = (letter: string) =>
    expect
      .poll(async () => {
        await app.desktop.click(window, 20, 20);
        await app.desktop.press(letter); // unlike `type`, it doesn't wait for a field that a click before the first frame didn't reach
        return (await windowOf(app, window))?.title;
      })
      .toContain(letter);
  await crash('重新加载');
  await isUsable('a');
  // This time the question is dismissed without a reload, and starting the application again has
  // to revive the page. A new letter is used so that the earlier title can't satisfy the check.
  await crash('忽略');
  await app.startAgain();
  await isUsable('b');
  await expect.poll(() => reported).toContain('Electron Renderer process crashed; exitCode=');
  await expect.poll(() => reported).toContain('"kind":"child_process"');
});

test('a corrupt state file is moved aside, and the user is notified', async () => {
  // The broken file, cut off in the middle of a string, has to be in place before the application
  // starts and reads it.
  const userData = userDataIn(join(folder, 'torn'));
  mkdirSync(userData, { recursive: true });
  writeFileSync(join(userData, 'desktop-agent-state.json'), '{"browserBookmarks": [{"ti');
  await using app = await start('torn');
  await mainPage(app);
  const [notice] = (await app.desktop.desk()).notifications;
  expect(notice).toMatchObject({ title: '本地数据出错' });
  const aside = readdirSync(userData).find(name => name.includes('damaged')) ?? '';
  // The moved file must keep the broken content exactly, so nothing that the user had is lost.
  expect(readFileSync(join(userData, aside), 'utf8')).toBe('{"browserBookmarks": [{"ti');
});

test('a restarted application comes back with all its stored data', async () => {
  await using app = await start('restarted');
  const { page } = await mainPage(app);
  page.evaluate(() => qiwu.restartApp()).catch(() => {}); // the page closes before the response arrives
  expect(await app.exited).toBe(0);
  // Three parts mean two ready messages: one from the first process and one from its successor,
  // both in the same log.
  await expect.poll(() => app.log().split('界面已就绪').length).toBe(3);
  // The successor isn't the process that the test launched, so its id is read from the data
  // folder, and the test has to end it itself.
  const { pid } = JSON.parse(readFileSync(join(app.data, 'desktop.json'), 'utf8'));
  expect(pid).not.toBe(app.process.pid);
  process.kill(pid, 'SIGTERM');
  await expect.poll(() => processesOf('restarted')).toEqual([]);
});

test('the application outlives the terminal that started it, and its log stays small', async () => {
  await using app = await start('orphan');
  const { page } = await mainPage(app);
  // With the reading ends closed, further writes to standard output and error fail, as they do
  // when a terminal goes away.
  app.process.stdout?.destroy();
  app.process.stderr?.destroy();
  await page.evaluate(() => {
    for (let count = 0; count < 5; count++) console.error('没有人看');
  });
  // Five messages give six parts, so each one is logged exactly once, and failing writes don't add
  // copies.
  await expect.poll(() => app.log().split('没有人看').length).toBe(6);
  app.process.kill('SIGTERM');
  expect(await app.exited).toBe(0);
  expect(app.log()).not.toContain('EPIPE');
});

test('a killed main process leaves nothing behind', async () => {
  await using app = await start('killed');
  await mainPage(app);
  // SIGKILL can't be caught, so the main process gets no chance to clean up. Its child processes
  // have to end without being told.
  app.process.kill('SIGKILL');
  await app.exited;
  await expect.poll(() => processesOf('killed')).toEqual([]);
});
