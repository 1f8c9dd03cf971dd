/*
 * Feeds hand-made page events, navigations, downloads and file dialogs to the functions that build
 * a step list, then compares the steps left in it. The list is changed in place and each call
 * judges its input against the steps already there, so the order of calls and the millisecond
 * times decide the outcome. The later tests take finished steps further, into a recording whose
 * size, viewport and addresses are checked.
 */
import { describe, expect, test, vi } from 'vitest';
import type { ElementLocator } from '../../common/locator';
import type { RecordEvent, RecordedStep, Recording } from '../../common/recording';
import { buildRecording, RECORDING_BUDGET, shrinkToFit } from './assemble';
import { addEvent, addNavigation, bindDownload, bindUpload } from './eventsToSteps';

/**
 * Without `xpath` or `frameUrl` in `more`, two locators with equal selectors count as the same
 * element, because the missing fields compare equal.
 */
const on = (cssSelector: string, more = {}) => ({ cssSelector, ...more }) as ElementLocator;
type Sent = [ts: number, event: Partial<RecordEvent>];
/**
 * Events share the address `u` and the element `#a` unless they bring their own, since `event` is
 * spread last. Cases that omit an element therefore test merging on one target.
 */
const stepsOf = (...events: Sent[]) => {
  const steps: RecordedStep[] = [];
  for (const [ts, event] of events) addEvent(steps, { url: 'u', element: on('#a'), ...event } as RecordEvent, ts);
  return steps;
};
const typed = (value: string, more = {}): Partial<RecordEvent> => ({ type: 'input', value, ...more });
const click = { type: 'click' } as const;
const enter = { type: 'key', key: 'Enter' } as const;

describe('events become steps', () => {
  // The slow double click spans 400 ms and its selector changes, yet it merges: `doubleClick` is
  // set, the xpath is equal and the gap is within 1000 ms. Of the redrawn fields, `#f1` and `#f2`
  // share a rect and merge, while `#f3` lies at y 40 and starts a new step. A merged input takes
  // the later time, a merged double click keeps the first.
  test.each<[string, Sent[], unknown[]]>([
    [
      'a double click is one step',
      [
        [0, click],
        [200, click],
      ],
      [['click', 0]],
    ],
    [
      'also a slow one, which keeps that it was one',
      [
        [0, { ...click, element: on('td', { xpath: '//td' }) }],
        [400, { ...click, element: on('td.current', { xpath: '//td' }), ui: { doubleClick: true } as RecordEvent['ui'] }],
      ],
      [['click', 0]],
    ],
    [
      'clicks on two entries of a list are two steps, however fast',
      [
        [0, { ...click, element: on('li', { xpath: '//li[1]' }) }],
        [200, { ...click, element: on('li', { xpath: '//li[2]' }) }],
      ],
      [
        ['click', 0],
        ['click', 200],
      ],
    ],
    [
      'slower clicks are two steps',
      [
        [0, click],
        [300, click],
      ],
      [
        ['click', 0],
        ['click', 300],
      ],
    ],
    [
      'the value after the last keystroke is kept',
      [
        [0, typed('a')],
        [9, typed('ab', { element: on('#a', { tag: 'x' }) })],
      ],
      [['input', 9, 'ab']],
    ],
    [
      'a field that the page draws anew after each letter is one step, two fields are two',
      [
        [0, typed('a', { element: on('#f1', { rect: { x: 9, y: 9, w: 90, h: 20 } }) })],
        [9, typed('ab', { element: on('#f2', { rect: { x: 9, y: 9, w: 90, h: 20 } }) })],
        [20, typed('c', { element: on('#f3', { rect: { x: 9, y: 40, w: 90, h: 20 } }) })],
      ],
      [
        ['input', 9, 'ab'],
        ['input', 20, 'c'],
      ],
    ],
    [
      'what Enter repeats is dropped',
      [
        [0, typed('a')],
        [5, enter],
        [6, typed('a')],
      ],
      [
        ['input', 0, 'a'],
        ['key', 5],
      ],
    ],
    [
      'what comes after Enter is new',
      [
        [0, typed('a')],
        [5, enter],
        [6, typed('b')],
      ],
      [
        ['input', 0, 'a'],
        ['key', 5],
        ['input', 6, 'b'],
      ],
    ],
    [
      'a chosen node takes the value',
      [
        [0, { ...click, nodeAction: 'input' }],
        [7, typed('a')],
      ],
      [['input', 7, 'a', 'input']],
    ],
    [
      'fields in two frames stay two steps',
      [
        [0, typed('a')],
        [1, typed('b', { element: on('#a', { frameUrl: 'f' }) })],
      ],
      [
        ['input', 0, 'a'],
        ['input', 1, 'b'],
      ],
    ],
    ['an unknown kind gives no step', [[0, { type: 'dance' as never }]], []],
  ])('%s', (_name, events, expected) => {
    // Undefined fields are left out, so a plain click is just its type and time, and a fourth
    // entry appears only when a value and a chosen node are both present.
    const seen = stepsOf(...events).map(({ type, ts, value, nodeAction }) =>
      [type, ts, value, nodeAction].filter(one => one !== undefined),
    );
    expect(seen).toEqual(expected);
  });

  test('only the intended data is kept', () => {
    // The first loader has an empty signature. The list is cut to 24 before empty signatures are
    // filtered out, so 30 loaders leave 23, not 24.
    const loaders = Array.from({ length: 30 }, (_, n) => ({
      signature: n ? 's'.repeat(400) : '',
      rect: { x: 1.5, y: Number.NaN, width: -3, height: 2 },
    }));
    const event = {
      nodeAction: 'hover',
      durationMs: 90_000,
      loadingBaseline: { readyState: 'complete', loaders, target: null },
      iteration: { requested: true, over: { css: 'tr' }, count: 5, matchedIndex: -1, source: 'other', anchors: [], matchPolicy: 'nth' },
    } as Partial<RecordEvent>;
    const [{ loadingBaseline, ...step }] = stepsOf([0, { ...click, ...event }]);
    // Signatures are cut from 400 to 300 characters. In the rect, 1.5 rounds to 2, NaN becomes 0
    // and the negative width is raised to 0.
    expect([loadingBaseline?.loaders.length, loadingBaseline?.loaders[0].signature.length, loadingBaseline?.loaders[0].rect]).toEqual([
      23,
      300,
      { x: 2, y: 0, width: 0, height: 2 },
    ]);
    // The duration is stored only for a hover, and 90 seconds is capped at 60.
    expect(step).toMatchObject({ durationMs: 60_000 });
    // `toEqual` also fails on extra keys, so this proves that `anchors` and `matchPolicy` are
    // dropped. `decision` is derived from `requested`, and `source` is a fixed value whatever the
    // event says.
    expect(step.iteration).toEqual({
      requested: true,
      decision: 'all',
      over: { css: 'tr' },
      count: 5,
      matchedIndex: 0,
      source: 'recording-review',
    });
  });
});

// An action may cause a navigation for 5 seconds, so 4000 counts and 6000 doesn't; a scroll never
// does.
test.each([
  ['soon after a click it is the effect of the click', [[0, click]], 4000, true],
  ['later it is a separate navigation', [[0, click]], 6000, undefined],
  ['scrolling leads nowhere', [[0, { type: 'scroll' }]], 100, undefined],
] as [string, Sent[], number, true | undefined][])('a navigation: %s', (_name, events, ts, isEffect) => {
  const steps = stepsOf(...events);
  addNavigation(steps, '/b', '', ts);
  expect(steps.at(-1)?.navigationEffect).toBe(isEffect);
  expect(addNavigation(steps, '/b', '', ts + 1)).toBe(false);
  // After a navigation that is itself an effect, the window grows to 15 seconds, so a redirect 10
  // seconds later still belongs to the click. After an independent one there is no window, which
  // is why both checks expect the same value.
  addNavigation(steps, '/c', '', ts + 10_000);
  expect(steps.at(-1)?.navigationEffect).toBe(isEffect);
});

test('an address that the user has chosen is opened, not awaited as the result of the last action', () => {
  const steps = stepsOf([0, click]);
  addNavigation(steps, '/b', '', 100);
  addNavigation(steps, '/c', '', 200, true);
  // The wait is stored with type `click`, so `nodeAction` has to be looked at first to tell it
  // from a real click.
  expect(steps.map(({ type, nodeAction, navigationEffect }) => nodeAction ?? navigationEffect ?? type)).toEqual([
    'click',
    true,
    'wait',
    'navigate',
  ]);
  expect(steps[2].element).toEqual(steps[0].element);
});

test.each([
  ['/list', true],
  ['/other', undefined],
])('in a batch, whoever leaves a record for %s goes on with the batch: %s', (url, continuation) => {
  // The batch begins at `/list`, and only a return to exactly that address marks the inserted wait
  // as a continuation.
  const steps = stepsOf([0, { ...click, url: '/list', iteration: { requested: true, over: { css: 'tr' } } }]);
  addNavigation(steps, '/record', '', 100);
  addNavigation(steps, url, '', 200, true);
  expect(steps.at(-2)).toMatchObject({ nodeAction: 'wait' });
  expect(steps.at(-2)?.iteration?.continuation).toBe(continuation);
});

test('the navigation that starts the capture is told apart from a page that was already open', () => {
  const steps: RecordedStep[] = [];
  addNavigation(steps, '/a', '', 0);
  expect(steps[0].ts).toBeGreaterThan(0);
});

test('a download that the page didn’t get can be clicked again, and corrected to a click', () => {
  const download = { type: 'download', nodeAction: 'download', iteration: { requested: true } } as const;
  const again = { nodeAction: 'download', iteration: { continuation: true } } as const;
  const steps = stepsOf([0, download], [2000, { ...again, type: 'download' }]);
  expect(steps).toMatchObject([{ type: 'download' }]);
  // The click overwrites the held-back download in the same step but keeps its `iteration`, so the
  // batch start isn't lost to the `continuation` of the later event.
  addEvent(
    steps,
    { type: 'click', url: 'u', element: on('#a'), nodeAction: 'click', iteration: { continuation: true } } as RecordEvent,
    4000,
  );
  expect(steps).toMatchObject([{ type: 'click', ts: 4000, nodeAction: 'click', iteration: { requested: true } }]);
});

test('a download or file dialog belongs to the click before it', () => {
  const steps = stepsOf([0, click]);
  // The calls run from left to right: 4000 ms exceeds the limit of 3000, then 2000 converts the
  // click itself, so the length stays 1.
  expect([bindDownload(steps, 'd', 4000), bindDownload(steps, 'd', 2000), steps.length]).toEqual([false, true, 1]);
  expect(steps[0]).toMatchObject({ type: 'download', nodeLabel: '下载文件', downloadUrl: 'd', element: on('#a') });
  const scrolled = stepsOf([0, { type: 'scroll' }]);
  // A scroll can't have opened the dialog, so a separate step is needed, and that requires an
  // element.
  expect([bindUpload(scrolled, {}, 10), bindUpload(scrolled, { url: 'u', element: { tag: 'input' } }, 10)]).toEqual([false, true]);
  expect(scrolled[1]).toMatchObject({ type: 'upload', ui: null, annotationSource: 'blocked-system-dialog' });
});

describe('a recording stays within its size', () => {
  // Cloning gives each of the four steps its own nested objects, so that trimming one can't show
  // up in the others.
  const big = (fields: object) =>
    ({ steps: Array.from({ length: 4 }, () => structuredClone({ type: 'click', ts: 0, url: '', ...fields })) }) as unknown as Recording;
  const text = 'x'.repeat(80_000);
  test('UI context is dropped first, the least important before the rest', () => {
    const log = vi.fn();
    const { steps } = shrinkToFit(big({ ui: { interactive: text, nearby: 'n' } }), log);
    expect(steps.map(({ ui }) => ui)).toEqual(Array(4).fill({ nearby: 'n' }));
    expect(log.mock.calls).toEqual([[expect.stringMatching(/^录制过大，已精简 interactive（当前 \d+ 字符）$/)]]);
  });
  test('the name of a field is kept', () => {
    const { steps } = shrinkToFit(big({ ui: { title: text, caption: '单价' } }), () => {});
    expect(steps.map(({ ui }) => ui)).toEqual(Array(4).fill({ caption: '单价' }));
  });
  test('then optional element details are dropped, but never steps', () => {
    const recording = shrinkToFit(big({ element: { cssSelector: '#a', classes: text }, ui: null }), () => {});
    expect(recording.steps.map(({ element }) => element)).toEqual(Array(4).fill({ cssSelector: '#a' }));
    // A typed value is not expendable, so the result may still exceed the budget; callers can't
    // rely on it to fit.
    const tooBig = shrinkToFit(big({ value: text }), () => {});
    expect([tooBig.steps.length, JSON.stringify(tooBig).length > RECORDING_BUDGET]).toEqual([4, true]);
  });
  test('it records the window’s size, with the final zoom', () => {
    // The first click has no element and the second reports the size of its frame, so the window's
    // size has to come from the third.
    const steps = stepsOf(
      [0, { ...click, element: null }],
      [1, { ...click, element: on('#in', { inFrame: true, viewport: { w: 300, h: 90 } }) }],
      [2, { ...click, element: on('#a', { viewport: { w: 800, h: 600 } }) }],
    );
    const meta = { name: 'n', origin: 'o', startUrl: 's', title: 't', intent: 'i' };
    const recording = buildRecording({ meta, steps, startTs: 1000, now: 3000, outcome: null, zoomFactor: 0.84, log() {} });
    expect(recording).toMatchObject({
      durationMs: 2000,
      recordedAt: '1970-01-01T00:00:03.000Z',
      viewport: { w: 800, h: 600, zoomFactor: 0.84 },
    });
  });
});

test('a password is removed from the addresses that it was sent in, not another value of that name', () => {
  const url = 'http://x/login';
  // The value is already blank, leaving the field's name and original length as clues: `ge+eim`
  // has six characters, `2` only one.
  const pin = {
    type: 'input',
    url,
    element: on('#p', { name: 'p' }),
    value: '',
    valueSource: { kind: 'secret', redacted: true, originalLength: 6 },
  };
  const steps = stepsOf([1, { ...pin } as never]);
  addNavigation(steps, 'http://x/home?user=li&p=ge+eim', '', 2);
  addNavigation(steps, 'http://x/orders?p=2', '', 20_000);
  // This comes about 20 seconds after the previous step, so it is no effect of an action, yet its
  // address must be cleared too, with the other parameter and the hash intact.
  addNavigation(steps, 'http://x/back?from=1&p=ge+eim#a', '', 40_000);
  const meta = { name: '', origin: '', startUrl: '', title: '', intent: '' };
  const recording = buildRecording({ meta, steps, startTs: 0, now: 1, outcome: null, log() {} });
  expect(recording.steps.slice(1).map(step => step.url)).toEqual([
    'http://x/home?user=li&p=',
    'http://x/orders?p=2',
    'http://x/back?from=1&p=#a',
  ]);
});
