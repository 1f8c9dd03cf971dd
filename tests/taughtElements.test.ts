/*
 * Checks that locators made from recorded elements still lead to the same elements after a page
 * has changed, and to nothing once the element is gone. A bundled script, reached in the page as
 * `taught`, records elements with their index, remembers the elements at those indexes, and later
 * looks for them by locator. The remembering has to come before the change, since an index fits
 * only the page as it was recorded. One test uses demo pages from installed packages, the other
 * small tables of icon buttons.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright';
import { expect } from 'vitest';
import type { ElementLocator } from '../common/locator';
import type { StepLocator } from '../common/skill/pageOperations';
import { toStepLocator } from '../standins/server/areas/browser/stepLocator';
import { bundleModule } from './support/bundle';
import { test } from './support/page';

const packages = join(__dirname, '../node_modules');
const types: Record<string, string> = { css: 'text/css', js: 'text/javascript', html: 'text/html', svg: 'image/svg+xml' };

/** Opens a demo page from an installed package as if it came from the web. */
async function openDemo(page: Page, folder: string, name: string) {
  // Every request ends here: a file of the package is served from disk, and other hosts or absent
  // files are aborted, so the test needs no network.
  await page.route('**/*', route => {
    const { hostname, pathname } = new URL(route.request().url());
    const file = join(packages, folder, pathname);
    if (hostname !== 'demo.test' || !existsSync(file)) return route.abort();
    return route.fulfill({ body: readFileSync(file), contentType: types[file.split('.').at(-1) ?? ''] ?? 'application/octet-stream' });
  });
  const script = await bundleModule(join(__dirname, 'support/taughtElements.ts'), 'taught');
  // Bundled once, but evaluated on each call, because a navigation discards what the script has
  // put into the page.
  return async () => {
    await page.goto(`http://demo.test/${name}`, { waitUntil: 'load' });
    await page.evaluate(script);
  };
}

const neighboursOf = (locators: StepLocator[]) => locators.flatMap(({ anchors = [] }) => anchors.map(anchor => anchor.locator.domText));

test.for([
  ['cards', '@tabler/preview/dist', 'users.html'],
  ['forms', '@tabler/preview/dist', 'settings.html'],
  ['tables', 'startbootstrap-sb-admin-2', 'tables.html'],
])('elements recorded on a third-party page with %s are found again after the page has changed', async ([, folder, name], { page }) => {
  const open = await openDemo(page, folder, name);
  await open();
  const recorded = await page.evaluate<{ index: number; element: ElementLocator }[]>('taught.recordAll(14)');
  const locators = recorded.map(({ element }) => toStepLocator(element));
  const changes: Record<string, () => Promise<unknown>> = {
    'loaded again': async () => {},
    'translated around them': () => page.evaluate(`taught.translateAround(${JSON.stringify(neighboursOf(locators))})`),
    // The viewport outlives a navigation, so the sorting that follows runs at this size too.
    narrower: () => page.setViewportSize({ width: 1100, height: 700 }),
    'sorted the other way': () => page.evaluate('taught.reorder()'),
  };
  const lost: string[] = [];
  // Each change starts from a freshly loaded page, so that the changes to the document don't add
  // up. The locators stay those of the first load.
  for (const [change, apply] of Object.entries(changes)) {
    await open();
    await page.evaluate(`taught.remember(${JSON.stringify(recorded.map(({ index }) => index))})`);
    await apply();
    const results = await page.evaluate<string[]>(`taught.findAll(${JSON.stringify(locators)})`);
    results.forEach((result, place) => {
      // An element identified only by its position cannot be found after reordering.
      const isHidden = change === 'sorted the other way' && locators[place].matchPolicy === 'nth';
      if (result && !isHidden) lost.push(`${change}: ${recorded[place].element.cssSelector} ${result}`);
    });
  }
  // With nothing recorded, `lost` would be empty as well and the test would pass without having
  // checked anything.
  expect(recorded.length).toBeGreaterThan(8);
  expect(lost).toEqual([]);
});

const size = 'width=16 height=16';
const icons: [kind: string, draw: (outline: string) => string][] = [
  ['an outline', outline => `<svg ${size}><path d="${outline}"></path></svg>`],
  ['a drawing of the page', outline => `<svg ${size}><use href="#${outline.length}"></use></svg>`],
  ['a letter of a font', outline => `<i class="icon icon-${outline.length}" style="display:inline-block;width:16px;height:16px"></i>`],
];
test.for(icons)('a button that is only %s is not taken for the one beside it once it is gone', async ([, draw], { page }) => {
  // The outlines are 9, 10 and 11 characters long. The other two kinds of icon use just that
  // length, as in `#9` or `icon-10`, so the buttons of a row differ in each kind.
  const buttons = ['M0 0h9v9z', 'M0 0h9v99z', 'M0 0h9v999z'].map(outline => `<button class=link>${draw(outline)}</button>`);
  const rows = ['单号一', '单号二', '单号三'].map(name => `<tr><td>${name}<td style="display:flex">${buttons.join('')}`);
  await page.setContent(`<table>${rows.join('')}</table>`);
  await page.evaluate(await bundleModule(join(__dirname, 'support/taughtElements.ts'), 'taught'));
  const recorded = await page.evaluate<{ index: number; element: ElementLocator }[]>('taught.recordAll(9)');
  const locators = JSON.stringify(recorded.map(({ element }) => toStepLocator(element)));
  await page.evaluate(`taught.remember(${JSON.stringify(recorded.map(({ index }) => index))})`);
  // All nine have to be found first, so that the later miss can come only from the removal.
  expect(await page.evaluate(`taught.findAll(${locators})`)).toEqual(Array(9).fill(''));
  // Index 3 is the first button of the second row. Its neighbours in the row and the same icon in
  // the other rows remain as wrong candidates.
  await page.evaluate(`document.querySelectorAll('button')[3].remove()`);
  expect(await page.evaluate(`taught.findAll(${locators})`)).toEqual(['', '', '', 'miss ', '', '', '', '', '']);
});
