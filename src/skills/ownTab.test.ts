/*
 * Runs the tab tracking of keepOwnTab against a test browser, where a fake tabsOpenedBy decides
 * which page counts as the opener of which tab. Calls on the facade stand for the user or a page,
 * while calls on the wrapped browser are steps of the run. The last test replaces the browser with
 * a plain list of tabs and counts the switches.
 */
import type { WebContents } from 'electron';
import { expect, test, vi } from 'vitest';
import { keepOwnTab } from './ownTab';
import type { SkillRun } from './skillRun';
import { beginTabs, goToTaughtTab, lookAtTabs, resetTabs } from './tabs';
import { openTestBrowser } from './testing/run';

test('a run follows the tabs that its page opens, but not those that the user had opened from it before', async () => {
  const { facade, page, dispose } = await openTestBrowser();
  const start = page();
  const openedByStart: WebContents[] = [];
  async function openFromStart() {
    await facade.openAutomationTab('about:blank');
    openedByStart.push(page());
  }
  await openFromStart();
  // The run takes the tab in front as its own when keepOwnTab is called, so start must be in front
  // again by then.
  await facade.switchAutomationTab(String(start.id));

  // Without both tabsOpenedBy and navigatePage, keepOwnTab would return the browser unchanged. The
  // array is read anew at each look, so the tab pushed later is found.
  const { getActiveWebContents } = keepOwnTab({ ...facade, tabsOpenedBy: () => openedByStart, navigatePage: async (_page, url) => url });
  expect(getActiveWebContents()).toBe(start);
  await openFromStart();
  expect(getActiveWebContents()).toBe(openedByStart[1]);
  dispose();
});

test('the next row closes what the run has opened, but not the tab that the user has opened meanwhile', async () => {
  const { facade, page, dispose } = await openTestBrowser();
  const start = page();
  const openers = new Map<WebContents, WebContents>();
  async function openFrom(opener: WebContents) {
    await facade.openAutomationTab('about:blank');
    openers.set(page(), opener);
  }
  const tabsOpenedBy = (opener: WebContents) =>
    [...openers].flatMap(([opened, by]) => (by === opener && !opened.isDestroyed() ? opened : []));
  const browser = keepOwnTab({ ...facade, tabsOpenedBy, navigatePage: async (_page, url) => url });
  const run = { browser, openedWindows: [] } as unknown as SkillRun;
  beginTabs(run);

  await openFrom(start);
  await openFrom(page());
  await browser.openAutomationTab('about:blank');
  // Goes past the wrapper and records no opener, so nothing links this tab to the run.
  await facade.openAutomationTab('about:blank'); // by the user
  const ofUser = page();
  const { tabs, isNew } = lookAtTabs(run);
  // One tab opened by start, one opened by that tab, and one by a step.
  expect(tabs.filter(isNew)).toHaveLength(3);
  await resetTabs(run);
  expect(facade.listAutomationTabs().map(({ id }) => Number(id))).toEqual([start.id, ofUser.id]);
  expect(browser.getActiveWebContents()).toBe(start);
  dispose();
});

test('a run whose tab the user has closed goes on in another one, not in the user’s', async () => {
  const { facade, page, dispose } = await openTestBrowser();
  const ofUser = page();
  let loaded: Promise<unknown> | undefined;
  const tabForRun = () => {
    // Not awaited, because tabForRun must return its page at once; the test waits for the load
    // later.
    loaded = facade.openAutomationTab('about:blank');
    return page();
  };
  const browser = keepOwnTab({ ...facade, tabForRun, tabsOpenedBy: () => [], navigatePage: async (_page, url) => url }, true);
  const run = { browser, openedWindows: [] } as unknown as SkillRun;
  beginTabs(run);
  await loaded;
  await facade.closeAutomationTab(String(browser.getActiveWebContents()!.id));
  expect(page()).toBe(ofUser);

  // The run's tab is destroyed and has no opener to return to, so this calls tabForRun again and
  // replaces the promise in loaded.
  const next = browser.getActiveWebContents();
  await loaded;
  await resetTabs(run);
  expect(next).not.toBe(ofUser);
  expect(browser.getActiveWebContents()).toBe(next);
  dispose();
});

test.each([
  ['a run goes back to the tab on which a step was taught', true, 1],
  ['a run in a window of its own leaves the user’s tabs alone', false, 0],
])('%s', async (_behaviour, isInTabs, switches) => {
  const switchAutomationTab = vi.fn();
  const tabs = [
    { id: '1', url: 'http://shop.test/orders?page=2', active: false },
    { id: '2', url: 'http://shop.test/print', active: isInTabs },
  ];
  const open = [{ ...tabs[0], active: isInTabs }];
  const run = { browser: { listAutomationTabs: () => open, switchAutomationTab } } as unknown as SkillRun;
  beginTabs(run);
  // Changes the array in place, since listAutomationTabs returns this same one: the second tab
  // appears only after beginTabs.
  open.splice(0, 1, ...(tabs as typeof open));
  await goToTaughtTab(run, { id: 's', action: 'click', ui: { url: 'http://shop.test/orders' } } as never);
  expect(switchAutomationTab).toHaveBeenCalledTimes(switches);
});
