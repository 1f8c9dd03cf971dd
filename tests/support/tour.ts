import type { Locator, Page, Request } from 'playwright';

/** Called on every page of the product once it has loaded, with the labels that lead there. */
export type Visit = (path: string[]) => Promise<void>;

const loadingMarks = '[data-regional-loading], [role=status][aria-label=加载中], table[aria-busy=true], .MuiSkeleton-root';

/** Returns a function that waits until the page has no pending requests and no loading indicator. */
export function watchLoading(page: Page) {
  const pending = new Set<Request>();
  page.on('request', request => request.resourceType() !== 'media' && pending.add(request));
  // A stream stays open, so it counts as done when its response starts.
  page.on('response', response => /event-stream/.test(response.headers()['content-type'] ?? '') && pending.delete(response.request()));
  page.on('requestfinished', request => pending.delete(request));
  page.on('requestfailed', request => pending.delete(request));
  const drawn = () => page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))));
  const isQuiet = async () => pending.size === 0 && (await page.locator(loadingMarks).filter({ visible: true }).count()) === 0;

  return async (path: string[]) => {
    const deadline = Date.now() + 100_000;
    // Require two quiet checks in a row, since a response can trigger the next request.
    for (let quiet = 0; quiet < 2; quiet = (await isQuiet()) ? quiet + 1 : 0) {
      if (Date.now() > deadline) throw new Error(`${path.join(' › ')} stays loading ${[...pending].map(request => request.url())}`);
      await drawn();
    }
  };
}

const labelOf = async (control: Locator) =>
  ((await control.getAttribute('aria-label')) || (await control.innerText())).trim().split('\n')[0];

/** Opens every page that the product's own navigation offers the signed-in member: sections, applications, their modules and tabs. */
export function tourOf(page: Page) {
  const loaded = watchLoading(page);
  const main = page.getByRole('main');
  const shown = (selector: string) => main.locator(selector).filter({ visible: true });
  const dialogs = page.locator('[role=dialog]').filter({ visible: true });
  const modules = shown(
    'nav:is([data-workspace-subnav], [data-application-module-navigation], [data-center-section-nav]) button:enabled, nav [data-workspace-view]',
  );
  const tabs = shown('[role=tablist]:not([aria-label^="AI 应用"]) [role=tab]:enabled');

  /** Closes a guide or notice that a page opens by itself, with Escape or else with its last button. */
  async function dismissDialogs(path: string[]) {
    for (let tries = 0; (await dialogs.count()) > 0; tries++) {
      if (tries === 6) throw new Error(`${path.join(' › ')}: a dialog can't be left`);
      if (tries % 2 === 0) await page.keyboard.press('Escape');
      else await dialogs.last().getByRole('button').last().click();
      await page.waitForFunction(() => !document.querySelector('.MuiDialog-container[style*="opacity: 0"]'));
      await loaded(path);
    }
  }

  /** Presses each control in turn, including those that a press reveals. */
  async function each(controls: Locator, path: string[], then: Visit) {
    for (let index = 0; index < (await controls.count()); index++) {
      const inner = [...path, await labelOf(controls.nth(index))];
      await controls.nth(index).click();
      await loaded(inner);
      await dismissDialogs(inner);
      await then(inner);
    }
  }

  return async (visit: Visit) => {
    async function throughTabs(path: string[]) {
      await visit(path);
      const selected = await tabs.and(page.locator('[aria-selected=true]')).allInnerTexts();
      await each(tabs, path, async inner => (selected.some(text => text.startsWith(inner.at(-1)!)) ? undefined : visit(inner)));
    }
    const throughModules = async (path: string[]) => ((await modules.count()) > 0 ? each(modules, path, throughTabs) : throughTabs(path));

    /** Follows a section's button to a page that no menu lists, possibly through a dialog. */
    async function throughLinkedPage(path: string[]) {
      const link = shown('[data-opens-page]');
      if ((await link.count()) === 0) return;
      const inner = [...path, await labelOf(link)];
      const opensDialog = (await link.getAttribute('aria-haspopup')) === 'dialog';
      await link.click();
      if (opensDialog) await dialogs.locator('[data-opens-page]').click();
      await loaded(inner);
      await throughModules(inner);
    }

    const sections = page.getByRole('navigation', { name: '主导航' }).getByRole('button').or(page.locator('[data-developer-center-nav]'));
    await sections.first().waitFor();
    await loaded([]);
    await dismissDialogs([]);
    await each(sections, [], async path => {
      await throughModules(path);
      await each(shown('[data-app-card=platform], [data-app-card=desktop]'), path, async inner => {
        await throughModules(inner);
        await sections.filter({ hasText: path[0] }).click();
        await loaded(path);
      });
      await throughLinkedPage(path);
    });

    const profile = page.locator('[data-sidebar-profile]');
    const links = page.getByRole('menu', { name: '个人菜单' }).locator('[data-opens-page]');
    await profile.click();
    await page.getByRole('menu').waitFor();
    await loaded(['个人菜单']);
    await each(links, [], async path => {
      await throughModules(path);
      await profile.click();
      await loaded(path);
    });
    await page.keyboard.press('Escape');
  };
}
