import { changesPage } from '../../../common/skill/actions';
import {
  isSameRecord,
  itemsBelow,
  keepsFirstOwnWord,
  lastingText,
  rememberItems,
  type ShownItem,
  sharesItem,
  withoutClocks,
} from '../../../common/skill/listItems';
import type { ListItem, ListSelector, StepLocator } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { askUntil, limitOf, settle } from '../settle';
import { loadingBaseline } from '../site/lastAction';
import type { SkillRun } from '../skillRun';
import { placeOf } from '../tabs';
import { addressOf } from '../transport';
import { waitMs } from '../waitTimes';
import { createListClocks } from './clocks';

/** Items processed on one page; further ones are left out. */
export const maxItems = 200;

/** A time that runs has changed after this. */
const clockMs = 1_500;

export const bodyOf = (step: BrowserSkillStep, run: SkillRun) => (step.body ?? []).flatMap(id => run.flow.byId.get(String(id)) ?? []);

export const mayChangePage = (body: BrowserSkillStep[]) => body.some(({ action }) => changesPage(action));

/** A list, and the frame that shows it. */
interface ListPlace {
  over: ListSelector;
  locator?: StepLocator;
}

/** A list's locator has no frame information, so take it from the body's first target. */
export function listOfStep(step: BrowserSkillStep, run: SkillRun): ListPlace {
  const [target] = bodyOf(step, run).flatMap(({ locator, fields }): StepLocator[] => locator ?? fields?.[0]?.locator ?? []);
  return { over: step.over ?? {}, ...(target?.frameUrl && { locator: { inFrame: true, frameUrl: target.frameUrl } }) };
}

/** Whether the run's page has left the address of a list and shows none of its items. */
export const isElsewhere = (run: SkillRun, at: string, shown: readonly ListItem[], items: readonly ListItem[]) =>
  placeOf(addressOf(run.page())) !== at && !sharesItem(shown, items);

/** Whether a list begins with all known items, each in its element, though they may say something else by now, such as the time left. */
const standStill = (known: readonly ListItem[], now: readonly ListItem[]) =>
  known.every((old, at) => old.id === now[at]?.id && (isSameRecord(old, now[at]) || keepsFirstOwnWord(old, now[at])));

interface ListPage {
  items: ListItem[];
  /** Items beyond the limit included. */
  total: number;
  /** A limit has left out more. */
  isCut?: boolean;
  /** What the list holds, if it draws only what is in view. */
  whole?: readonly ListItem[];
}

/** The list of a loop step as the run's page shows it. */
export function createShownList(step: BrowserSkillStep, run: SkillRun) {
  /** What has been found about the items. */
  let found: Pick<ListSelector, 'record' | 'isCounted' | 'hasClock'> = {};
  function shown(): ListPlace {
    const { over, locator } = listOfStep(step, run);
    return { over: { ...over, ...found }, locator };
  }
  const announced: number[] = [];
  const clocks = createListClocks();

  const ask = () => run.operate(run.page(), { kind: 'listItems', ...shown(), max: maxItems });

  /** Whether a time that items show runs. Each that does is to be known. */
  async function showsClock(items: readonly ShownItem[]): Promise<boolean> {
    if (items.every(({ text }) => withoutClocks(text) === text)) return false;
    const texts = new Map(items.map(({ id, text }) => [id, text]));
    for (let looksLeft = clockMs / waitMs.look; looksLeft > 0; looksLeft--) {
      await run.waitDuration(waitMs.look);
      const now = await ask();
      // Some pages draw their lists anew each second.
      if (now.status === 'ok')
        for (const [at, { id, text }] of now.items.entries()) clocks.compare(texts.get(id) ?? items[at]?.text ?? '', text);
    }
    return clocks.run();
  }

  async function read(): Promise<ListPage> {
    const answer = await ask();
    if (answer.status !== 'ok') return { items: [], total: 0 };
    announced[announced.length > 0 ? 1 : 0] = answer.announced;
    const hasClock = found.hasClock ?? (answer.total > 0 ? await showsClock(answer.items) : undefined);
    found = { record: answer.record, isCounted: answer.isCounted, hasClock };
    return { items: rememberItems(shown().over, hasClock ? clocks.tellApart(answer.items, answer.at) : answer.items), total: answer.total };
  }

  /** What the list says, without times that run; empty if it can't be read. */
  async function readSig(): Promise<{ sig: string; busy: boolean }> {
    const answer = await run.operate(run.page(), { kind: 'listSig', ...shown(), loadingBaseline: loadingBaseline(run, step) });
    return answer.status === 'ok' ? { sig: lastingText(found, answer.sig), busy: answer.busy } : { sig: '', busy: false };
  }

  /** The items that the list loads or draws only when it is scrolled on, up to the limit; none at its end. With `undrawn`, nothing is loaded. */
  async function readOn(known: readonly ListItem[], undrawn = false): Promise<{ items: ListItem[]; isCut?: true }> {
    const page = run.page();
    const scrolled = await run.operate(page, { kind: 'scrollOn', ...shown(), undrawn });
    if (scrolled.status !== 'ok' || !scrolled.moved) return { items: [] };
    // Where the page or the computer is busy, the list loads later, and each look takes longer: the looks count, not the time.
    let looksLeft = waitMs.afterListScrolling / waitMs.lookAtLoading;
    // What has come last counts too, though it wasn't there for long.
    let more = undefined as ListItem[] | undefined;
    const wait = () =>
      settle(run, {
        limitMs: waitMs.lookAtLoading,
        everyMs: waitMs.lookAtLoading,
        isUnderWay: () => run.requests.isPending(page) || looksLeft-- > 0,
        async look() {
          const now = await read();
          const items = standStill(known, now.items) ? now.items.slice(known.length) : itemsBelow(known, now.items);
          more = items.length > 0 || now.total > maxItems ? items : undefined;
          return more && { found: true, stableMs: waitMs.stableDrawing, sign: `${now.total} ${items.at(-1)?.text}` };
        },
      });
    await run.requests.goOnActing(page, wait);
    if (!more) return { items: [] };
    const items = more.slice(0, maxItems - known.length);
    return items.length < more.length || known.length >= maxItems ? { items, isCut: true } : { items };
  }

  return {
    /** How many records the list has had and has now, on all pages; 0 if the page doesn't tell. */
    counts: () => ({ first: announced[0] ?? 0, now: announced.at(-1) ?? 0 }),
    read,
    readOn,
    fingerprint: async () => (await readSig()).sig,
    /**
     * For a list that is going to be changed: loads what it loads only when it is scrolled on, since what appears later may come of the changes.
     */
    async readWhole(beginning: ListPage): Promise<ListPage> {
      const known = [...beginning.items];
      let more: Awaited<ReturnType<typeof readOn>>;
      do {
        more = await readOn(known);
        known.push(...more.items);
      } while (more.items.length > 0 && !more.isCut);
      await run.operate(run.page(), { kind: 'scrollOn', ...shown(), begins: true });
      if (known.length === beginning.items.length) return beginning;
      const again = await askUntil(run, {
        limitMs: waitMs.dialog,
        everyMs: waitMs.lookAtLoading,
        ask: read,
        isGood: ({ items }) => sharesItem(items.slice(0, 1), beginning.items.slice(0, 1)),
      });
      return { ...again, isCut: more.isCut, ...(again.total < known.length && { whole: known }) };
    },
    /** The item after the last known one, in a list that draws only what is in view. What isn't part of `whole` has come with the changes. */
    async readNext(known: readonly ListItem[], whole: readonly ListItem[]): Promise<ListItem | undefined> {
      const next = (items: readonly ListItem[]) => items.find(item => sharesItem(whole, [item]));
      return next(itemsBelow(known, (await read()).items)) ?? next((await readOn(known)).items);
    },
    /** Reads a first page again that seems empty, then searches for the list around the first body step's target. */
    async recover(): Promise<ListPage & { selector?: string }> {
      await run.waitDuration(waitMs.beforeRecount);
      const again = await askUntil(run, {
        limitMs: 2 * waitMs.beforeRecount,
        everyMs: waitMs.beforeRecount,
        ask: read,
        isGood: ({ total }) => total > 0,
      });
      if (again.total > 0) return again;
      const target = bodyOf(step, run).find(({ locator }) => locator)?.locator;
      const found = target && (await run.operate(run.page(), { kind: 'deriveItems', locator: { ...target, scope: undefined } }));
      if (found?.status !== 'ok' || !found.sel || !(found.count >= 1)) return { items: [], total: 0 };
      step.over = { ...step.over, css: found.sel };
      return { ...(await read()), selector: found.sel };
    },
    /** The number of items once the list is stable; undefined on timeout. */
    ready(): Promise<number | undefined> {
      const page = run.page();
      const limitMs = limitOf(step.waitForMs);
      return settle(run, {
        limitMs,
        everyMs: waitMs.look,
        async look() {
          if (run.requests.isPending(page)) return undefined;
          const answer = await run.operate(page, { kind: 'listState', ...shown(), loadingBaseline: loadingBaseline(run, step) });
          if (answer.status !== 'ok' || answer.busy || !(answer.count > 0 || answer.explicitEmpty)) return undefined;
          if (answer.count === 0 && run.requests.isIncomplete(page)) return undefined;
          return { found: answer.count, stableMs: waitMs.stableTarget };
        },
        onWait: isFirst => isFirst && run.progress({ stage: 'waiting-for-list', stepId: step.id, timeoutMs: limitMs }),
      });
    },
    /** Waits until the list shows other items than before; false if it doesn't change. */
    async hasChanged(sig: string, items: readonly ListItem[]): Promise<boolean> {
      const page = run.page();
      await run.requests.settled(page); // however short the list's own limit is
      const limitMs = limitOf(step.waitForMs);
      const isOther = async () => {
        const now = await read();
        return now.total > 0 && !sharesItem(items, now.items);
      };
      const hasChanged = await settle(run, {
        limitMs,
        everyMs: waitMs.look,
        async look() {
          const now = await readSig();
          if (now.busy || !now.sig) return undefined;
          return now.sig !== sig || (await isOther()) ? { found: true } : undefined;
        },
        onWait: () => run.progress({ stage: 'waiting-for-list-change', stepId: step.id, timeoutMs: limitMs }),
      });
      return hasChanged ?? false;
    },
    /** Whether an item is still there once the list stands still; undefined if there is no list at all. */
    holds: (item: ListItem): Promise<boolean | undefined> =>
      settle(run, {
        limitMs: limitOf(step.waitForMs),
        everyMs: waitMs.look,
        async look() {
          const { locator } = shown();
          if ((await run.operate(run.page(), { kind: 'itemText', item, locator })).status === 'ok') return { found: true };
          const state = await run.operate(run.page(), { kind: 'listState', ...shown() });
          const isStill = state.status === 'ok' && !state.busy && (state.count > 0 || state.explicitEmpty);
          return isStill ? { found: false, stableMs: waitMs.stableList } : undefined;
        },
      }),
  };
}
export type ShownList = ReturnType<typeof createShownList>;
