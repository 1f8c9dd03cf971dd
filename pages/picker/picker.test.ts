import { join } from 'node:path';
import type { Page } from 'playwright';
import { describe, expect } from 'vitest';
import type { PickerContext, PickerSelection } from '../../common/browser/elementPicker';
import { bundleModule } from '../../tests/support/bundle';
import { test } from '../../tests/support/page';

type Heard = { mode?: object; selected?: PickerSelection; cancelled?: true };

/** Opens a page with the picker in each frame; `heard` is what the picker's window is told. */
async function openPicker(page: Page, pages: string | Record<string, string>, context: PickerContext = {}) {
  const bodies: Record<string, string> = typeof pages === 'string' ? { '/': pages } : pages;
  await page.route('http://page.test/**', route =>
    route.fulfill({ contentType: 'text/html; charset=utf-8', body: bodies[new URL(route.request().url()).pathname] }),
  );
  const heard: Heard[] = [];
  await page.exposeFunction('tell', (message: Heard) => void heard.push(message));
  // The picker's shadow trees are closed to pages; a test looks into them.
  await page.addInitScript(`const attach = Element.prototype.attachShadow;
    Element.prototype.attachShadow = function (options) { return attach.call(this, { ...options, mode: 'open' }); };
    ${await bundleModule(join(__dirname, 'index.ts'), 'picker')}
    picker.startPicker({
      selected: selected => tell({ selected }), cancel: () => tell({ cancelled: true }), modeChanged: mode => tell({ mode }),
      onSetMode: callback => { window.setMode = callback; },
    }, ${JSON.stringify(context)});`);
  await page.goto('http://page.test/');
  const review = page.locator('#__qiwu_element_picker_review__ section');
  return {
    heard,
    review,
    select: () => page.evaluate('setMode(true)'),
    /** What was picked, once it is told. */
    async result() {
      await expect.poll(() => heard.at(-1)?.selected).toBeTruthy();
      return heard.at(-1)!.selected!;
    },
    /** Presses a button of the review; returns what the review said. */
    async answer(label: string) {
      const text = (await review.innerText()).replace(/\s+/g, ' ');
      await review.getByRole('button', { name: label }).click();
      return text;
    },
  };
}

const page$ = (body: string) => `<!doctype html><body style="margin:8px;font:16px sans-serif">${body}`;
const uploads = page$(
  ['营业执照', '身份证明', '开户许可']
    .map(label => `<div class="form-item" style="height:60px"><label>${label}</label> <button>上传</button></div>`)
    .join(''),
);
const orders = page$(
  `<table><thead><tr><th>订单<th>客户<th>操作</thead><tbody>${['甲', '乙', '丙']
    .map((name, n) => `<tr style="height:50px"><td>A-100${n}<td>客户${name}<td><button>领取</button>`)
    .join('')}</table>`,
);

test('a page is browsed until selecting begins; then a press picks what lies under it and the page sees nothing', async ({ page }) => {
  const body =
    page$(`<button id=a disabled>停用的</button><button id=b><span>图标</span></button><input id=c value=字段><a id=d draggable=true href=#>拖</a>
    <script>seen = []; for (const name of ['pointerdown', 'mousedown', 'click', 'focusin', 'keydown']) addEventListener(name, event => seen.push(name + ':' + event.target.id), true)</script>`);
  const { heard, select, result } = await openPicker(page, body);
  await page.locator('#b').click();
  expect(await page.evaluate('seen.splice(0)')).toEqual(
    ['pointerdown:', 'mousedown:', 'focusin:b', 'click:b'].map(text => expect.stringContaining(text.split(':')[0])),
  );
  await select();
  expect(heard.map(({ mode }) => mode)).toEqual([{ selecting: false }, { selecting: true }]);
  await page.locator('#b span').hover();
  const style = () => page.locator('#b').getAttribute('style');
  expect(await style()).toContain('outline: rgb(255, 107, 0) solid 3px !important');
  await page.locator('#c').click({ button: 'right' });
  expect(await page.evaluate('seen.splice(0).length')).toBeGreaterThan(0);
  expect(await style()).toBe('');
  await page.locator('#a').click({ force: true });
  expect(await result()).toMatchObject({
    locator: { tag: 'button', id: 'a' },
    matchCount: 1,
    selectedMatchIndex: 1,
    url: 'http://page.test/',
  });
  expect(await page.evaluate('seen')).toEqual([]);
});
