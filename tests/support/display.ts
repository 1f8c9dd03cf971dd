/*
 * Runs a virtual X display and opens visible browser windows on it, so that tests can send input
 * by display coordinates. startDisplay resolves once the server has told its number, and the
 * windows opened by show are remembered until close.
 */
import { spawn } from 'node:child_process';
import { type Browser, chromium, type Page } from 'playwright';
import { launchOptions } from '../../standins/chromium';

export interface Display {
  /** The value for the `DISPLAY` variable. */
  name: string;
  /** Opens a browser window with this content on the display. */
  show(html: string): Promise<Page>;
  /** The display coordinates of an element's centre. */
  placeOf(page: Page, selector: string): Promise<{ x: number; y: number }>;
  close(): Promise<void>;
}

/** Starts a separate display for real mouse and keyboard input. */
export async function startDisplay(size = '1000x700'): Promise<Display> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', `${size}x24`, '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const name = await new Promise<string>((done, fail) => {
    // Covers a missing program and an early end. After the name is known, these calls change
    // nothing.
    server.once('error', fail).once('exit', () => fail(new Error('Xvfb ended')));
    // Xvfb picks a free number and writes it to descriptor 3, the fourth stdio entry: '99' and a
    // line break become ':99'.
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
        // Side borders count half each, and all the remaining height counts as above the page.
        // With a window of 1000x700 at 0,0 and a page of 1000x615, an element at 100,50 of 80x20
        // gives x 140 and y 145.
        const { x, y, width, height } = element.getBoundingClientRect();
        return {
          x: Math.round(window.screenX + (window.outerWidth - window.innerWidth) / 2 + x + width / 2),
          y: Math.round(window.screenY + window.outerHeight - window.innerHeight + y + height / 2),
        };
      }),
    async close() {
      // The browsers go first, while the display they draw on still runs.
      await Promise.all(browsers.map(browser => browser.close()));
      server.kill();
    },
  };
}
