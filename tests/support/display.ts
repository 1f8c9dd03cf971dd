import { spawn } from 'node:child_process';
import { type Browser, chromium, type Page } from 'playwright';
import { launchOptions } from '../../standins/chromium';

export interface Display {
  /** For the variable `DISPLAY`. */
  name: string;
  /** A browser window that lies on the display, with this content. */
  show(html: string): Promise<Page>;
  /** Where on the display the middle of an element is. */
  placeOf(page: Page, selector: string): Promise<{ x: number; y: number }>;
  close(): Promise<void>;
}

/** A display of its own for real mouse and keyboard. */
export async function startDisplay(size = '1000x700'): Promise<Display> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const name = await new Promise<string>((done, fail) => {
    server.once('error', fail).once('exit', () => fail(new Error('Xvfb ended')));
    server.stdio[3]!.once('data', number => done(`:${String(number).trim()}`));
  });
  const browsers: Browser[] = [];
  return {
    name,
    async show(html) {
      const browser = await chromium.launch({
        headless: false,
        ...launchOptions('--window-position=0,0', `--window-size=${size.replace('x', ',')}`),
        env: { ...process.env, DISPLAY: name } as Record<string, string>,
      });
      browsers.push(browser);
      const page = await browser.newPage({ viewport: null });
      await page.setContent(html);
      return page;
    },
    placeOf: (page, selector) =>
      page.locator(selector).evaluate(element => {
        const { x, y, width, height } = element.getBoundingClientRect();
        return {
          x: Math.round(window.screenX + (window.outerWidth - window.innerWidth) / 2 + x + width / 2),
          y: Math.round(window.screenY + window.outerHeight - window.innerHeight + y + height / 2),
        };
      }),
    async close() {
      await Promise.all(browsers.map(browser => browser.close()));
      server.kill();
    },
  };
}
