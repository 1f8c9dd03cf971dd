import { join } from 'node:path';
import { expect, test } from 'vitest';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { bundleModule } from './support/bundle';
import type { Answer } from './support/site';
import { type Person, setUpTeaching } from './support/taughtPages';

const pages: Record<string, () => Answer | Promise<Answer>> = {
  '/office': () => '<!doctype html><title>门户</title><h1>订单</h1><iframe src="/order" style="width:800px;height:600px"></iframe>',
  '/order': () => '<!doctype html><meta charset="utf-8"><body><script src="/order.js"></script>',
  '/order.js': async () => ({
    body: await bundleModule(join(__dirname, 'support/componentsPage.tsx'), 'components'),
    headers: { 'content-type': 'text/javascript' },
  }),
};
const { teach, replay } = setUpTeaching(({ url = '' }) => pages[url]?.());

const done = 'frames[0].document.querySelector("output").textContent';

async function order({ see, press, type }: Person) {
  async function pressOn(selector: string, text = '') {
    await press(`(() => {
      const frame = document.querySelector('iframe');
      const element = [...frame.contentDocument.querySelectorAll('${selector}')].find(one => one.textContent.includes('${text}'));
      if (!element || frame.contentDocument.getAnimations().length) return;
      const [outer, inner] = [frame, element].map(one => one.getBoundingClientRect());
      return { x: outer.x + inner.x + inner.width / 2, y: outer.y + inner.y + inner.height / 2 };
    })()`);
  }

  await pressOn('[role=combobox]');
  await pressOn('[role=option]', '销售');
  await expect.poll(() => see('frames[0].document.querySelector("[role=listbox]")')).toBeNull();
  await pressOn('button', '新建');
  await pressOn('[role=dialog] input');
  type('Acme');
  await pressOn('[role=dialog] button', '保存');
  await expect.poll(() => see(done)).toBe('销售/Acme;');
  await expect.poll(() => see('frames[0].document.querySelector("[role=dialog]")')).toBeNull();
  await pressOn('button', '更多');
  await pressOn('[role=menuitem]', '复制');
  await expect.poll(() => see(done)).toBe('销售/Acme;复制;');
}

test('a demonstration in a frame full of library components is replayed', async () => {
  const { result, see } = await replay(compileRecording(await teach('/office', order)));
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
  expect(await see(done)).toBe('销售/Acme;复制;');
});
