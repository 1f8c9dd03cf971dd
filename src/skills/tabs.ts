import type { BrowserSkillStep } from '../../common/skill/spec';
import type { AutomationTab } from '../browser';
import { perRun } from './perRun';
import { settle } from './settle';
import type { SkillRun } from './skillRun';
import { waitMs } from './waitTimes';

const stateOf = perRun(() => ({
  /** The tabs when a step last looked. */
  known: new Set<string>(),
  /** How many windows the run's pages had opened by then. */
  opened: 0,
  /** What the last step that awaited a window has found: the tabs known before, and how many windows it has left to the steps just after it. */
  awaited: { by: '', known: new Set<string>(), left: 0 },
  /** Whether a step has awaited a window that may still be at work by itself. */
  isWorking: false,
  /** Those that were open when the run began, and the one it began on. */
  initial: new Set<string>(),
  primary: '',
}));

/** Call when a run begins. */
export function beginTabs(run: SkillRun) {
  const tabs = run.browser.listAutomationTabs();
  const ids = tabs.map(({ id }) => id);
  Object.assign(stateOf(run), { known: new Set(ids), initial: new Set(ids), primary: (tabs.find(tab => tab.active) ?? tabs[0])?.id ?? '' });
}

/** Looks at the tabs; `isNew` tells those that have been opened for the run since the last call of `noteTabs`. */
export function lookAtTabs(run: SkillRun): { tabs: AutomationTab[]; isNew(tab: AutomationTab): boolean } {
  const { known } = stateOf(run);
  return { tabs: run.browser.listAutomationTabs(), isNew: ({ id }) => !known.has(id) && isOpenedForRun(run, id) };
}

/** Whether a page has opened a window since the last call of `noteTabs` that has closed again, as those do in which sites print. */
export const hasWindowClosed = (run: SkillRun) => run.openedWindows.slice(stateOf(run).opened).some(page => page.isDestroyed());

/** Call before a step awaits a window. Those that the step just before it has seen, too, are new once more: each was awaited by a step of its own. */
export function seeLeftWindows(run: SkillRun, { id }: BrowserSkillStep) {
  const state = stateOf(run);
  const { by, known, left } = state.awaited;
  const steps = run.flow.spec.steps.filter(step => step?.enabled !== false);
  const before = steps[steps.findIndex(step => step.id === id) - 1];
  if (left > 0 && before?.id === by) Object.assign(state, { known, opened: state.opened - left });
}

/** Call instead of `noteTabs` when a step has awaited a window. */
export function noteAwaited(run: SkillRun, { id }: BrowserSkillStep): AutomationTab[] {
  const state = stateOf(run);
  state.awaited = { by: id, known: state.known, left: run.openedWindows.length - state.opened - 1 };
  state.isWorking = true;
  return noteTabs(run);
}

/**
 * Call before awaited windows may be closed. Some save or print only a while after they have loaded, and nothing on them tells it. The wait ends
 * when they close themselves.
 */
export async function letWindowsWork(run: SkillRun): Promise<void> {
  const state = stateOf(run);
  if (!state.isWorking) return;
  const open = () => run.openedWindows.filter(page => !page.isDestroyed());
  await settle(run, {
    limitMs: waitMs.document,
    everyMs: waitMs.lookAtLoading,
    async look() {
      if (open().some(page => page.isWaitingForResponse())) run.windowArrivedAt = Date.now();
      return open().length === 0 || Date.now() - run.windowArrivedAt >= waitMs.lateSending ? { found: true } : undefined;
    },
  });
  state.isWorking = false;
  for (const page of open()) await run.requests.complete(page);
}

export function noteTabs(run: SkillRun): AutomationTab[] {
  const tabs = run.browser.listAutomationTabs();
  Object.assign(stateOf(run), { known: new Set(tabs.map(({ id }) => id)), opened: run.openedWindows.length });
  return tabs;
}

/** Whether a tab has been opened for the run since it began, rather than by the user. */
const isOpenedForRun = (run: SkillRun, id: string) => !stateOf(run).initial.has(id) && (run.browser.isOpenedByRun?.(id) ?? true);

/** An address without its query: recorded search terms and record numbers are those of the demonstration. */
export function placeOf(address = '') {
  const { origin, pathname, hash } = URL.parse(address) ?? {};
  return pathname === undefined ? '' : `${origin}${pathname}${hash?.split('?')[0]}`;
}

/** Goes to the tab on which a step was taught. The user had gone back to it, or closed the one that is active now. */
export async function goToTaughtTab(run: SkillRun, { ui, locator }: BrowserSkillStep): Promise<void> {
  const taught = placeOf(ui?.url);
  if (!taught || locator?.inFrame) return;
  const { primary } = stateOf(run);
  const tabs = run.browser.listAutomationTabs();
  if (!tabs.some(({ active }) => active)) return; // the run works in a window of its own, and the tabs are the user's
  const ofRun = tabs.filter(({ id, active }) => active || id === primary || isOpenedForRun(run, id));
  const [tab, ...others] = ofRun.filter(({ url }) => placeOf(url) === taught);
  if (tab && others.length === 0 && !tab.active) await run.browser.switchAutomationTab(tab.id);
}

/** Returns to the tabs that were open when the run began, and closes those that it has opened since. */
export async function resetTabs(run: SkillRun): Promise<void> {
  const { browser } = run;
  const state = stateOf(run);
  const { initial } = state;
  /** A tab that has already closed needs no clean-up. */
  const tolerate = <Value>(work: Promise<Value>) => work.catch(() => undefined);
  const first = browser.listAutomationTabs();
  const activeOrFirst = first.find(({ active }) => active) ?? first[0];
  if (initial.size === 0 && activeOrFirst) {
    initial.add(activeOrFirst.id);
    state.primary = activeOrFirst.id;
  }
  const opened = first.filter(({ id }) => isOpenedForRun(run, id));
  for (const { id } of opened) await tolerate(browser.closeAutomationTab(id));

  const tabs = noteTabs(run);
  const isInitial = ({ id }: { id: string }) => initial.has(id);
  const primary = tabs.find(({ id }) => id === state.primary) ?? tabs.find(({ active }) => active) ?? tabs.find(isInitial) ?? tabs[0];
  if (!primary) return;
  const shown = primary.active ? primary : ((await tolerate(browser.switchAutomationTab(primary.id))) ?? primary);
  state.primary = shown.id;
  if (initial.size === 0) initial.add(shown.id);
}

/** Keeps a list's own tab for it while its items open others. The flow goes on where the last item has ended. */
export function createListTabs(run: SkillRun) {
  const { browser } = run;
  const page = run.page();
  const own = browser.listAutomationTabs().find(({ active }) => active)?.id;
  const atStart = new Set(browser.listAutomationTabs().map(({ id }) => id));
  let last: string | undefined;

  /** The user may open tabs meanwhile, in the main window's browser. */
  function openedByItems() {
    const ofPage = browser.tabsOpenedBy?.(page).map(({ id }) => String(id));
    return browser.listAutomationTabs().filter(({ id }) => !atStart.has(id) && (ofPage?.includes(id) ?? true));
  }
  async function show(id: string | undefined): Promise<boolean> {
    const tab = browser.listAutomationTabs().find(tab => tab.id === id);
    if (!tab || tab.active) return false;
    await browser.switchAutomationTab(tab.id);
    await run.requests.followLoad(run.page());
    return true;
  }

  const tabs = {
    /** Call to see whether the list has more. */
    async toList() {
      const now = browser.listAutomationTabs().find(({ active }) => active)?.id;
      if (await show(own)) last = now;
    },
    /** Call before the next item: what earlier ones have opened is closed. */
    async beforeItem() {
      await tabs.toList();
      last = undefined;
      const opened = openedByItems();
      if (opened.length > 0) await letWindowsWork(run);
      for (const { id } of opened) await browser.closeAutomationTab(id).catch(() => undefined); // it has just closed itself
      if (opened.length > 0) noteTabs(run);
    },
    /** Call when the list is done. */
    end: () => show(last),
  };
  return tabs;
}
export type ListTabs = ReturnType<typeof createListTabs>;
