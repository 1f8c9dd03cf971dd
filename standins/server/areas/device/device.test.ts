/*
 * Checks the device area against a real server that runs only this area, with a temporary data
 * folder. The first two tests go through HTTP, a WebSocket that plays the device, and the
 * operator's page. The others call `answerByRules` and `completeChat` directly, with scripted
 * messages, pages or a local model server. The tests share one server, so devices and codes bound
 * by one test are still there in the next; distinct client ids keep them apart.
 */
import { mkdtempSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect } from 'vitest';
import { WebSocket } from 'ws';
import type { AgentHistoryEntry, LoopOptions } from '../../../../tendril/types';
import { buildUserPrompt } from '../../../../tendril/userPrompt';
import { test } from '../../../../tests/support/page';
import { company } from '../../company';
import { startServer } from '../../index';
import type { Reply } from '../../kit';
import { deviceHub } from './hub';
import { device } from './index';
import { completeChat } from './model';
import { answerByRules } from './rules';

let server: Awaited<ReturnType<typeof startServer>>;
beforeAll(async () => {
  // Port 0 lets the system choose a free port, so URLs have to be built from `server.origin`.
  server = await startServer({ data: mkdtempSync(join(tmpdir(), 'server-')), port: 0, areas: [device] });
});
afterAll(() => server.close());

const post = (path: string, token: string, body: unknown) =>
  fetch(`${server.origin}/api/desktop-agent${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  });

/**
 * The number selects the account, while the team is the first one in each case. Two numbers
 * therefore give two users of the same team.
 */
const signIn = (number: number) => {
  const people = company(server.kit);
  return people.signIn(people.accounts[number].id, people.teams[0].id).token;
};

/** A bound device whose responses the test scripts. */
async function connect(clientId: string) {
  const { deviceToken, deviceId } = await (await post('/binding/self', signIn(0), { clientId, deviceName: '测试电脑' })).json();
  // Only the first `http` is replaced, so an `https` origin would correctly become `wss`.
  const socket = new WebSocket(`${server.origin.replace('http', 'ws')}/api/desktop-agent/ws?token=${deviceToken}`);
  const received: Record<string, unknown>[] = [];
  // The listener is added before the connection opens, so the `welcome` frame that the server
  // sends on attaching is recorded too.
  socket.on('message', data => received.push(JSON.parse(String(data))));
  await new Promise(done => socket.once('open', done));
  return { socket, received, deviceToken, deviceId, say: (message: unknown) => socket.send(JSON.stringify(message)) };
}

test('an operator confirms a code, sends a task and sees what comes back', async ({ page }) => {
  const { binding } = await (await post('/binding', '', { deviceName: '客厅电脑' })).json();
  // Both codes have the same name and an empty platform, so the hub takes them for one computer.
  await post('/binding', '', { deviceName: '客厅电脑' }); // the device's page has reloaded
  await page.goto(`${server.origin}/operator`);
  // Only the newer code is listed. With two matching buttons Playwright would refuse to click.
  await page.getByRole('button', { name: '确认绑定' }).click();
  await page.getByText('离线').waitFor();
  // This asks for the first code, although the operator confirmed the second: confirming one code
  // also confirms the other open codes of that computer.
  const confirmed = await (await fetch(`${server.origin}/api/desktop-agent/binding/${binding.id}`)).json();
  expect(confirmed.binding).toMatchObject({ status: 'confirmed', deviceToken: expect.any(String) });

  // This is a second device, bound by an account instead of a code. The one that was confirmed
  // above never connects and stays offline.
  const { received, say } = await connect('operator-test');
  await page.getByText('测试电脑', { exact: true }).click();
  await page.getByLabel('任务').fill('列出文件夹');
  await page.keyboard.press('Enter');
  await expect.poll(() => received.at(-1)).toMatchObject({ type: 'execute', task: '列出文件夹' });
  // The id is kept because the next task replaces the last received message, while the first task
  // is still running.
  const taskId = received.at(-1)?.taskId;
  await page.getByLabel('任务').fill('写文件');
  await page.keyboard.press('Enter');
  await expect.poll(() => received.at(-1)).toMatchObject({ task: '写文件' });
  // The error ends only the second task. The stop button must therefore send the id of the first
  // one, which has no response yet.
  say({ type: 'error', taskId: received.at(-1)?.taskId, message: '正忙' });
  await page.getByText('✗ 正忙').waitFor();
  await page.getByRole('button', { name: '停止', exact: true }).click();
  await expect.poll(() => received.at(-1)).toEqual({ type: 'stop', taskId });
  // Two pieces of one text stream have to appear as a single line, which is checked below as
  // 正在看文件夹.
  say({ type: 'progress', taskId, event: { stream: 'text', text: '正在' } });
  say({ type: 'progress', taskId, event: { stream: 'text', text: '看文件夹' } });
  say({ type: 'result', taskId, success: true, data: '有三个文件' });
  // The same result is sent twice on purpose: the hub must log the second one as repeated and
  // leave the task as it is.
  say({ type: 'result', taskId, success: true, data: '有三个文件' });
  await page.getByText('正在看文件夹').waitFor();
  await page.getByText('有三个文件（重复，只计一次）').waitFor();
  // The two are the task that failed and the task that succeeded. The repeated result adds
  // nothing.
  await page.getByText('已完成 2 项').waitFor();
});

test('a computer that is rebound to another user gets a new token, and the connection of the old token is closed', async () => {
  const { socket, deviceToken } = await connect('shared');
  // The listener is set before the rebinding, which closes the socket. The promise resolves to the
  // close code, the first argument of the event.
  const closed = new Promise(done => socket.once('close', done));
  const next = await (await post('/binding/self', signIn(1), { clientId: 'shared' })).json();
  expect(next.deviceToken).not.toBe(deviceToken);
  expect(await closed).toBe(4001);
  // The old token belongs to no device any more, so the call is refused before a model or the
  // rules are asked.
  expect((await post('/llm-proxy/v1/chat/completions', deviceToken, {})).status).toBe(401);
  expect(deviceHub(server.kit).devices.filter(entry => entry.clientId === 'shared')).toHaveLength(1);
});

/**
 * Only the names that end in `_file` declare parameters, and `read_file` gets the same two as
 * `write_file`. The rows below show which arguments the rules fill in.
 */
const tools = ['list_dir', 'write_file', 'read_file', 'run_terminal_command', 'qiwu-computer-use__screenshot'].map(name => ({
  function: { name, parameters: { properties: name.endsWith('_file') ? { file_path: {}, content: {} } : {} } },
}));

test.for([
  ['列出文件夹 ~/Documents', 'list_dir', { path: '~/Documents' }],
  ['写一个文件 报告.txt，内容是「你好」', 'write_file', { file_path: '报告.txt', content: '你好' }],
  ['看看 notes/a.md 里写了什么', 'read_file', { file_path: 'notes/a.md' }],
  ['运行 `sleep 30`', 'run_terminal_command', { command: 'sleep 30' }],
  ['截一张图，截图给我看', 'qiwu-computer-use__screenshot', {}],
] as const)('without a model "%s" calls %s', ([wish, name, input]) => {
  // An answer without a tool call becomes `[undefined, {}]`, so the test fails with a readable
  // difference instead of an exception.
  const [call] = answerByRules([{ role: 'user', content: wish }], tools).tool_calls ?? [];
  expect([call?.function.name, JSON.parse(call?.function.arguments ?? '{}')]).toEqual([name, input]);
});

test('without a model several requests are carried out in order, then reported', () => {
  const messages = [{ role: 'user', content: '写一个文件 a.txt，内容是「你好」，然后列出文件夹' }];
  const used = [];
  // Nothing but the growing list of messages passes from one round to the next, so the rules must
  // work out from it which request is due.
  for (;;) {
    const answer = answerByRules(messages, tools);
    if (!answer.tool_calls) {
      // The report quotes the result of listing the folder, 结果 2, but not that of writing the
      // file, 结果 1.
      expect([used, answer.content]).toEqual([['write_file', 'list_dir'], '文件“a.txt”已经写好。\n\n文件夹里有：\n\n结果 2']);
      break;
    }
    used.push(answer.tool_calls[0].function.name);
    messages.push({ role: 'assistant', content: '' }, { role: 'tool', content: `结果 ${used.length}` });
  }
});

/** The actions that the in-page agent takes on the given pages, in order. Each page starts with an empty history. */
async function actOnPages(task: string, pages: [title: string, content: string, steps: number][]) {
  const actions = [];
  for (const [number, [title, content, steps]] of pages.entries()) {
    const history: AgentHistoryEntry[] = [];
    const state = { url: '', header: `Current Page: [${title}](http://shop/)\n\n[Start of page]`, content, footer: '[End of page]' };
    // The first page has number 0 and gets the bare task. Later pages get the added instruction to
    // continue the task on the page that is now open.
    const request = number ? `${task}\n\n页面刚刚打开或切换到了新的标签页。请从当前页面继续完成原任务，不要重复已经完成的操作。` : task;
    // The number of steps is fixed by the test and a `done` action doesn't end the loop, so the
    // steps of a row must add up to its expected actions.
    for (let step = 0; step < steps; step++) {
      const prompt = await buildUserPrompt({} as LoopOptions, { task: request, history, maxSteps: 9, page: state });
      // The rules see the page and the earlier steps only through this one prompt, which is
      // rebuilt for every step.
      const [call] = answerByRules([{ role: 'user', content: prompt }], [{ function: { name: 'AgentOutput' } }]).tool_calls!;
      const { next_goal, action } = JSON.parse(call.function.arguments);
      actions.push(action);
      // Each action is reported as having worked. Whether it had an effect can only be seen from
      // the page text.
      history.push({ type: 'step', reflection: { next_goal }, action: { output: 'ok' } } as AgentHistoryEntry);
    }
  }
  return actions;
}
const clicks = (index: number) => ({ click_element_by_index: { index } });
const ends = (text: string, success = true) => ({ done: { text, success } });

const form = '[0]<a >首页 />\n[1]<input placeholder=手机号 />\n*[2]<button type=submit>登录 />';
/**
 * Prices stand either on the line after a link or inside a link whose text is broken over two
 * lines. The lowest of 35.00, 28.50 and 128 is 28.50, so a click on index 2 is expected.
 */
const list = '[0]<a >首页 />\n[1]<a >绿茶 />\n¥35.00\n[2]<a target=_blank>红茶 />\n¥28.50\n[3]<a >茶具\n套装 ¥128 />';
/**
 * When this page is shown for two steps, its text doesn't change after the click on index 1, so
 * the second step has to report a failure.
 */
const article = '[0]<a >购物车 (0) />\n红茶\n价格 ¥28.50\n[1]<button >加入购物车 />';
const buy = '打开这家店，找到最便宜的一种，放进购物车';

// A row holds the task, the pages with their title, content and number of steps, and the expected
// actions. Where 首页 is clicked before 退出, the second page starts without history, so the rules
// look for 首页 again and report that as missing.
test.for([
  [
    '在「手机号」输入「138」，点击「登录」',
    [['登录', form, 3]],
    [{ input_text: { index: 1, text: '138' } }, clicks(2), ends('已经完成：在「手机号」输入「138」，点击「登录」')],
  ],
  ['点击「退出」', [['登录', form, 1]], [ends('页面上没有找到“退出”。', false)]],
  [
    '在「手机号」输入「138」，点击「登录」',
    [
      ['登录', form, 2],
      ['订单', '没有订单', 1],
    ],
    [{ input_text: { index: 1, text: '138' } }, clicks(2), ends('已经完成：在「手机号」输入「138」，点击「登录」。现在的页面是“订单”。')],
  ],
  [
    '点击「首页」，点击「退出」',
    [
      ['登录', form, 1],
      ['首页', '欢迎', 1],
    ],
    [clicks(0), ends('页面上没有找到“首页”。', false)],
  ],
  [
    buy,
    [
      ['茶铺', '欢迎光临\n[0]<a >进入商店 />', 1],
      ['全部商品', list, 1],
      ['红茶', article, 1],
      ['购物车', '红茶 ¥28.50\n[0]<button >去结算 />', 1],
    ],
    [clicks(0), clicks(2), clicks(1), ends('已经放进购物车。购物车里有：红茶 ¥28.50')],
  ],
  [buy, [['红茶', article, 2]], [clicks(1), ends('点击了“加入购物车”，但页面没有显示商品已经在购物车里。', false)]],
  [buy, [['新闻', '今天天气晴', 1]], [ends('页面“新闻”上没有找到商品和价格。', false)]],
] as [string, [string, string, number][], unknown[]][])(
  'without a model the in-page agent carries out "%s" by what the pages show (%#)',
  async ([task, pages, actions]) => {
    expect(await actOnPages(task, pages)).toEqual(actions);
  },
);

test('with a model configured every question is forwarded to it, and the reply is streamed back', async () => {
  const asked: Record<string, unknown>[] = [];
  const model = createServer(async (request, response) => {
    let body = '';
    for await (const piece of request) body += piece;
    asked.push({ path: request.url, key: request.headers.authorization, ...JSON.parse(body) });
    response.writeHead(200, { 'content-type': 'text/event-stream' }).end('data: {"choices":[]}\n\n');
  });
  await new Promise<void>(done => model.listen(0, '127.0.0.1', done));
  const url = `http://127.0.0.1:${(model.address() as AddressInfo).port}/v1/chat/completions`;
  const request = { model: 'qiwu-desktop', messages: [{ role: 'user', content: '你好' }], stream: true, enable_thinking: false };
  // Passing the settings replaces the default from `modelSettings()`, so the result doesn't depend
  // on how the machine is configured.
  const reply = (await completeChat(request, new AbortController().signal, { url, key: 'k', model: 'm' })) as Reply;
  let text = '';
  for await (const piece of reply.body as AsyncIterable<Buffer>) text += Buffer.from(piece);
  expect(text).toBe('data: {"choices":[]}\n\n');
  // The configured model name has replaced the one in the request, and `enable_thinking` is gone
  // because it isn't among the forwarded options.
  expect(asked).toEqual([
    { path: '/v1/chat/completions', key: 'Bearer k', model: 'm', stream: true, messages: [{ role: 'user', content: '你好' }] },
  ]);
  model.close();
});
