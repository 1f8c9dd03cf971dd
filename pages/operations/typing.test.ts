/*
 * Runs text input against small pages in a real page and checks what a field holds afterwards. The
 * pages rewrite, clear, limit or delay the value in inline handlers, and the operations are sent
 * through `ask`. Answers are compared with the field's own value or with what `changedFields`
 * reports later, since a page may alter a text after the input was accepted.
 */
import { expect } from 'vitest';
import { ask } from '../../tests/support/operations';
import { test } from '../../tests/support/page';

// The text is compared again after the change event. A rewrite passes if it is a format of the
// typed text, as 5% is of 5, but 100.00 for 500 is refused. Either way the page's text stays in
// the field.
test.for<[string, string, string, boolean]>([
  ['an amount', '12345.6', '¥12,345.60', true],
  ['a unit', '5', '5%', true],
  ['a name', 'a01', 'A01 龙井', true],
  ['a date', '2026-12-6', '2026年12月06日', true],
  ['another amount', '500', '100.00', false],
  ['another date', '2026-12-6', '2026-12-31', false],
  ['a time', '2026-12-6 15:30:00', '2026-12-06 3:30 PM', true],
  ['another time', '2026-12-6 15:30', '2026-12-06 15:00', false],
  ['the name that was there before', '李四', '张三', false],
  ['nothing', '甲', '', false],
])('a page may write what was typed in its own way when the field changes: %s', async ([, value, formatted, isAccepted], { page }) => {
  await page.setContent(`<input id=f onchange="value = '${formatted}'">`);
  const answer = await ask(page, { kind: 'act', action: 'input', value, locator: { css: '#f' } });
  expect(answer).toMatchObject(isAccepted ? { status: 'ok', typed: formatted } : { error: 'input-value-mismatch' });
  expect(await page.locator('#f').inputValue()).toBe(formatted);
});

test('a page may add a unit while it is typed', async ({ page }) => {
  // The old sign is removed first, so a second input event would not make 5%% of 5%.
  await page.setContent(`<input id=f oninput="value = value.replace('%', '') + '%'">`);
  expect(await ask(page, { kind: 'act', action: 'input', value: '5', locator: { css: '#f' } })).toMatchObject({
    status: 'ok',
    typed: '5%',
  });
});

// Clearing on input defeats typing, so only the paste is left, and it is tried for dates alone.
// The handler compares strings: 2026-12-09 sorts after 2 and is shown, while 1999-12-09 is taken
// but never appears. Hence its input answers ok, and only `changedFields` reports place 0.
test.for([
  ['2026-12-09', 'ok', []],
  ['1999-12-09', 'ok', [0]],
  ['面议', 'action-mismatch', [0]],
] as const)(
  'a date field that is typed part by part takes a whole date, but nothing else: %s',
  async ([value, status, changed], { page }) => {
    await page.setContent(`<input id=f oninput="value = ''"><script>f.onpaste = event => {
    event.preventDefault();
    const text = event.clipboardData.getData('text/plain');
    if (text > '2') Promise.resolve().then(() => { f.value = text; });
  }</script>`);
    const field = { locator: { css: '#f' }, value };
    expect(await ask(page, { kind: 'act', action: 'input', ...field })).toMatchObject({ status });
    expect(await ask(page, { kind: 'changedFields', fields: [field] })).toMatchObject({ changed });
  },
);

test('a field for numbers takes any length, as when a user types', async ({ page }) => {
  await page.setContent('<input id=f type=number maxlength=3>');
  expect(await ask(page, { kind: 'act', action: 'input', value: '12345', locator: { css: '#f' } })).toMatchObject({
    status: 'ok',
    typed: '12345',
  });
});

// These fields drop a text that isn't in their own form, so the converted one is tried next. The
// long number must stay text: as a JavaScript number it would lose its last digits.
test.for([
  ['time', '下午3:30', '15:30'],
  ['datetime-local', '2026/12/6 3:30 PM', '2026-12-06T15:30'],
  ['number', '1,234,567,890,123,456,789', '1234567890123456789'],
])('a field of type %s gets the typed value in its own form', async ([type, value, typed], { page }) => {
  await page.setContent(`<input id=f type=${type}>`);
  expect(await ask(page, { kind: 'act', action: 'input', value, locator: { css: '#f' } })).toMatchObject({ status: 'ok', typed });
});

test.for([
  ['readonly', 'input-read-only'],
  ['maxlength=3', 'input-too-long'],
])('what no user could type is refused: %s', async ([attribute, error], { page }) => {
  // Both refusals come before anything is written, so the old value must survive.
  await page.setContent(`<input id=f ${attribute} value=自动>`);
  const input = { kind: 'act', action: 'input', value: '1234', locator: { css: '#f' } } as const;
  expect(await ask(page, input)).toMatchObject({ status: 'action-mismatch', error });
  expect(await page.locator('#f').inputValue()).toBe('自动');
});

test('a filled field is left when the user goes on: what the page does then is done before the next click, and isn’t undone', async ({
  page,
}) => {
  const fields = ['a', 'b', 'c']
    .map(id => `<input id=${id} onblur="heard.push(id); Promise.resolve().then(() => { value += ' kg' })">`)
    .join('');
  await page.setContent(`<script>heard = []</script>${fields}<button onclick="heard.push(a.value, b.value, c.value)">保存</button>`);
  const typed = ['a', 'b', 'c'].map(id => ({ locator: { css: `#${id}` }, value: '5' }));
  for (const { locator, value } of typed) await ask(page, { kind: 'act', action: 'input', value, locator });
  expect(await ask(page, { kind: 'changedFields', fields: typed })).toMatchObject({ changed: [] });
  await ask(page, { kind: 'act', action: 'click', locator: { css: 'button' } });
  // Each blur is heard once and in order, and the button already reads the units that were added a
  // microtask after it.
  expect(await page.evaluate('heard')).toEqual(['a', 'b', 'c', '5 kg', '5 kg', '5 kg']);
});
