import type { WebContents } from 'electron';
import { expect, test } from 'vitest';
import { keepOwnTab } from './ownTab';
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
