import type { WebContents } from 'electron';
import { expect, test, vi } from 'vitest';
import { keepOwnTab } from './ownTab';
import type { SkillRun } from './skillRun';
import { beginTabs, goToTaughtTab } from './tabs';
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
  await facade.switchAutomationTab(String(start.id));

  const { getActiveWebContents } = keepOwnTab({ ...facade, tabsOpenedBy: () => openedByStart, navigatePage: async (_page, url) => url });
  expect(getActiveWebContents()).toBe(start);
  await openFromStart();
  expect(getActiveWebContents()).toBe(openedByStart[1]);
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
  open.splice(0, 1, ...(tabs as typeof open));
  await goToTaughtTab(run, { id: 's', action: 'click', ui: { url: 'http://shop.test/orders' } } as never);
  expect(switchAutomationTab).toHaveBeenCalledTimes(switches);
});
