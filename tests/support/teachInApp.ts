import type { Page } from 'playwright';
import { afterAll, beforeAll, expect } from 'vitest';
import type { Qiwu } from '../../common/bridge/index';
import type { Recording } from '../../common/recording';
import type { SkillRunResult } from '../../common/skill/run';
import type { BrowserSkillSpec } from '../../common/skill/spec';
import { compileRecording } from '../../standins/server/areas/browser/compileRecording';
import { launchApp, patienceMs, type RunningApp } from './app';
import { type Site, startSite } from './site';
import { withoutQuestions } from './withoutQuestions';

declare const qiwu: Qiwu;

/** Teaches and runs a site's pages in the whole application, which is on Electron as users have it. */
export function setUpTeachingInApp(pages: Extract<Parameters<typeof startSite>[0], (...request: never[]) => unknown>) {
  let site: Site;
  let app: RunningApp;
  let answering: NodeJS.Timeout;
  beforeAll(async () => {
    site = await startSite(request => (request.url === '/' ? '<title>主界面</title>' : pages(request)));
    app = await launchApp({ env: { QIWU_APP_DEV_URL: `${site.origin}/`, QIWU_API_DEV: site.origin } });
    const accept = async () => {
      for (const { id } of (await app.desktop.desk()).dialogs) await app.desktop.answerDialog(id, { button: '确定' });
    };
    answering = setInterval(() => void accept().catch(() => {}), 200); // the page may have withdrawn it
  });
  afterAll(async () => {
    clearInterval(answering);
    await app?.close();
    await site.close();
  });
  /** The page of the application's own window. */
  async function ownPage(): Promise<Page> {
    await expect.poll(app.output, { timeout: patienceMs }).toContain('界面已就绪');
    return (await app.page('主界面')).page;
  }

  return {
    site: () => site,
    /** Records what a person does on a page, without the question about each click. */
    async teach(path: string, demonstrate: (tab: Page) => Promise<unknown>): Promise<BrowserSkillSpec> {
      const page = await ownPage();
      const url = site.origin + path;
      await page.evaluate(() => qiwu.browser.setBounds({ x: 0, y: 0, width: 1200, height: 800 }));
      await page.evaluate(address => qiwu.browser.newTab(address), url);
      const { page: tab } = await app.page(url);
      tab.context().on('dialog', () => {}); // left to the person at the desktop
      await page.evaluate(address => qiwu.browser.recordStart({ url: address, title: '网页', intent: '' }), url);
      await withoutQuestions(tab);
      await demonstrate(tab);
      const { recording } = (await page.evaluate(() => qiwu.browser.recordStop())) as { recording: Recording };
      await page.evaluate(async () => qiwu.browser.closeTab((await qiwu.browser.getState()).activeId!));
      return compileRecording(recording);
    },
    /** Runs a task in a window of its own. */
    async run(spec: BrowserSkillSpec): Promise<SkillRunResult> {
      const page = await ownPage();
      const { result = '{}' } = await page.evaluate(text => qiwu.browser.runSkillInWindow(text), JSON.stringify(spec));
      return JSON.parse(result);
    },
  };
}
