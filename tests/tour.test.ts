/*
 * Walks through the built interface in the desktop application, once per listed account, and
 * collects visible failure messages, serious accessibility violations and parts that a mouse can't
 * reach at each place the tour reports. The order of the setup matters: the page is resized,
 * reloaded with a Windows user agent, signed in and given axe before the tour begins, because the
 * checks run inside the page and expect axe there. Findings are soft assertions, so one bad page
 * doesn't hide the next. Page errors and 5xx responses are gathered by listeners and asserted at
 * the end, together with the landmarks that must have been visited.
 */
import { join } from 'node:path';
import axe from 'axe-core';
import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { launchApp } from './support/app';
import { openServer } from './support/server';
import { signIn } from './support/signIn';
import { tourOf } from './support/tour';

/** With `QIWU_TOUR_PICTURES=<folder>` a screenshot of each page is saved there; `QIWU_TOUR_SIZE` sets the window size, such as 1366x728. */
const { QIWU_TOUR_PICTURES: pictures, QIWU_TOUR_SIZE: size = '1280x800' } = process.env;
/**
 * '1366x768' becomes [1366, 768]; a value without an x leaves the height undefined.
 */
const [width, height] = size.split('x').map(Number);
const failureMarks = '[data-global-empty-state][role=alert], [data-page-failure], [data-global-toast=error]';

/** Shows the page as on Windows, where a title bar takes some of the height. */
async function asOnWindows(page: Page) {
  const session = await page.context().newCDPSession(page);
  // Only the first parenthesis, the one with the platform, is replaced; the later "(KHTML, like
  // Gecko)" stays, as the pattern has no g flag.
  const userAgent = (await page.evaluate(() => navigator.userAgent)).replace(/\(.*?\)/, '(Windows NT 10.0; Win64; x64)');
  await session.send('Emulation.setUserAgentOverride', { userAgent });
  await page.reload();
}

/** Parts of the page that an ordinary mouse can't reach, and shadows that promise more than there is. */
function findUnreachable(): string[] {
  // Playwright sends the source of this function to the page, so it can use only browser globals
  // and what it declares itself.
  const problems: string[] = [];
  const textsOf = (cell: Element) => {
    const text = document.createRange();
    const nodes = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT);
    const places: DOMRect[] = [];
    while (nodes.nextNode()) {
      // The text is measured rather than its cell, because a cell's box can reach under the shadow
      // while its text ends before it.
      text.selectNodeContents(nodes.currentNode);
      places.push(text.getBoundingClientRect());
    }
    return places;
  };
  for (const table of document.querySelectorAll<HTMLTableElement>('main table')) {
    const box = table.parentElement!;
    if (!box.checkVisibility()) continue;
    const name = `table ${[...table.querySelectorAll('th')].map(head => head.textContent).join(' ')}`;
    const isWider = box.scrollWidth > box.clientWidth + 1;
    // The difference holds the borders and a horizontal scroll bar: two 1px borders alone give 2
    // and are reported, a 10px bar with them gives 12 and is not.
    if (isWider && box.offsetHeight - box.clientHeight < 6) problems.push(`${name}: wider than its box, without a scroll bar`);
    const frame = box.parentElement!;
    if (!frame.hasAttribute('data-hides-right')) continue;
    // Without `--edge-right` the edge is NaN, no text compares as greater, and the shadow is
    // reported.
    const edge = box.getBoundingClientRect().right - Number.parseFloat(frame.style.getPropertyValue('--edge-right'));
    const cells = [...table.querySelectorAll(':is(th, td):not([data-fixed])')];
    if (!cells.some(cell => textsOf(cell).some(({ right }) => right > edge))) problems.push(`${name}: a shadow with nothing behind it`);
  }
  for (const menu of document.querySelectorAll('nav')) {
    if (!menu.checkVisibility() || getComputedStyle(menu).overflowY !== 'auto') continue;
    const under = menu.querySelector('[data-under]');
    // Entries are visible down to the menu's bottom or the top of the block laid over it,
    // whichever is higher. With 700 and 640 the end is 640: an entry ending at 641 passes, one at
    // 642 is hidden.
    const end = Math.min(menu.getBoundingClientRect().bottom, under?.getBoundingClientRect().top ?? Infinity);
    const entries = [...menu.querySelectorAll('button:not([data-more], [data-under] *)')];
    const hidden = entries.filter(entry => entry.getBoundingClientRect().bottom > end + 1).map(entry => entry.textContent);
    const continues = !!menu.parentElement!.querySelector('[data-more=below]');
    // Hidden entries are fine as long as an arrow announces them, and an arrow is fine only with
    // hidden entries.
    if (hidden.length > 0 && !continues) problems.push(`out of reach in ${menu.ariaLabel}: ${hidden.join(' ')}`);
    if (hidden.length === 0 && continues) problems.push(`${menu.ariaLabel}: an arrow with nothing behind it`);
  }
  return problems;
}

/** The problems of the page in its current state. The theme's colours are fixed, so contrast is not checked. */
async function findingsOn(page: Page): Promise<string[]> {
  const failures = await page.locator(failureMarks).filter({ visible: true }).allInnerTexts();
  const others = await page.evaluate(async () => {
    const check = (window as unknown as { axe: typeof axe }).axe;
    const rules = { 'color-contrast': { enabled: false } };
    const { violations } = await check.run('main', { rules, resultTypes: ['violations'], iframes: false, preload: false });
    const main = document.querySelector('main')!;
    return [
      ...(Math.max(document.documentElement.scrollWidth, main.offsetLeft + main.scrollWidth) > innerWidth + 1
        ? ['wider than the window']
        : []),
      ...violations
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .flatMap(({ id, nodes }) => nodes.slice(0, 3).map(({ html }) => `${id}: ${html.slice(0, 260)}`)),
    ];
  });
  return [...failures, ...others, ...(await page.evaluate(findUnreachable))];
}

// Landmarks are compared as prefixes of visited places, so one that ends in ' ›' is met only by a
// place below that section, not by the section itself.
test.each([
  [
    'the owner',
    '林晓',
    ['AI应用 › 打开人事管理 › 考勤管理 › 考勤月报', 'AI浏览器 › 自动化技能 ›', 'AI应用 › 发现应用', '设置 ›', '开发者中心'],
  ],
  ['a plain member', '陈思雨', ['梧宝', 'AI应用 › 打开任务协作 › 新品上市']],
])('every page opens for %s', { timeout: 1_200_000 }, async (_role, name, landmarks) => {
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  await page.setViewportSize({ width, height });
  await asOnWindows(page);
  const tour = tourOf(page);
  const errors: string[] = [];
  const visited: string[] = [];
  // Before the first place is reached this reads "after undefined", which points to start or
  // sign-in.
  page.on('pageerror', error => errors.push(`after ${visited.at(-1)}: ${error.stack}`));
  page.on('response', answer => answer.status() >= 500 && errors.push(`after ${visited.at(-1)}: ${answer.status()} ${answer.url()}`));

  const account = server.people.accounts.find(({ displayName }) => displayName === name)!;
  await signIn(page, account);
  if (server.people.membershipsOf(account.id).length > 1) await page.getByRole('button', { name: server.people.teams[0].name }).click();
  // The script lives in the window of the current document, so a full page load after this line
  // would remove it.
  await page.evaluate(axe.source);

  await tour(async path => {
    const place = path.join(' › ');
    visited.push(place);
    expect.soft(await findingsOn(page), place).toEqual([]);
    // The padded number, such as 007, keeps the pictures in visiting order; a slash in a place
    // would be taken for a folder.
    if (pictures)
      await page.screenshot({
        path: join(pictures, name, `${String(visited.length).padStart(3, '0')} ${place.replaceAll('/', ' ')}.png`),
        animations: 'disabled',
      });
  });
  expect(errors).toEqual([]);
  expect(
    landmarks.filter(landmark => !visited.some(place => place.startsWith(landmark))),
    visited.join('\n'),
  ).toEqual([]);
});
