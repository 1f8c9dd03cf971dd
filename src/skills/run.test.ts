/*
 * Runs hand-written skill steps against pages of a local test site, then compares the reported
 * trace with what the page itself shows. The site is started once and shared, while each test
 * opens its page through `setup.open` and gets a `run` function and a browser to look into. Many
 * pages record a press in their title or in a log, so a click that was lost, repeated or wrongly
 * reported becomes visible. Concurrent tests must therefore leave nothing behind on the site that
 * another one relies on.
 */
import { mkdtempSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { UiSnapshot } from '../../common/locator';
import type { BrowserSkillStep } from '../../common/skill/spec';
import { type Site, startSite } from '../../tests/support/site';
import { pageCall } from '../pageScript';
import { createRunRecords } from './records';
import { setUpRunner } from './testing/run';

/**
 * The button writes the current values into #done, where a test can read what was really entered.
 * Elements with an id are reachable as globals, such as `city` and `agree`, but `name` already
 * means something else in an inline handler, hence the querySelector.
 */
const form = `<title>登录</title><input id="name" placeholder="账号"><input id="pin" type="password" placeholder="密码">
  <select id="city"><option>北京<option>上海</select><label><input type="checkbox" id="agree">同意</label>
  <button id="go" onclick="done.textContent = document.querySelector('#name').value + '/' + city.value + '/' + agree.checked">提交</button>
  <p id="done"></p>`;
/** Pages for hand-written steps, each with a different difficulty. */
const difficulties = {
  '/slow': `<p id="log"></p><script>setTimeout(() => document.body.insertAdjacentHTML('beforeend', '<button onclick="log.textContent += 1">保存</button>'), 900)</script>`,
  '/rerenders': `<p id="log"></p><div id="box"></div><script>
    let rounds = 0;
    const draw = () => {
      box.innerHTML = '<button style="margin-left:' + rounds * 20 + 'px" onclick="log.textContent += 1">保存</button>';
      if (++rounds < 6) setTimeout(draw, 150);
    };
    draw();</script>`,
  '/mask': `<p id="log"></p><button onclick="log.textContent += 1">保存</button>
    <div id="mask" class="loading-mask" style="position:fixed;inset:0;background:#0003">加载中</div>
    <script>setTimeout(() => mask.remove(), 1200)</script>`,
};

let site: Site;
beforeAll(async () => {
  // Handlers that append to the title or the log reveal a second press: 'x' would become 'xx'. The
  // dialog opens 300 ms after its button is pressed and closes 600 ms after it is confirmed, so a
  // step that doesn't wait comes too early. /endless announces 1000 bytes for a body of one, which
  // keeps /loading from finishing. /cities adds its second option 1500 ms after the province
  // changes.
  site = await startSite({
    '/form': form,
    ...difficulties,
    '/covered': `<button id="save" style="margin-top:2000px" onclick="document.title = 'clicked'">保存</button>
      <div style="position:fixed;inset:0;background:#fff">广告</div>`,
    '/masked': `<button onclick="document.title = 'clicked'">保存</button><div style="position:fixed;inset:0"></div>`,
    '/blurred': `<p>更多</p><div style="pointer-events:none"><button onclick="document.title = 'clicked'">保存</button></div>`,
    '/twins': '<button>保存</button><button>保存</button>',
    '/dialog': `<button onclick="setTimeout(() => box.hidden = false, 300)">删除</button>
      <div id="box" role="dialog" hidden style="position:fixed;top:50px;left:50px;width:300px;height:100px;background:#eee">确定删除？
      <button onclick="document.title += 'x'; setTimeout(() => box.hidden = true, 600)">确定</button></div><script>document.title = ''</script>`,
    '/stays': `<div id="box" role="dialog" style="position:fixed;top:50px;left:50px;width:300px;height:100px;background:#eee">提交？
      <button onclick="document.title += 'x'">确定</button></div><script>document.title = 't'</script>`,
    '/loading': '<p id="log"></p><button onclick="log.textContent += 1">保存</button><img src="/endless">',
    '/endless': { body: 'x', headers: { 'content-type': 'image/png', 'content-length': '1000' } },
    '/frame': '<iframe src="/dialog" width="700" height="400"></iframe>',
    '/cities': `<select id="province" onchange="setTimeout(() => city.add(new Option('杭州')), 1500)"><option>请选择<option>浙江</select>
      <select id="city"><option>请选择</select>`,
    '/asks': `<button onclick="if (confirm('确定删除？')) document.title += 'x'">删除</button>`,
    '/link': '<a href="/form">去登录</a>',
  });
});
afterAll(() => site.close());
const setup = setUpRunner();
vi.setConfig({ testTimeout: 600_000 }); // several runs share the processor

test.concurrent('a recorded form is filled in and sent, and every step is reported', async () => {
  const { run, browser, stages } = await setup.open('about:blank');
  // The placeholders in double braces are filled from `params`, in the address as well as in the
  // typed value and the expected text.
  const result = await run(
    [
      { id: 'open', action: 'navigate', url: '{{site}}/form' },
      { id: 'name', action: 'input', locator: { placeholder: '账号' }, value: '{{who}}' },
      { id: 'city', action: 'select', locator: { css: '#city' }, value: '上海' },
      { id: 'agree', action: 'check', locator: { css: '#agree' } },
      { id: 'go', action: 'click', locator: { text: '提交', tag: 'button' } },
      { id: 'seen', action: 'verify', expectText: '张三/上海/true' },
    ],
    {},
    { params: { site: site.origin, who: '张三' }, meta: { name: '填表' } },
  );
  expect(result).toMatchObject({ ok: true, status: 'success', name: '填表', executionDevice: { id: 'device-1', name: '当前设备' } });
  expect(await browser.see('done.textContent')).toBe('张三/上海/true');
  // Besides success, this asserts the order of the steps and that each one took the fast path.
  expect(result.runTrace.map(({ stepId, ok, path }) => [stepId, ok, path])).toEqual(
    ['open', 'name', 'city', 'agree', 'go', 'seen'].map(id => [id, true, 'fast']),
  );
  expect(stages().filter(stage => stage === 'trace-entry')).toHaveLength(6);
  expect([stages()[0], stages().at(-1)]).toEqual(['start', 'done']);
});

// The log grows by one character per press, so '1' means exactly one. /slow adds its button after
// 900 ms. /rerenders replaces the button six times, 150 ms apart and 20 px further right each
// time, so an element found early may be gone when it is pressed. /mask covers the button for 1200
// ms.
test.concurrent.each(Object.keys(difficulties))('%s: the button is clicked once, when the page is ready', async path => {
  const { run, browser } = await setup.open(site.origin + path);
  expect((await run([{ id: 'save', action: 'click', locator: { text: '保存' } }])).runTrace).toMatchObject([
    { ok: true, matchedText: '保存' },
  ]);
  expect(await browser.see('log.textContent')).toBe('1');
});

// Each row gives a page, the fields that differ from a plain click on 保存, and the failure
// expected. A `waitForMs` of 1000 bounds the search for a target that won't become usable. The
// cast of 'dance' only gets an unknown action past the type checker.
test.concurrent.each<[string, string, Partial<BrowserSkillStep>, Record<string, unknown>]>([
  [
    'a covered target is not clicked',
    '/covered',
    { locator: { css: '#save' }, waitForMs: 1000 },
    { reason: 'occluded', error: '未能完成「点击」：它被其他内容挡住了' },
  ],
  [
    'a target under a mask that stays is told as covered',
    '/masked',
    { waitForMs: 1000 },
    { reason: 'miss', error: '未能完成「点击「保存」」：它被其他内容挡住了' },
  ],
  [
    'a target that takes no press isn’t clicked, even if it could be an entry of a menu',
    '/blurred',
    { ui: { ancestors: [{ text: '更多' }] } as UiSnapshot, waitForMs: 1000 },
    { reason: 'occluded', error: '未能完成「点击「保存」」：它被其他内容挡住了' },
  ],
  [
    'two equal targets are ambiguous',
    '/twins',
    {},
    { reason: 'ambiguous', error: '定位到 2 个“点击「保存」”候选元素，请配置元素匹配方式' },
  ],
  [
    'a missing dialog is named',
    '/twins',
    { locator: { text: '保存', scope: 'dialog' }, waitForMs: 1000 },
    { error: '等不到弹窗出现（上一步可能没成功打开弹窗）' },
  ],
  [
    'a sign-in page is given as the reason',
    '/form',
    { locator: { text: '保存' }, waitForMs: 1000 },
    { reason: 'miss', error: '未能完成「点击「保存」」：当前网页需要登录' },
  ],
  [
    'a sign-in page is given as the reason for a missing dialog',
    '/form',
    { locator: { text: '保存', scope: 'dialog' }, waitForMs: 1000 },
    { reason: 'miss', error: '当前网页需要登录' },
  ],
  ['containers are not for the executor', '/twins', { action: 'dance' as 'click' }, { error: '不支持的确定性步骤类型：dance' }],
])('%s', async (_behaviour, path, step, failure) => {
  const { run, browser } = await setup.open(site.origin + path);
  const result = await run([{ id: 'save', action: 'click', locator: { text: '保存' }, ...step }]);
  // The same message must reach both the result of the run and the entry of the step.
  expect(result).toMatchObject({ ok: false, status: 'failed', error: failure.error, runTrace: [{ ok: false, ...failure }] });
  // The buttons of /covered, /masked and /blurred set this title when pressed, so it tells whether
  // a press got through although the step reported a failure.
  expect(await browser.see('document.title')).not.toBe('clicked');
});

test.concurrent('a page that failed to load is given as the reason for a missing target', async () => {
  const { run, browser } = await setup.open(`${site.origin}/twins`);
  // The page did load; the failure is put on it by a call, so no real timeout is needed. The code
  // ERR_TIMED_OUT must come out as words for the user: 网站没有响应.
  await browser.see(pageCall('showLoadFailure', { url: site.origin, reason: 'ERR_TIMED_OUT' }));
  const { error } = await run([{ id: 'save', action: 'click', locator: { text: '保存' }, waitForMs: 1000 }]);
  expect(error).toBe('未能完成「点击「保存」」：网页没有打开，网站没有响应');
});

test.concurrent('a step in a dialog waits for it to open, and the last one waits for it to close', async () => {
  const { run, browser } = await setup.open(`${site.origin}/dialog`);
  const result = await run([
    { id: 'delete', action: 'click', locator: { text: '删除' } },
    { id: 'sure', action: 'click', locator: { text: '确定', scope: 'dialog' } },
  ]);
  expect(result).toMatchObject({ ok: true });
  // Read once, with no polling: the box is hidden only if the run itself waited for the dialog to
  // close before it ended.
  expect(await browser.see('[document.title, box.hidden]')).toEqual(['x', true]);
});

test.concurrent('a step in a frame waits too, and the frame’s texts count as page text', async () => {
  const { run, browser } = await setup.open(`${site.origin}/frame`);
  // Only the clicks carry the frame. `waitFor` and `verify` name no frame, yet must find the
  // question that stands inside it, and later notice that it has gone.
  const frame = { inFrame: true, frameUrl: `${site.origin}/dialog` };
  const result = await run([
    { id: 'delete', action: 'click', locator: { text: '删除', ...frame } },
    { id: 'seen', action: 'waitFor', condition: { text: '确定删除？' }, timeoutMs: 3000 },
    { id: 'sure', action: 'click', locator: { text: '确定', scope: 'dialog', ...frame } },
    { id: 'gone', action: 'verify', assertion: 'textNotContains', expectText: '确定删除？' },
  ]);
  expect(result).toMatchObject({ ok: true });
  expect(await browser.see('[frames[0].document.title, frames[0].box.hidden]')).toEqual(['x', true]);
});

test.concurrent('a dialog that stays open after its button is clicked is neither submitted again nor handed to the agent', async () => {
  // Collects what is handed to the agent; it has to stay empty.
  const asked: string[] = [];
  const agent = {
    runTask: async (task: string) => asked.push(task),
    stopTask: () => true,
    isMainWindowProgressVisible: () => false,
    migrateToWebContents() {},
  };
  const { run, browser } = await setup.open(`${site.origin}/stays`, { createAgent: () => agent });
  // Both ways to go on after a failure are open here, two retries and the agent. Neither may be
  // used once the button has been pressed, since the first press may already have submitted
  // something.
  const result = await run([
    { id: 'sure', action: 'click', locator: { text: '确定', scope: 'dialog' }, waitForMs: 1000, retryCount: 2, failurePolicy: 'ai' },
  ]);
  expect(result.runTrace).toMatchObject([{ ok: false, reason: 'dialog-result-timeout', attempts: 1 }]);
  // The title starts as 't', so 'tx' is a single press; a retry would have made it 'txx'.
  expect([await browser.see('document.title'), asked]).toEqual(['tx', []]);
});

// Uses the `expect` of the test's own context, which ties the polling below to this test while
// others run at the same time.
test.concurrent('steps run on a page that never finishes loading', async ({ expect }) => {
  const { run, browser } = await setup.open(`${site.origin}/twins`);
  // The address is changed by a script, as nothing here can wait for the load to end. The trailing
  // 0 makes the script return a plain value.
  await browser.see(`location.href = '/loading'; 0`);
  // Without this wait the step could still meet /twins, whose two equal buttons would make it
  // ambiguous.
  await expect.poll(() => browser.page().mainFrame.url).toBe(`${site.origin}/loading`);
  expect((await run([{ id: 'save', action: 'click', locator: { text: '保存' } }])).ok).toBe(true);
  // Asks the frame directly, while the image of the page is still pending.
  expect(await browser.page().mainFrame.executeJavaScript('log.textContent')).toBe('1');
});

test.concurrent('a click after which the site asks a question is not repeated', async () => {
  const { run } = await setup.open(`${site.origin}/asks`);
  // Two retries are allowed, yet `attempts` must be 1: the press did reach the site, and repeating
  // it would raise the question again.
  const remove: BrowserSkillStep = { id: 'remove', action: 'click', locator: { text: '删除' }, retryCount: 2 };
  const result = await run([remove], { captureSnapshots: false, domSnapshotPolicy: 'off' });
  expect(result.runTrace).toMatchObject([{ reason: 'refused', attempts: 1, error: expect.stringContaining('“确定删除？”') }]);
});

test.concurrent('an option that depends on another field is waited for', async () => {
  const { run, browser } = await setup.open(`${site.origin}/cities`);
  const choose = (id: string, optionText: string): BrowserSkillStep => ({ id, action: 'select', locator: { css: `#${id}` }, optionText });
  // 杭州 appears only 1500 ms after the province is chosen, so the second step has to wait for it.
  // 宁波 never appears, and the third step gives up after its 1000 ms.
  const result = await run([choose('province', '浙江'), choose('city', '杭州'), { ...choose('city', '宁波'), waitForMs: 1000 }]);
  expect(result.runTrace).toMatchObject([{ ok: true }, { ok: true, matchedText: '杭州' }, { ok: false, reason: 'action-mismatch' }]);
  // The failed third step must leave the earlier choice in place.
  expect(await browser.see('city.value')).toBe('杭州');
});

test.concurrent('a link is followed to its end, and the recorded address is not opened again', async () => {
  const { run } = await setup.open(`${site.origin}/link`);
  // The click already leads to /form. The navigation recorded after it is marked as an effect of
  // that click, so it only has to observe the arrival, even though its address ends in ?old.
  const result = await run([
    { id: 'go', action: 'click', locator: { text: '去登录' } },
    { id: 'there', action: 'navigate', url: `${site.origin}/form?old`, navigationEffect: true },
    { id: 'name', action: 'input', locator: { placeholder: '账号' }, value: 'a' },
  ]);
  expect(result.runTrace).toMatchObject([{ ok: true }, { path: 'effect', navigationObserved: true }, { ok: true }]);
  // The list of requests belongs to the shared site and includes those of other tests; the ending
  // ?old occurs in this test alone.
  expect(site.requests).not.toContain('GET /form?old');
});

test.concurrent('a secret is typed, but appears in no event or result', async () => {
  const { run, browser, events } = await setup.open(`${site.origin}/form`);
  // The secret takes four routes: typed into a field, copied to a variable that isn't declared
  // secret, compared with that copy, and used as the text of a target that can't be found, whose
  // failure might quote it.
  const result = await run(
    [
      { id: 'pin', action: 'input', locator: { placeholder: '密码' }, value: '{{pin}}' },
      { id: 'copy', action: 'assign', variable: 'note', sourceType: 'variable', sourceVariable: 'pin' },
      { id: 'same', action: 'verify', assertion: 'variableEquals', variable: 'note', expectedValue: '{{pin}}' },
      { id: 'lost', action: 'click', locator: { text: '{{pin}}' }, waitForMs: 1000 },
    ],
    {},
    { params: { pin: 'hunter-2', note: '' }, meta: { paramDefinitions: { pin: { secret: true } } } },
  );
  expect(await browser.see(`document.querySelector('#pin').value`)).toBe('hunter-2');
  // The copy in `note` is masked too, so hiding goes by the value and not by the name of the
  // variable.
  expect(result.runTrace).toMatchObject([
    { ok: true },
    { valuePreview: '"••••••"' },
    { ok: true, evidence: ['note="••••••"'] },
    { ok: false },
  ]);
  // Searches everything that was reported, as one string, so a leak in an unexpected field is
  // found as well.
  expect(JSON.stringify([events, result])).not.toContain('hunter-2');
});

test.concurrent('the secret of a batch row stays hidden in the rows after it', async () => {
  const { run, events } = await setup.open(`${site.origin}/form`);
  // The second row repeats the first row's pin under `old`, a field that isn't declared secret.
  // Secrets learned from one row must therefore stay known for the next.
  const batchRows = [{ pin: 'hunter-1' }, { pin: 'hunter-2', old: 'hunter-1' }];
  const copy: BrowserSkillStep = { id: 'copy', action: 'assign', variable: 'note', value: '{{old}}' };
  const result = await run(
    [copy],
    {},
    { params: { note: '' }, runtime: { batchRows }, meta: { paramDefinitions: { pin: { secret: true } } } },
  );
  // The trace has one entry per row, and nothing is asked of the first, which has no `old`. The
  // preview in the second must be masked.
  expect(result).toMatchObject({ ok: true, runTrace: [{}, { valuePreview: '"••••••"' }] });
  expect(JSON.stringify([events, result])).not.toContain('hunter-');
});

test.concurrent('a batch that couldn’t tell after a crash which rows are done doesn’t start; a single run does', async () => {
  const userDataDir = mkdtempSync(join(setup.folder, 'full-'));
  writeFileSync(join(userDataDir, 'browser-skill-running'), ''); // its folder can't be made
  // Real records instead of the default ones, with their journal folder blocked by the file above.
  const records = createRunRecords({ userDataDir, workspaceRoot: () => userDataDir, log() {} });
  const { run, browser } = await setup.open(`${site.origin}/form`, { records });
  const save: BrowserSkillStep[] = [{ id: 'go', action: 'click', locator: { text: '提交' } }];
  // A batch relies on the journal to know which rows are done, so it must refuse to start without
  // one. The message carries the cause in brackets.
  expect(await run(save, {}, { runtime: { batchRows: [{ who: '甲' }] } })).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^无法保存执行进度（.+），批量执行没有开始$/),
  });
  // Still empty: the refusal came before the first row pressed the button.
  expect(await browser.see('done.textContent')).toBe('');
  // The same records and the same blocked folder don't stop a run without rows.
  expect(await run(save)).toMatchObject({ ok: true });
});

test.concurrent('an unnecessary step is skipped, with the reason', async () => {
  const { run, browser } = await setup.open(`${site.origin}/form`);
  const lock = vi.spyOn(browser.facade, 'lockFitWidth');
  const box = { css: '#agree', toggle: true };
  // The box is unticked when the page loads, so wanting it unticked is already met. Typing into it
  // makes no sense and is skipped rather than failed. `more` and `last` miss their targets but are
  // optional, and `last` brings its own reason. `go` must still run between them.
  const result = await run(
    [
      { id: 'done', action: 'click', locator: { ...box, wantChecked: false } },
      { id: 'wrong', action: 'input', locator: box, value: 'x' },
      { id: 'more', action: 'click', locator: { text: '更多' }, optional: true, waitForMs: 1000 },
      { id: 'off', action: 'script', enabled: false },
      { id: 'go', action: 'click', locator: { text: '{{button}}' } },
      { id: 'last', action: 'click', locator: { text: '收起' }, optional: true, optionalReason: 'folded', waitForMs: 1000 },
    ],
    {},
    { params: { button: '提交' }, meta: { recordedViewportWidth: 1440 } },
  );
  // A step that wasn't skipped yields undefined, which only `go` does.
  expect(result.runTrace.map(({ skipped, reason }) => skipped && reason)).toEqual([
    'already-in-target-state',
    'invalid-input-on-toggle',
    'optional',
    'disabled',
    undefined,
    'folded',
  ]);
  // The width is set once for the whole run, not for each step: first to the recorded 1440, and
  // finally to 0.
  expect(lock.mock.calls).toEqual([[1440], [0]]);
});

test.concurrent('an optional step that misses fails the run when what it should reveal is missing too', async () => {
  const { run } = await setup.open(`${site.origin}/form`);
  const result = await run([
    { id: 'more', action: 'click', locator: { text: '更多' }, optional: true, waitForMs: 1000 },
    { id: 'hidden', action: 'click', locator: { text: '高级选项' }, waitForMs: 1000 },
  ]);
  // A missed optional step is normally skipped, but here the next target is missing as well, so
  // the miss counts as the cause. The array must match in length too: the run ends with this one
  // entry.
  expect(result.runTrace).toMatchObject([{ ok: false, reason: 'miss' }]);
});

test('on a site that is down, nothing succeeds', async () => {
  // Listening on port 0 obtains a free port from the system. Closing it again leaves an address
  // where nobody answers.
  const port = createServer();
  await new Promise<void>(done => port.listen(0, '127.0.0.1', done));
  const { port: number } = port.address() as { port: number };
  await new Promise(done => port.close(done));
  const { run, browser } = await setup.open('about:blank');
  // The load is bound to fail and its rejection is swallowed, so the steps begin on a page that
  // didn't open.
  await browser
    .page()
    .loadURL(`http://127.0.0.1:${number}/`)
    .catch(() => {});
  const locator = { css: 'p' };
  const condition = { locator, operator: 'notExists' };
  // Several of these would hold trivially on a page without content: `notExists`,
  // `elementNotExists`, `textNotContains` and a field that isn't required. None may pass, because
  // the absence of something proves nothing if the site never answered.
  const steps: Partial<BrowserSkillStep>[] = [
    { action: 'navigate', url: `http://127.0.0.1:${number}/` },
    { action: 'tab', command: 'new', url: `http://127.0.0.1:${number}/` },
    { action: 'browser' },
    { action: 'scroll' },
    { action: 'key' },
    { action: 'visualClick', point: { x: 5, y: 5 } },
    { action: 'extractRecord', fields: [{ name: '姓名', locator, required: false }] },
    { action: 'extract', sourceMode: 'page' },
    { action: 'extract', intent: '余额' },
    { action: 'waitFor', condition, timeoutMs: 100 },
    { action: 'if', condition, body: [] },
    { action: 'verify', assertion: 'elementNotExists', locator, timeoutMs: 500 },
    { action: 'verify', assertion: 'textNotContains', expectText: '错误', timeoutMs: 500 },
  ];
  // The policy 'continue' lets the run go past each failure, so every step gets its turn. Ids come
  // from the position in the list.
  const { runTrace } = await run(steps.map((step, at) => ({ id: `s${at}`, failurePolicy: 'continue', ...step }) as BrowserSkillStep));
  // Comparing the names of the actions, rather than a count, shows in a failing test which step
  // succeeded.
  expect(runTrace.filter(({ ok }) => ok).map(({ action }) => action)).toEqual([]);
});
