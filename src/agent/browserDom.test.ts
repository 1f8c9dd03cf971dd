/*
 * Runs the in-page extractor against real Playwright pages and checks the rows, page counts,
 * cut-off flags and error messages it returns. Most cases go through `extract`, which dresses a
 * Playwright page up as the `WebContents` that `runBrowserDom` expects and parses the JSON it
 * gives back. The timeout cases that need full control over the page's answers call `readPages`
 * directly with a hand-made `call`. Fixtures are inline HTML, whose scripts imitate paging, late
 * data and endless changes.
 */
import { EventEmitter } from 'node:events';
import type { WebContents } from 'electron';
import type { Page } from 'playwright';
import { describe, expect } from 'vitest';
import type { DomExtractPayload } from '../../common/scrape/browserDom';
import { test } from '../../tests/support/page';
import { pageCall } from '../pageScript';
import { type DomExtractProgress, readPages, runBrowserDom } from './browserDom';

interface Options {
  signal?: AbortSignal;
  onProgress?: (event: DomExtractProgress) => void;
  timeoutMs?: number;
}

async function extract(page: Page, payload?: DomExtractPayload, { signal, onProgress, timeoutMs }: Options = {}) {
  // Imitates the runtime: a call never settles if its document is unloaded.
  const lost = (error: Error) => (/context was destroyed/.test(error.message) ? new Promise(() => {}) : Promise.reject(error));
  // The cast hides missing members from the type checker, so anything else that `runBrowserDom`
  // comes to use on its contents must be added here too.
  const contents = Object.assign(new EventEmitter(), {
    isDestroyed: () => page.isClosed(),
    isLoadingMainFrame: () => false,
    getURL: () => page.url(),
    executeJavaScript: (code: string) => page.evaluate(code).catch(lost),
  }) as unknown as WebContents;
  // Playwright's event stands in for Electron's `did-navigate`. Since a call cut off by navigation
  // never settles here, this event is what announces the new document.
  page.on('domcontentloaded', () => contents.emit('did-navigate'));
  return JSON.parse(await runBrowserDom(payload, signal, onProgress, timeoutMs, { getActiveWebContents: () => contents }));
}

/** A list of orders, two per page, paginated without navigation. */
const orders = (pages: number) => `<ul id="list"></ul><button id="next">下一页</button><script>
  let at = 1;
  const show = () => {
    list.innerHTML = [1, 2].map(n => '<li class="order"><b>订单' + at + '-' + n + '</b><i>' + at * n + ' 元</i></li>').join('');
    next.disabled = at === ${pages};
  };
  next.onclick = () => { at++; setTimeout(show, 300); };
  show();
</script>`;
/**
 * Each key is a column name in the result, and each value is a selector looked up inside one item.
 */
const fields = { 名称: 'b', 金额: 'i' };

describe.concurrent('the in-page extractor', () => {
  test('reads named fields, tables and lists, and leaves out what is hidden or empty', async ({ page }) => {
    // The second row has only a hidden name and a blank amount, so it is dropped and the count is
    // 2. The third has a name but no amount, and stays with an empty string. The double space in
    // the cell shrinks to one.
    await page.setContent(`<title>订单</title><div class="row"><b>甲</b><i>1</i></div><div class="row"><b style="display: none">乙</b><i> </i></div>
      <div class="row"><b>丙</b></div><table><tr><th>头</th></tr><tr><td>格  子</td></tr></table><ol><li>一<li hidden>二</ol><ul hidden><li>三</ul>`);
    // `:::` is not a valid selector; it must give an empty column instead of failing the whole
    // extraction.
    expect(await extract(page, { itemSelector: '.row', fields: { ...fields, 错: ':::' } })).toEqual({
      engine: 'browser-dom',
      readyState: 'complete',
      mode: 'fields',
      url: 'about:blank',
      title: '订单',
      count: 2,
      rows: [
        { 名称: '甲', 金额: '1', 错: '' },
        { 名称: '丙', 金额: '', 错: '' },
      ],
      tables: [{ rows: [['头'], ['格 子']] }],
      lists: [['一']],
      text: '甲1 丙 头 格 子 一',
    });
    expect(await extract(page, { action: 'page', selector: 'ol' })).toMatchObject({ format: 'markdown', content: '一' });
    expect(await extract(page, { action: 'page', selector: 'th', format: 'html' })).toMatchObject({ content: '<th>头</th>' });
  });

  test('follows the next-page control until it is disabled', async ({ page }) => {
    await page.setContent(orders(3));
    const seen: string[] = [];
    const all = await extract(page, { itemSelector: '.order', fields, paginate: true }, { onProgress: event => seen.push(event.text) });
    expect(all).toMatchObject({ mode: 'pages', pages: 3, count: 6 });
    // The last row is item 2 of page 3, so its amount is 3 * 2 = 6.
    expect(all.rows[5]).toEqual({ 名称: '订单3-2', 金额: '6 元' });
    expect(all.pageData[1].rows).toHaveLength(2);
    // Only the first three messages are compared, which shows that each page is announced before
    // the wait for its data.
    expect(seen.slice(0, 3)).toEqual(['Browser DOM 正在采集第 1 页…', '正在等待第 1 页数据渲染完成…', 'Browser DOM 正在采集第 2 页…']);
  });

  test.for([
    ['Element UI', '<button class="btn-next"><i class="el-icon-arrow-right"></i></button>'],
    ['Element Plus', '<button class="btn-next" aria-label="Go to next page"><i class="el-icon"><svg></svg></i></button>'],
    ['Ant Design', '<li title="下一页" class="ant-pagination-next"><button class="ant-pagination-item-link"><i>&nbsp;</i></button></li>'],
    ['layui', '<a class="layui-laypage-next"><i class="layui-icon">&#xe602;</i></a>'],
  ])('turns the pages of %s, and never goes to the next step of a form', async ([, next], { page }) => {
    // The form's button shares the class `btn-next` with two of the paginators. Clicking it would
    // replace the item's text with 提交 and spoil the expected rows. The real control counts up to 3
    // and then disables its button, or itself if it has none. An `<a>` has no working disabled
    // state, so the added class is what marks the end there.
    await page.setContent(`<p class="item">1</p><button class="btn-next">下一步</button>${next}<script>
      const item = document.querySelector('.item');
      const control = document.querySelector('body > .btn-next').nextElementSibling;
      document.querySelector('.btn-next').onclick = () => { item.textContent = '提交'; };
      control.onclick = () => {
        item.textContent++;
        (control.querySelector('button') ?? control).disabled = item.textContent === '3';
        if (item.textContent === '3') control.className += ' disabled';
      };</script>`);
    const all = await extract(page, { itemSelector: '.item', paginate: true });
    expect(all.rows.map(({ text }: { text: string }) => text)).toEqual(['1', '2', '3']);
    // Stopping at a disabled control means that everything was read, so nothing may be reported as
    // cut.
    expect(all.isCut).toBeUndefined();
  });

  test('says what a limit has cut', async ({ page }) => {
    const rows = (count: number) => Array.from({ length: count }, (_, row) => `<tr><td>${row}</td></tr>`).join('');
    await page.setContent(`<table>${rows(5000)}</table>`);
    // Of 5000 table rows 1000 are kept, which leaves out 4000.
    expect(await extract(page)).toMatchObject({ isCut: true, leftOut: 4000 });
    await page.setContent(`<main></main><button>下一页</button><script>
      const show = at => { document.querySelector('main').innerHTML = ('<p>' + at + '</p>').repeat(600); };
      let at = 1;
      document.querySelector('button').onclick = () => show(++at);
      show(at);</script>`);
    const all = await extract(page, { itemSelector: 'p', paginate: true });
    // Each page holds 600 items, so the second page adds only 400 before the limit of 1000 is
    // reached.
    expect(all).toMatchObject({ pages: 2, count: 1000, isCut: true });
    expect(all.leftOut).toBeUndefined(); // nobody knows how many pages follow
    // Stopping at `maxPages` counts as a cut too, even though 600 rows are below the row limit.
    expect(await extract(page, { itemSelector: 'p', paginate: true, maxPages: 1 })).toMatchObject({ count: 600, isCut: true });
  });

  test('continues when the next page is another document', async ({ page }) => {
    await page.route('http://shop.test/**', async route => {
      const at = Number(new URL(route.request().url()).searchParams.get('page'));
      // Page 2 has no link, so the run ends there and not at the limit of 9 pages.
      const next = at < 2 ? `<a href="?page=${at + 1}">Next</a>` : '';
      await route.fulfill({ contentType: 'text/html; charset=utf-8', body: `<p class="item">第 ${at} 页</p>${next}` });
    });
    await page.goto('http://shop.test/?page=1');
    const all = await extract(page, { itemSelector: '.item', paginate: true, maxPages: 9 });
    // Rows read from the first document must survive its unloading, while `url` is that of the
    // last page.
    expect(all).toMatchObject({ url: 'http://shop.test/?page=2', rows: [{ text: '第 1 页' }, { text: '第 2 页' }] });
  });

  test('waits for late data, and reports why it gave up', async ({ page }) => {
    await page.setContent(
      '<main></main><script>setTimeout(() => { document.querySelector("main").innerHTML = "<p>来了</p>" }, 900)</script>',
    );
    expect(await extract(page)).toMatchObject({ mode: 'fallback-page', text: '来了' });
    await page.setContent('<main></main>');
    // Capture the page's response first: on a busy machine the call can take longer than the whole time limit.
    const nothing = await page.evaluate(pageCall('extractRecords', { payload: {}, textLimit: 100, rowLimit: 1 }));
    // Every call returns the same captured empty result, so the content is steady but has no data.
    // That gives a different error from content that keeps changing.
    const empty = readPages({ getURL: () => '', call: async () => nothing }, {}, { timeoutMs: 300 });
    await expect(empty).rejects.toThrow('页面已打开，但在等待时间内没有读取到可采集的数据');
    // The text changes every 20 ms, so it never holds still long enough to be accepted.
    await page.setContent('<p></p><script>setInterval(() => { document.querySelector("p").textContent = Math.random() }, 20)</script>');
    await expect(extract(page, {}, { timeoutMs: 900 })).rejects.toThrow('等待页面数据渲染稳定超时');
    // An open dialog blocks a page from responding.
    const silent = { getURL: () => '', call: () => new Promise(() => {}) };
    const reading = readPages(silent, {}, { timeoutMs: 300 });
    await expect(reading).rejects.toThrow('等待页面数据渲染稳定超时');
    await page.setContent(orders(2));
    const silentOnceTurned = {
      ...silent,
      // Calls whose code contains `textLimit":` reach the real page, and all others hang. The
      // first page is thus read normally and the silence begins afterwards. If that key were
      // renamed, the first read would hang as well and the test would still pass with the same
      // message, no longer covering the page turn.
      call: (code: string) => (code.includes('textLimit":') ? page.evaluate(code) : new Promise(() => {})),
    };
    const turning = readPages(silentOnceTurned, { paginate: true }, { timeoutMs: 3000 });
    await expect(turning).rejects.toThrow('等待页面数据渲染稳定超时');
    await expect(extract(page, { selector: '#none' })).rejects.toThrow('页面中找不到区域：#none');
    await expect(extract(page, {}, { signal: AbortSignal.abort() })).rejects.toThrow('抽取任务已停止');
    // Closing the page makes `isDestroyed` return true, so this check has to come last.
    await page.close();
    await expect(extract(page)).rejects.toThrow('当前没有可用于页面抽取的内嵌浏览器');
  });
});
