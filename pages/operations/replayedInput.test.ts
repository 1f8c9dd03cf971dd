import { describe, expect } from 'vitest';
import type { StepLocator } from '../../common/skill/pageOperations';
import { ask, claim, list } from '../../tests/support/operations';
import { test } from '../../tests/support/page';

describe('replayed input', () => {
  const watch = `<script>heard = []; for (const type of 'pointerover mouseover mouseenter mouseout mousemove pointerdown mousedown focus blur pointerup mouseup click keydown keypress keyup'.split(' '))
    document.addEventListener(type, ({ target, keyCode, which, code }) => target.id && heard.push([type, target.id, ...(code ? [code, keyCode, which] : [])].join(' ')), true)</script>`;

  test('a replayed click and key fire the same events as real input', async ({ page }) => {
    const html = `<input id="field"><button id="button"><b id="inner">确定</b></button>${watch}`;
    const heard = async () => (await page.evaluate<string[]>('heard.splice(0)')).filter((one, place, all) => one !== all[place - 1]);
    await page.setContent(html);
    for (const css of ['#field', '#button']) await ask(page, { kind: 'act', action: 'click', locator: { css } });
    for (const key of ['ArrowDown', 'Enter']) await ask(page, { kind: 'key', key, locator: { css: '#field' } });
    const replayed = await heard();
    await page.goto('about:blank');
    await page.setContent(html);
    for (const css of ['#field', '#button']) await page.click(css);
    for (const key of ['ArrowDown', 'Enter']) await page.press('#field', key);
    expect(replayed).toEqual(await heard());
  });

  const second: StepLocator = { ...claim, matchPolicy: 'nth', matchIndex: 2 };
  test.for<[string, string, string]>([
    ['the first one is covered', `cover(b0)`, 'b1'],
    ['it is covered itself', `cover(b1)`, ''],
    ['only one is left', `b1.remove(); b2.remove()`, ''],
  ])('the second of equal buttons, when %s', async ([, change, clicked], { page }) => {
    await page.setContent(`${list}<script>clicked = ''; onclick = ({ target }) => { clicked = target.id };
      function cover(button) { button.parentNode.style.position = 'relative'; button.insertAdjacentHTML('afterend', '<p style="position:absolute;inset:0;margin:0">') }
      ${change}</script>`);
    const { status } = await ask(page, { kind: 'act', action: 'click', locator: second });
    expect([status, await page.evaluate('clicked')]).toEqual([clicked ? 'ok' : 'miss', clicked]);
  });

  test('the entry of an open list is clicked, not its field, which shows the same text', async ({ page }) => {
    await page.setContent(`<div>杭州</div><div style="position:absolute"><div role=option>杭州</div></div>
      <script>onclick = ({ target }) => { clicked = target.getAttribute('role') }</script>`);
    await ask(page, { kind: 'act', action: 'click', locator: { tag: 'div', domText: '杭州' } });
    expect(await page.evaluate('clicked')).toBe('option');
  });

  test('the element that was picked is the one that is clicked, also when the list has changed since', async ({ page }) => {
    await page.setContent(`${list}<script>onclick = ({ target }) => { clicked = target.id }</script>`);
    await ask(page, { kind: 'prepareTarget', locator: second });
    await page.evaluate('b0.remove()');
    await ask(page, { kind: 'act', action: 'click', locator: second });
    expect(await page.evaluate('clicked')).toBe('b1');
  });
});
