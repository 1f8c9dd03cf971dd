/*
 * Checks how a recorded demonstration becomes replayable steps, and how a recorded element is
 * reduced to what should identify it on a later run. Small builders fill in a complete element or
 * recording, so a test states only the fields it is about. The steps then run through the real
 * compiler, and the assertions read its result. Step ids count up from the opening navigation,
 * which is step-1, so many tests slice it off and expect their own steps from step-2 on.
 */
import { describe, expect, test } from 'vitest';
import type { ElementLocator } from '../../../../common/locator';
import type { RecordedStep, Recording } from '../../../../common/recording';
import { compileRecording } from './compileRecording';
import { toStepLocator } from './stepLocator';

/**
 * Later spreads win, so fields overrides any default. Without overrides this is a button with no
 * text, label or name, which leaves only its paths to find it by.
 */
const element = (fields: Partial<ElementLocator>): ElementLocator => ({
  ...{ tag: 'button', id: '', classes: [], text: '', domText: '', cssSelector: 'main > button', xpath: '/html/body/main/button' },
  ...{ ariaLabel: '', role: '', name: '', placeholder: '', labelText: '', scope: 'page', title: '', alt: '', href: '', type: '' },
  ...{ rect: { x: 0, y: 0, w: 9, h: 9 }, viewport: { w: 1200, h: 800 }, inFrame: false, frameUrl: '' },
  ...fields,
});
const save = element({ domText: '保存', text: '保存' });
const search = element({ tag: 'input', cssSelector: 'input[name="q"]', name: 'q', placeholder: '搜索', domText: '龙井' });

/**
 * Puts an opening navigation at time 0 before the steps and spaces these a second apart, starting
 * at 0 too. Because the recording then begins with a navigation, the compiler adds none of its own
 * from startUrl. A test that depends on timing passes its own ts.
 */
function compile(...steps: Partial<RecordedStep>[]) {
  const recorded = steps.map((step, index) => ({ type: 'click', ts: index * 1000, url: 'http://x/a', ...step }) as RecordedStep);
  return compileRecording(recordingOf([{ type: 'navigate', ts: 0, url: 'http://x/a', title: '' }, ...recorded]));
}
/**
 * The null outcome means there is no notice to check, so no verify step is appended after the
 * steps of a test.
 */
const recordingOf = (steps: RecordedStep[]): Recording => ({
  ...{ version: 2, intent: '', recordedAt: '', durationMs: 0, viewport: { w: 1200, h: 800, zoomFactor: 0.84 }, outcome: null },
  site: { name: '商城', origin: 'http://x', startUrl: 'http://x/a' },
  steps,
});
const actions = (...steps: Partial<RecordedStep>[]) =>
  compile(...steps)
    .steps.slice(1)
    .map(({ action }) => action);

describe('an element', () => {
  test.each<[string, Partial<ElementLocator>, 'act' | 'fill' | 'read', object]>([
    [
      'is identified by its text, and without its path too',
      save,
      'act',
      { domText: '保存', css: 'main > button', fallbacks: [{ domText: '保存' }] },
    ],
    [
      'that shows a chosen value keeps none',
      element({ tag: 'div', role: 'combobox', domText: '采购', labelText: '类型' }),
      'act',
      { labelText: '类型', domText: undefined },
    ],
    ['keeps no typed text', search, 'fill', { placeholder: '搜索', domText: undefined, text: undefined }],
    [
      'with a count is identified by the rest',
      element({ domText: '购物车 (3)' }),
      'act',
      { textVolatile: true, textStable: '购物车', domText: undefined },
    ],
    ['with a number for a name keeps it', element({ domText: 'PO-2026-003' }), 'act', { domText: 'PO-2026-003' }],
    ['to be read is identified by its place', element({ domText: '1280 元' }), 'read', { css: 'main > button', domText: undefined }],
    [
      'whose text was cut is identified by its first line',
      element({ domText: 'x'.repeat(160), text: '商品甲\n详情' }),
      'act',
      { textStable: '商品甲' },
    ],
  ])('%s', (_name, recorded, use, expected) => {
    // toMatchObject fails when a key expected as undefined is missing altogether. The two defaults
    // make a locator that leaves out domText or text pass the rows that expect undefined there.
    expect({ domText: undefined, text: undefined, ...toStepLocator(recorded as ElementLocator, use) }).toMatchObject(expected);
  });

  test('without a text it is located by its position in the record that a neighbour identifies', () => {
    const anchors = [{ relation: 'sameRow' as const, maxDistance: 24, locator: element({ tag: 'td', domText: '甲' }) }];
    // The neighbour 甲 identifies the row, so the row's own position, 4, must go: the record may
    // stand elsewhere on the next run. The positions of the cell and of the button within the row
    // stay.
    const icon = element({ cssSelector: 'tr:nth-of-type(4) > td:nth-of-type(3) > button:nth-of-type(2)', anchors });
    expect(toStepLocator(icon).css).toBe('tr > td:nth-of-type(3) > button:nth-of-type(2)');
  });

  test('an anchor is identified without its path, because it moves with the target', () => {
    const anchored = {
      ...save,
      anchors: [{ relation: 'sameRow' as const, maxDistance: 24, locator: element({ tag: 'td', domText: '甲' }) }],
    };
    const [anchor] = toStepLocator(anchored).anchors ?? [];
    expect([anchor.relation, anchor.locator.domText, anchor.locator.css, anchor.locator.xpath]).toEqual([
      'sameRow',
      '甲',
      undefined,
      undefined,
    ]);
  });
});

describe('a demonstration', () => {
  test('a page that an action led to is awaited, not opened', () => {
    // The second address holds id=7 from this demonstration. Its navigation adds no step but sets
    // waitForNavigation on the click before it, so three recorded steps after the opening give
    // two.
    const { steps } = compile({ element: save }, { type: 'navigate', url: 'http://x/b?id=7', navigationEffect: true }, { element: save });
    expect(steps.map(({ action, url, waitForNavigation }) => [action, url, waitForNavigation])).toEqual([
      ['navigate', 'http://x/a', undefined],
      ['click', undefined, true],
      ['click', undefined, undefined],
    ]);
  });

  test('an address typed right after the start is opened, but not the redirect that follows it', () => {
    // The first navigation follows the opening one, whose time of 0 doesn't count as a load, so it
    // is kept. The second comes 300 ms after a load at 1500, under the limit of 3000 ms, and is
    // dropped as a redirect.
    const { steps } = compile({ type: 'navigate', ts: 1500, url: 'http://x/b' }, { type: 'navigate', ts: 1800, url: 'http://x/login' });
    expect(steps.map(({ url }) => url)).toEqual(['http://x/a', 'http://x/b']);
  });

  test('focus clicks and modifier keys are left out', () => {
    const typed = { type: 'input', element: search, value: '龙井' } as const;
    // The click goes because the next step types into the same element. Tab and Ctrl+C go as well,
    // while Enter stays, since it can submit.
    expect(
      actions(
        { element: search },
        typed,
        { type: 'key', key: 'Tab' },
        { type: 'key', key: 'c', ctrlKey: true },
        { type: 'key', key: 'Enter' },
      ),
    ).toEqual(['input', 'key']);
    // The tab step already waits for the new page, so the navigation right after it is dropped.
    expect(actions({ type: 'tab' }, { type: 'navigate', url: 'http://x/new' })).toEqual(['tab']);
  });

  test('secrets become parameters that are asked for', () => {
    const secret = { type: 'input', value: '', valueSource: { kind: 'secret', redacted: true, originalLength: 6 } } as const;
    const { steps, params, meta } = compile(
      { ...secret, element: element({ tag: 'input', placeholder: '密码' }) },
      { ...secret, element: search },
    );
    // Both secrets ask for the stem password. The second finds it taken and gets the first free
    // number, counting from 2.
    expect(steps.slice(1).map(({ value }) => value)).toEqual(['{{password}}', '{{password2}}']);
    expect([params, meta?.paramDefinitions?.password]).toMatchObject([
      { password: '', password2: '' },
      { required: true, secret: true, label: '密码' },
    ]);
    expect(meta).toMatchObject({ recordingCompiled: true, recordedViewportWidth: 1200, recordedZoomFactor: 0.84 });
  });

  test('a checkbox is compiled to its state, and a chosen node to its action', () => {
    const box = element({ tag: 'input', type: 'checkbox', checkedAfter: true, checked: true, labelText: '同意' });
    // The plain click on a native checkbox takes its state from checkedAfter, and the check node
    // takes it from checked. The record field has neither a label nor a caption, so it falls back
    // to 字段1 instead of using the current content, 1280, as its name. The wait has no selection
    // and uses the element's text.
    const { steps } = compile(
      { element: box },
      { element: box, nodeAction: 'check', nodeLabel: '勾选/取消勾选' },
      { element: save, nodeAction: 'extract', selectionText: '1280', region: { xRatio: 0, yRatio: 0, widthRatio: 1, heightRatio: 1 } },
      { element: save, nodeAction: 'extractRecord', selectionText: '1280' },
      { element: save, nodeAction: 'waitFor' },
      { type: 'upload', element: save, nodeAction: 'upload' },
    );
    expect(steps.slice(1)).toMatchObject([
      { action: 'click', locator: { toggle: true, wantChecked: true } },
      { action: 'check', checked: true },
      { action: 'extract', locator: { region: { widthRatio: 1 } }, outputMode: 'file' },
      { action: 'extractRecord', fields: [{ name: '字段1' }], outputMode: 'file' },
      { action: 'waitFor', condition: { text: '保存' } },
      { action: 'upload', source: { mode: 'parameter' } },
    ]);
  });

  test('a batch contains the steps recorded until it ends', () => {
    const item = (more: object) =>
      ({ element: save, iteration: { over: { css: 'tr' }, count: 3, matchedIndex: 0, source: 'recording-review', ...more } }) as const;
    // The requested step yields two steps: the loop, step-2, and its first body step, step-3. The
    // continuation joins the body as step-4. endBefore closes the loop before its own step is
    // added, so step-5 and the unmarked click after it stay outside.
    const { steps } = compile(item({ requested: true }), item({ continuation: true }), item({ endBefore: true }), { element: save });
    expect(steps.slice(1).map(({ id, action, body }) => [id, action, body])).toEqual([
      ['step-2', 'forEach', ['step-3', 'step-4']],
      ['step-3', 'click', undefined],
      ['step-4', 'click', undefined],
      ['step-5', 'click', undefined],
      ['step-6', 'click', undefined],
    ]);
  });

  test.each([
    ['its name', { ariaLabel: 'Go to next page' }, []],
    ['its class, if it says only the character of an icon font', { text: '\ue602' }, ['layui-laypage-next']],
    ['what it adds to the list', { text: '加载更多' }, []],
    ['the same in more words', { text: '点击加载更多...' }, []],
  ])('a turned page paginates its batch, and repeated steps add nothing: a button known by %s', (_, control, classes) => {
    const inBatch = (more: object) => ({ over: { css: 'tr' }, count: 3, matchedIndex: 0, source: 'recording-review', ...more }) as const;
    const next = element({ ...control, classes });
    // The first click on the control becomes the loop's until and adds no step. From then on,
    // steps in the batch are skipped, as the loop repeats its body on each page. The scroll is
    // dropped earlier, because the next step that isn't a scroll continues the batch. The last
    // click carries endBefore, so it compiles as an ordinary click, step-4.
    const { steps } = compile(
      { element: save, iteration: inBatch({ requested: true }) },
      { type: 'scroll', to: { x: 0, y: 900 } },
      { element: next, iteration: inBatch({ continuation: true }) },
      { type: 'navigate', url: 'http://x/a?page=2', navigationEffect: true },
      { element: save, iteration: inBatch({ requested: true, continuation: true }) },
      { element: next, iteration: inBatch({ endBefore: true }) },
    );
    expect(steps.slice(1)).toMatchObject([
      { action: 'forEach', body: ['step-3'], until: { next: control } },
      { id: 'step-3', action: 'click' },
      { action: 'click', locator: control },
    ]);
    // The navigation was caused by the page turn, which the loop handles. Marking the last added
    // step, step-3, would make each item wait for a page load that its click doesn't cause.
    expect(steps[2].waitForNavigation).toBeUndefined();
  });
});

// The fourth notice would match as 没有完成, but 未 rules it out before the search for success words.
// In the third, up to two characters on either side of 成功 are kept, giving 已成功提交.
test.each([
  ['订单 SF001 已保存', '已保存'],
  ['青岚茶业添加成功！', '添加成功'],
  ['已成功提交', '已成功提交'],
  ['手机号未填写，保存没有完成', undefined],
  ['系统将于今晚维护', undefined],
])('after a demonstration that ends with “%s”, each run is checked for “%s”', (notice, expectText) => {
  // The first notice has no success words, so the search has to go on to the second.
  const outcome = { url: '', title: '', notices: ['3 条消息', notice], counts: [], bodyText: '' };
  const steps: RecordedStep[] = [{ type: 'input', ts: 0, url: 'http://x/a', element: search, value: '青岚茶业' }];
  const last = compileRecording({ ...recordingOf(steps), outcome }).steps.at(-1);
  expect(last).toMatchObject(expectText ? { action: 'verify', expectText, severity: 'confirm' } : { action: 'input' });
});

test('a batch lasts until the user ends it', () => {
  const over = { css: 'tbody tr' };
  const more = { iteration: { continuation: true as const, over, count: 0, matchedIndex: 0, source: 'recording-review' as const } };
  const batch = { iteration: { requested: true, over, count: 5, matchedIndex: 0, source: 'recording-review' as const } };
  const end = { iteration: { ...more.iteration, continuation: undefined, endBefore: true as const } };
  // Skips the opening navigation, takes the loop, and leaves its body and what follows in steps.
  const [, loop, ...steps] = compile(
    { element: save, ...batch },
    { type: 'input', element: search, value: '20', ...more },
    { type: 'key', key: 'Enter', element: search },
    { element: save, ...more },
    { element: save, ...end },
    { type: 'key', key: 'Escape' },
  ).steps;
  // Enter carries no batch mark, yet it belongs to the body because keys count as part of an open
  // batch. Escape is just as unmarked but comes after the end, when no loop is open to take it.
  expect(loop).toMatchObject({ action: 'forEach', body: steps.slice(0, 4).map(({ id }) => id) });
  expect(steps.map(({ action }) => action).join(' ')).toBe('click input key click click key');
});
