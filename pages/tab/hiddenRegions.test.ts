/*
 * Runs the picker in a real page whose bridge calls end in two functions of the test. `kept` plays
 * the main process: each update is written to it and each query is answered from it, so the choice
 * outlives the reload in the middle of the test. The expected messages build on each other in
 * order, which is why later checks skip the first three.
 */
import { join } from 'node:path';
import { expect } from 'vitest';
import type { HideRegionSelection } from '../../common/bridge/browser';
import { bundleModule } from '../../tests/support/bundle';
import { test } from '../../tests/support/page';

test('regions are chosen on the page, which sees no click, and stay chosen on the next one', async ({ page }) => {
  const kept = { active: true, selections: [{ selector: '#gone', note: '' }] as HideRegionSelection[] };
  const messages: string[] = [];
  await page.exposeFunction('ask', () => kept);
  await page.exposeFunction('tell', (what: string, selections?: HideRegionSelection[]) => {
    messages.push(what);
    if (selections) kept.selections = selections;
  });
  await page.route('http://page.test/**', route =>
    route.fulfill({
      contentType: 'text/html; charset=utf-8',
      body: `<body style="margin:0"><nav id=site><a href="/away">首页</a> <a href="/away">产品</a></nav><main>正文</main>
        <iframe srcdoc="<button onclick='parent.framed = true'>在内</button>"></iframe><script>addEventListener('click', () => { clicked = true })</script>`,
    }),
  );
  // An init script runs in each new document before the page's own scripts, so the picker's
  // listeners are on the window first and can stop a click before the page's listener sets
  // `clicked`. It runs in the iframe too, where the picker returns at once.
  await page.addInitScript(`${await bundleModule(join(__dirname, 'hiddenRegions.ts'), 'regions')}
    regions.startRegionPicking({ pickQuery: () => ask(), pickUpdate: list => tell('update', list), pickDone: () => tell('done'),
      pickCancel: () => tell('cancel'), onPickToggle: callback => { window.toggle = callback; } });`);
  await page.goto('http://page.test/');
  const hud = page.locator('#__qiwu_pick_hud');
  const layer = page.locator('#__qiwu_pick_layer');
  await expect.poll(() => hud.getByRole('status').innerText()).toBe('点击要隐藏的区域 · 已选 1 处');

  await page.getByRole('link', { name: '产品' }).hover();
  expect(await layer.locator('.tip').innerText()).toMatch(/^nav·首页 产品 · 1280×\d+$/);
  await page.getByRole('link', { name: '产品' }).click();
  // The first click on `main` adds it and the second takes it out again. With the click on the
  // navigation bar, that makes three updates and leaves `main` out of the result.
  await page.locator('main').click();
  await page.locator('main').click();
  await page.mouse.click(600, 700); // the page itself is not a region
  await expect.poll(() => messages).toEqual(['update', 'update', 'update']);
  expect(kept.selections).toEqual([
    { selector: '#gone', note: '' },
    { selector: '#site', note: 'nav·首页 产品' },
  ]);
  expect([page.url(), await page.evaluate('window.clicked')]).toEqual(['http://page.test/', undefined]);
  await page.frameLocator('iframe').getByText('在内').click();
  expect(await page.evaluate('window.framed')).toBe(true);

  await page.reload();
  // Two regions are chosen, but `#gone` matches nothing here, so there is one mark beside a count
  // of 2.
  await expect.poll(() => layer.locator('.mark').count()).toBe(1);
  expect(await hud.getByRole('status').innerText()).toContain('已选 2 处');
  await hud.getByRole('button', { name: '完成' }).click();
  await page.keyboard.press('a');
  await page.keyboard.press('Escape');
  await expect.poll(() => messages.slice(3)).toEqual(['done', 'cancel']);
  // Neither finishing nor cancelling removes the layers; they go when the main process turns
  // picking off.
  await page.evaluate('toggle({ active: false })');
  expect(await page.locator('[id^=__qiwu]').count()).toBe(0);
});
