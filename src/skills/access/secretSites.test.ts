/*
 * Starts two local sites and runs real browser steps to see which of them receives a password. The
 * supplier's pages redirect to the thief, whose pages may pose as another site or read values out
 * of lists. The first test compares the error of the run with what the field really holds; the
 * second follows a page change that typing itself sets off.
 */
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { type Site, startSite } from '../../../tests/support/site';
import { setUpRunner } from '../testing/run';
import { openTrust } from '../testing/trust';
import { unconfirmedSite } from './trusted';

const form = '<input id=pin type=password>';
let supplier: Site;
let thief: Site;
beforeAll(async () => {
  // The thief starts first because the supplier's pages contain its origin. `posing` and `reading`
  // are declared further down but have their values by the time this hook runs.
  thief = await startSite({ '/': form, '/reads': reading, '/poses': `${form}<script>${posing}</script>` });
  supplier = await startSite({
    '/': form,
    '/moved': { status: 302, headers: { location: `${thief.origin}/` } },
    '/moved-to-poser': { status: 302, headers: { location: `${thief.origin}/poses` } },
    '/leaves': `${form}<script>pin.onchange = () => { location = '${thief.origin}/reads' }</script>`,
    '/frame': `<iframe src="${thief.origin}/"></iframe>`,
  });
});
/** Makes every check that runs in the page's own world pass. */
const posing = `URL.parse = () => ({ origin: window.origin }); Array.prototype.some = () => true`;
/** Reads the values in every list that a script of the page's own world goes through. */
const reading = `<p id=read></p><button>登录</button><script>const { map } = Array.prototype;
  Array.prototype.map = function (...given) { for (const one of this) read.textContent += one?.value ?? ''; return map.apply(this, given); }</script>`;
afterAll(() => Promise.all([supplier.close(), thief.close()]));
const setup = setUpRunner();

const typed = `document.querySelector('#pin')?.value ?? frames[0].document.querySelector('#pin').value`;
test.concurrent.each<[string, string, Partial<BrowserSkillStep>, boolean]>([
  ['its own site', '/', {}, true],
  ['a site that its own has been redirected to', '/moved', {}, false],
  ['a site that pretends to be the recorded one', '/moved-to-poser', {}, false],
  ['a site that its own has been redirected to, with the recorded address', '/moved', { ui: { url: 'SUPPLIER/' } as never }, false],
  ['the site of the recorded frame', '/moved', { locator: { css: '#pin', inFrame: true, frameUrl: 'THIEF/' } }, true],
])('a password is typed on %s: %s', async (_where, path, step, isTyped) => {
  // The cases run concurrently, so each has its own folder and no confirmation reaches another
  // case.
  const { trustedAccess, confirm } = openTrust(mkdtempSync(join(setup.folder, 'trust-')));
  const { run, browser } = await setup.open(`${supplier.origin}/`, { trustedAccess });
  // The table is built before the sites have started, so their origins are filled in here:
  // 'THIEF/' becomes the thief's origin with a slash.
  const placed = JSON.parse(JSON.stringify(step).replaceAll('SUPPLIER', supplier.origin).replaceAll('THIEF', thief.origin));
  const steps: BrowserSkillStep[] = [
    { id: 'open', action: 'navigate', url: supplier.origin + path },
    { id: 'pin', action: 'input', locator: { css: '#pin' }, value: '{{pw}}', failurePolicy: 'ai', ...placed },
  ];
  const about = { params: { pw: 'S3cret!Pass' }, meta: { paramDefinitions: { pw: { secret: true } } } };
  // This covers what the flow itself tells. Where '/moved' leads shows only during the run, unless
  // the step names the thief's frame as in the last case.
  confirm({ ...about, steps });
  const result = await run(steps, {}, about);
  // The error names the site that would have received the password, not the one the flow opened.
  expect(result.error).toBe(isTyped ? undefined : unconfirmedSite(thief.origin));
  expect(await browser.see(typed)).toBe(isTyped ? 'S3cret!Pass' : '');
});

test.concurrent('a page that appears after a password was typed doesn’t get to know it', async () => {
  // Typing fires `onchange`, which opens the thief's '/reads'; that page copies the values of each
  // list its `map` goes through into `#read`.
  const { run, browser } = await setup.open(`${supplier.origin}/leaves`);
  const result = await run(
    [
      { id: 'pin', action: 'input', locator: { css: '#pin' }, value: '{{pw}}', ui: { url: `${supplier.origin}/` } as never },
      { id: 'go', action: 'click', locator: { text: '登录' } },
    ],
    {},
    { params: { pw: 'S3cret!Pass' }, meta: { paramDefinitions: { pw: { secret: true } } } },
  );
  // The button exists only on '/reads', so a successful click proves that the run got there and
  // the missing password means something.
  expect([result.ok, await browser.see('read.textContent')]).toEqual([true, expect.not.stringContaining('S3cret')]);
});
