/*
 * Records a short order in a framed page of bundled components, then replays the compiled steps in
 * a window of their own. The page adds what has been done to an `output` element, which serves
 * twice: the demonstration waits for it after each saved action, and the replay has to end with
 * the same text.
 */
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { bundleModule } from './support/bundle';
import type { Answer } from './support/site';
import { setUpTeachingInApp } from './support/teachInApp';

// Built before the page is opened: that takes long on a busy machine.
const script = bundleModule(join(__dirname, 'support/componentsPage.tsx'), 'components');
const pages: Record<string, () => Answer | Promise<Answer>> = {
  '/office': () => '<!doctype html><title>门户</title><h1>订单</h1><iframe src="/order" style="width:800px;height:600px"></iframe>',
  '/order': () => '<!doctype html><meta charset="utf-8"><body><script src="/order.js"></script>',
  '/order.js': async () => ({ body: await script, headers: { 'content-type': 'text/javascript' } }),
};
/**
 * A path that isn't listed gives `undefined` instead of a page.
 */
const { teach, run } = setUpTeachingInApp(({ url = '' }) => pages[url]?.());

const done = (tab: Page) => tab.frameLocator('iframe').locator('output').textContent();

async function order(tab: Page) {
  const frame = tab.frameLocator('iframe');
  const press = (selector: string, text = '') => frame.locator(selector).filter({ hasText: text }).first().click();
  await press('[role=combobox]');
  await press('[role=option]', '销售');
  // The list has to be out of the document before the next press, which could otherwise meet it
  // while it closes.
  await frame.locator('[role=listbox]').waitFor({ state: 'detached' });
  await press('button', '新建');
  await press('[role=dialog] input');
  await tab.keyboard.type('Acme');
  await press('[role=dialog] button', '保存');
  await expect.poll(() => done(tab)).toBe('销售/Acme;');
  await frame.locator('[role=dialog]').waitFor({ state: 'detached' });
  await press('button', '更多');
  await press('[role=menuitem]', '复制');
  await expect.poll(() => done(tab)).toBe('销售/Acme;复制;');
}

test('a demonstration in a frame full of library components is replayed', async () => {
  const { steps, ...spec } = await teach('/office', order);
  // The added step makes the replay prove its effect: steps that merely ran without an error
  // wouldn't show that both actions arrived, in this order.
  const { runTrace } = await run({ ...spec, steps: [...steps, { id: 'outcome', action: 'verify', expectText: '销售/Acme;复制;' }] });
  // A failed step puts its error in the place of `true`, so the comparison shows which step failed
  // and why.
  expect(runTrace.map(({ stepId, ok, error }) => [stepId, ok || error])).toEqual(
    [...steps.map(({ id }) => id), 'outcome'].map(id => [id, true]),
  );
});
