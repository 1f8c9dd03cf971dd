/*
 * Binds a computer to a user's account and has it carry out tasks sent by the server. The page and
 * the hub take turns: the page obtains a code, the hub confirms it for a member of an enterprise,
 * and the page then polls for the result. The id that the confirmation returns addresses each
 * later task.
 */
import { expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { device } from '../standins/server/areas/device';
import { deviceHub } from '../standins/server/areas/device/hub';
import { launchApp, signInPageOf } from './support/app';
import { openServer } from './support/server';
import { startSite } from './support/site';

declare const qiwu: Qiwu;

test('a computer that is bound by its code carries out a task from the server', async () => {
  const server = await openServer({ areas: [device] });
  const hub = deviceHub(server.kit);
  // Disposed of when the test's scope ends, even after a failure.
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin } });
  const page = await signInPageOf(app);

  const code = (await page.evaluate(() => qiwu.startBinding())).binding.id!;
  const { userId, enterpriseId } = server.people.membershipsOf(server.people.accounts[0].id)[0];
  const { id } = hub.confirmCode(hub.findCode(code)!, userId, enterpriseId);
  expect(await page.evaluate(bindingId => qiwu.pollBinding(bindingId), code)).toMatchObject({ status: 'confirmed' });
  // Polled, as the computer may come online some time after the confirmation.
  await expect
    .poll(() => page.evaluate(() => qiwu.getStatus()))
    .toMatchObject({
      bound: true,
      online: true,
      userDisplayName: server.people.accounts[0].displayName,
    });

  const task = { type: 'execute', task: '写一个文件 你好.txt，然后运行 `cat 你好.txt`', conversationId: 'c' };
  expect(await hub.ask(id, task)).toMatchObject({ success: true, answer: expect.stringContaining('命令的输出') });

  // A browser task runs in its own window and continues across pages and into new tabs.
  const shop = await startSite({
    '/': '<title>茶铺</title><a href="/list">全部商品</a>',
    '/list': '<title>全部商品</title><p><a href="/green">绿茶</a> ¥35</p><p><a href="/black" target="_blank">红茶</a> ¥28.5</p>',
    '/black': '<title>红茶</title><p>¥28.5</p><form action="/basket"><button>加入购物车</button></form>',
    '/basket': '<title>购物车</title><p>红茶 ¥28.5</p>',
  });
  try {
    // The task below names no address, so the shop is opened beforehand.
    await hub.ask(id, { type: 'navigate', url: `${shop.origin}/` });
    // ¥28.5 is less than ¥35, so the way leads through the link that opens a new tab, then the
    // form, to /basket, whose text the answer repeats.
    const buy = { type: 'execute', channel: 'browser', task: '找到最便宜的一种，放进购物车', conversationId: 'b' };
    expect(await hub.ask(id, buy)).toMatchObject({ success: true, answer: '已经放进购物车。购物车里有：红茶 ¥28.5' });
  } finally {
    await shop.close();
  }
});
