import { readFileSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { WebContents } from 'electron';
import { afterAll, beforeAll, expect, vi } from 'vitest';
import { browserBridge } from '../../common/bridge/browser';
import type { Recording } from '../../common/recording';
import type { BrowserSkillSpec } from '../../common/skill/spec';
import { startTestBrowser, type TestBrowser } from '../../src/browser/testing/browser';
import { createBrowserRecorder } from '../../src/recorder/browserRecorder';
import { createHand } from '../../src/recorder/testing/hand';
import type { SkillRunOptions } from '../../src/skills/skillRun';
import { setUpRunner } from '../../src/skills/testing/run';
import { compileRecording } from '../../standins/server/areas/browser/compileRecording';
import { type Answer, type Site, startSite } from './site';

export interface Person {
  /** Clicks the element that an expression returns, once it is stable and uncovered. */
  click(element: string): Promise<void>;
  doubleClick(element: string): Promise<void>;
  /** Presses the point that an expression returns, as soon as it returns one. */
  press(point: string): Promise<void>;
  drag(from: string, to: string): Promise<void>;
  /** Moves the pointer there and lets it rest. */
  hover(element: string): Promise<void>;
  type(text: string): void;
  key(name: string): void;
  until(condition: string): Promise<unknown>;
  /** Evaluates an expression in the page. */
  see: ReturnType<typeof createHand>['see'];
  /** Clicks an element and names the step in the menu that opens. */
  clickAs(node: string, element: string): Promise<void>;
  /** Names the step in the menu that is open. */
  choose(node: string): Promise<void>;
  /** Presses a button in the question about identical elements. */
  answer(label: string): Promise<void>;
  /** Switches the question about each click off. */
  withoutQuestions(): Promise<void>;
}
export interface TaughtPage {
  name: string;
  html: string;
  /** Starts with the question about each click on. */
  annotates?: boolean;
  teach(person: Person): Promise<unknown>;
  /** An expression and its expected final value after the demonstration, and after the run if that goes further. */
  outcome: [look: string, taught: unknown, ran?: unknown];
  /** The run must end with a failure, because it can't find what was shown. */
  fails?: true;
  /** The actions of the compiled skill that follow the opening of the page. */
  actions?: string;
}

/** Serves the files of the installed packages below /libs. */
export function installedFile(path: string): Answer | undefined {
  const file = /^\/libs\/([^?]*)/.exec(path)?.[1];
  if (!file) return undefined;
  const type = extname(file) === '.css' ? 'text/css' : 'text/javascript';
  return { body: readFileSync(join(__dirname, '../../node_modules', file)), headers: { 'content-type': type } };
}

/** The page of the application's own window. */
const host = '/host';

/** A browser in which a site's pages are taught with real input, and replayed in another one. */
export function setUpTeaching(pages: Extract<Parameters<typeof startSite>[0], (...request: never[]) => unknown>) {
  let site: Site;
  let browser: TestBrowser;
  beforeAll(async () => {
    site = await startSite(request => (request.url === host ? '' : pages(request)));
    browser = await startTestBrowser(`${site.origin}${host}`, { createRecorder: createBrowserRecorder });
    await browser.ask(browserBridge.setBounds, { x: 0, y: 0, width: 1200, height: 800 });
  });
  afterAll(async () => {
    browser.close();
    await site.close();
  });
  const setup = setUpRunner();

  return {
    /** Records what the person does on a page. */
    async teach(path: string, demonstrate: (person: Person) => Promise<unknown>, { annotates = false } = {}): Promise<Recording> {
      const hand = createHand(browser);
      const url = `${site.origin}${path}`;
      await browser.browserView.navigateActiveOrNew(url, false);
      await browser.ask(browserBridge.recordCancel);
      await browser.ask(browserBridge.recordStart, { url, title: '网页', intent: '' });
      await (annotates ? hand.capturing() : hand.withoutQuestions());
      await demonstrate(personAt(hand));
      const { recording } = (await browser.ask(browserBridge.recordStop)) as { recording: Recording };
      return recording;
    },
    /** Runs a skill in a new browser; `see` evaluates an expression in the page that it leaves. */
    async replay(spec: BrowserSkillSpec, options?: SkillRunOptions) {
      const { run, browser: other } = await setup.open('about:blank');
      return { result: await run(spec.steps, options, spec), see: other.see };
    },
  };
}

/** Teaches pages and replays them on a fresh page, which must end in the state that the user left. */
export function setUpTaughtPages(cases: TaughtPage[], more: (path: string) => Answer | undefined = () => undefined) {
  const { teach, replay } = setUpTeaching(({ url = '' }) => {
    const html = cases[Number(/^\/(\d+)$/.exec(url)?.[1])]?.html;
    return more(url) ?? `<!doctype html><meta charset="utf-8"><title>网页</title><body>${html ?? ''}`;
  });

  return async (taught: TaughtPage) => {
    const [look, expected, afterRun = expected] = taught.outcome;
    const demonstrate = async (person: Person) => {
      await taught.teach(person);
      await expect.poll(() => person.see(look), { timeout: patienceMs }).toEqual(expected);
    };
    const recording = await teach(`/${cases.indexOf(taught)}`, demonstrate, taught);

    const spec = compileRecording(recording);
    if (taught.actions) expect(spec.steps.map(({ action }) => action).join(' ')).toBe(`navigate ${taught.actions}`);
    const { result, see } = await replay(spec);
    if (taught.fails) expect(result.ok).toBe(false);
    else expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
    await expect.poll(() => see(look), { timeout: patienceMs }).toEqual(afterRun);
    return { recording, spec };
  };
}

/** The recorder's menu, whose shadow tree is open. */
const menu = `document.querySelector('#__qiwu_rec_node_menu')?.shadowRoot`;
const patienceMs = 60_000;
const steadyFrames = 5;

/** Returns the point of an expression once it rests. What opens may stand still for a frame or two before it moves to its place. */
export const steadily = (point: string) => `(async () => {
  const look = () => !document.getAnimations().some(({ playState }) => playState === 'running') && (${point});
  const first = look();
  for (let frame = 0; first && frame < ${steadyFrames}; frame++) {
    await new Promise(requestAnimationFrame);
    const { x, y } = look();
    if (x !== first.x || y !== first.y) return false;
  }
  return first;
})()`;
/** Longer than the shortest rest of the pointer that counts as a hover. */
const restMs = 250;

function personAt(hand: ReturnType<typeof createHand>): Person {
  const until = (condition: string) => vi.waitUntil(() => hand.see(`Boolean((${condition}))`), { timeout: patienceMs });
  const placeOf = (element: string) =>
    hand.see(
      steadily(`(element => {
        const { x, y, width, height } = element.getBoundingClientRect();
        const centre = { x: x + width / 2, y: y + height / 2 };
        return element.contains(element.getRootNode().elementFromPoint(centre.x, centre.y)) && centre;
      })(${element})`),
    );
  const reach = (element: string) =>
    vi.waitUntil(() => placeOf(element), { timeout: patienceMs }).catch(() => Promise.reject(new Error(`Can't reach ${element}`)));
  const click = async (element: string, times = 1) => hand.press(await reach(element), hand.active(), times);
  async function choose(node: string) {
    await until(menu);
    const buttons = `[...${menu}.querySelectorAll('button')].filter(one => one.textContent === '${node}')`;
    const button = `${buttons}.find(one => one.checkVisibility())`;
    await until(`${buttons}.length`);
    if (!(await hand.see(`Boolean(${button})`)))
      await hand.see(`${menu}.querySelector('details').toggleAttribute('open'), ${button}.scrollIntoView({ block: 'center' })`);
    await click(button);
    await until(`!${menu}`);
  }
  return {
    ...hand,
    until,
    click,
    doubleClick: element => click(element, 2),
    async hover(element) {
      const { x, y } = await reach(element);
      for (const by of [0, 1]) hand.active().sendInputEvent({ type: 'mouseMove', x: Math.round(x) + by, y: Math.round(y) });
      await new Promise(resolve => setTimeout(resolve, restMs));
    },
    choose,
    press: async point => hand.press(await vi.waitUntil(() => hand.see(point), { timeout: patienceMs })),
    async drag(from, to) {
      const page = hand.active();
      const [start, end] = [await hand.see(from), await hand.see(to)];
      const send = (type: 'mouseDown' | 'mouseMove' | 'mouseUp', x: number) =>
        page.sendInputEvent({
          type,
          x: Math.round(x),
          y: Math.round(start.y),
          button: 'left',
          clickCount: 1,
          modifiers: ['leftbuttondown'],
        });
      send('mouseMove', start.x);
      send('mouseDown', start.x);
      for (const part of [0.3, 0.6, 1]) send('mouseMove', start.x + (end.x - start.x) * part);
      send('mouseUp', end.x);
    },
    async clickAs(node, element) {
      await click(element);
      await choose(node);
    },
    answer: async label => hand.press(await vi.waitUntil(() => buttonInReview(hand.active(), label), { timeout: patienceMs })),
  };
}

interface ShownNode {
  nodeId: number;
  nodeName: string;
  nodeValue: string;
  attributes?: string[];
  children?: ShownNode[];
  shadowRoots?: ShownNode[];
}

/** The place of a button in the question about identical elements, whose shadow tree is closed to scripts. */
async function buttonInReview({ debugger: client }: WebContents, label: string) {
  if (!client.isAttached()) client.attach('1.3');
  const { root } = (await client.sendCommand('DOM.getDocument', { depth: -1, pierce: true })) as { root: ShownNode };
  const all = (node: ShownNode): ShownNode[] => [node, ...[...(node.children ?? []), ...(node.shadowRoots ?? [])].flatMap(all)];
  const review = all(root).find(({ attributes }) => attributes?.includes('__qiwu_rec_duplicate_review'));
  const button = review && all(review).find(node => node.nodeName === 'BUTTON' && node.children?.[0]?.nodeValue.includes(label));
  if (!button) return undefined;
  const { model } = await client.sendCommand('DOM.getBoxModel', { nodeId: button.nodeId });
  const [left, top, right, , , bottom] = model.border;
  return { x: (left + right) / 2, y: (top + bottom) / 2 };
}
