/*
 * Opens a tab, closes one, switches to one, or waits for one that appears by itself. Opening goes
 * straight to the browser and then waits for the arrival; the other commands first pick a tab from
 * a list by title, address or position. On success the tabs are noted on the run and the selected
 * one is stored under `into`. Failures become a failed entry, not an exception, unless the run was
 * aborted.
 */
import type { AutomationTab } from '../../browser';
import { waitForArrival } from '../ready';
import { askUntil } from '../settle';
import { hasWindowClosed, lookAtTabs, noteAwaited, noteTabs, seeLeftWindows } from '../tabs';
import { waitMs } from '../waitTimes';
import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

interface TabMatch {
  mode?: string;
  value?: unknown;
  index?: unknown;
}

/** Opens, awaits, closes or switches to a tab. */
export const tab: PageStepHandler = async (step, run) => {
  const entry = entryOf(step);
  const { browser, vars } = run;
  const command = String(step.command || 'wait-new');
  const isAwaiting = command === 'wait-new';
  const match: TabMatch = step.match && typeof step.match === 'object' ? step.match : {};

  function choose(tabs: AutomationTab[]): AutomationTab | undefined {
    const value = String(match.value ?? '');
    if (match.mode === 'title') return tabs.find(({ title }) => title.includes(value));
    if (match.mode === 'url') return tabs.find(({ url }) => url.includes(value));
    // Positions count from 1: 3 takes `tabs[2]`, while 0 and -4 are raised to the first tab. Text
    // such as "x" gives NaN, which finds no tab.
    if (match.mode === 'index') return tabs[Math.max(1, Math.floor(Number(match.index ?? 1))) - 1];
    return tabs.at(-1);
  }
  const awaitNew = () =>
    askUntil(run, {
      limitMs: Math.max(100, Number(step.timeoutMs) || waitMs.target),
      everyMs: waitMs.lookAtLoading,
      async ask() {
        const { tabs, isNew } = lookAtTabs(run);
        return choose(tabs.filter(isNew));
      },
      // A closed window ends the wait as well, though no tab was chosen; the step then succeeds
      // without a selected tab instead of running into the timeout.
      isGood: chosen => chosen !== undefined || hasWindowClosed(run),
    });

  try {
    let selected: AutomationTab | undefined;
    if (command === 'new') {
      const opened = browser.openAutomationTab(String(step.url ?? ''));
      // A task's own browser shows the tab at once, but answers when it has loaded.
      [selected] = await Promise.all([opened, run.requests.followLoad(run.page())]);
      // Asks for the run's page again, because the one followed above was taken before the opening
      // had finished.
      await run.requests.followLoad(run.page());
      const error = await waitForArrival(run, waitMs.document);
      if (error) return entry({ ok: false, reason: 'no-page', error });
    } else {
      if (isAwaiting) seeLeftWindows(run, step);
      const chosen = isAwaiting ? await awaitNew() : choose(browser.listAutomationTabs());
      if (!chosen && isAwaiting && hasWindowClosed(run)) return entry({ ok: true, command, tabCount: noteAwaited(run, step).length });
      if (!chosen) return entry({ ok: false, error: isAwaiting ? '等待新标签页超时' : '没有匹配的标签页' });
      selected = await (command === 'close' ? browser.closeAutomationTab(chosen.id) : browser.switchAutomationTab(chosen.id));
      await run.requests.followLoad(run.page());
    }
    const tabs = isAwaiting ? noteAwaited(run, step) : noteTabs(run);
    if (step.into) vars[step.into] = selected;
    return entry({ ok: true, command, tab: selected, tabCount: tabs.length });
  } catch (error) {
    // An abort has to end the whole run, so it must not turn into an ordinary failed step.
    if (run.signal.aborted) throw error;
    return entry({ ok: false, error: (error as Error).message });
  }
};
