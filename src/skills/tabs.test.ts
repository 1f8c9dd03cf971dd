/*
 * Runs a skill against a small local site with two tabs, and checks that each click lands on the
 * tab where it was taught, even if another one is in front.
 */
import { expect, test } from 'vitest';
import type { UiSnapshot } from '../../common/locator';
import { startSite } from '../../tests/support/site';
import { click, open } from './testing/everydaySites';
import { setUpRunner } from './testing/run';

const setup = setUpRunner();

test('a step goes back to the tab on which it was taught', async () => {
  // Both pages have the same button, so only the requested address tells which tab was clicked.
  const page = (name: string) => `<button onclick="fetch('/do/${name}')">保存</button>`;
  const site = await startSite({
    '/': '',
    '/orders': page('orders'),
    '/customers': page('customers'),
    '/do/orders': '',
    '/do/customers': '',
  });
  // The second click was taught with `?page=2`, yet must find the tab opened without it.
  const taughtAt = (path: string) => ({ ui: { url: `${site.origin}${path}` } as UiSnapshot });
  const { run } = await setup.open(`${site.origin}/`);
  const { runTrace } = await run([
    open(`${site.origin}/orders`),
    { id: 'new', action: 'tab', command: 'new', url: `${site.origin}/customers` },
    click('there', '保存', taughtAt('/customers')),
    click('back', '保存', taughtAt('/orders?page=2')),
  ]);
  expect(runTrace.map(({ ok }) => ok)).toEqual([true, true, true, true]);
  // Polls, because a click can finish before its request arrives. The order matters: customers
  // first, then back to orders.
  await expect.poll(() => site.requests.filter(request => request.includes('/do/'))).toEqual(['GET /do/customers', 'GET /do/orders']);
  await site.close();
});
