import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ChromiumProcess } from './chromiumProcess';
import { clipboard } from './clipboard';
import type { DevtoolsSession } from './devtools';
import type { WebContents } from './webContents';

// Each Chromium has a clipboard of its own. A page that may use it, because it is a file, connects it to the common one.
const bridges = new WeakMap<ChromiumProcess, Promise<DevtoolsSession>>();

function bridge(chromium: ChromiumProcess): Promise<DevtoolsSession> {
  let opened = bridges.get(chromium);
  if (!opened) bridges.set(chromium, (opened = open(chromium)));
  return opened;
}

async function open(chromium: ChromiumProcess): Promise<DevtoolsSession> {
  const { session } = await chromium.createPage();
  session.tell('Page.enable');
  session.tell('Emulation.setFocusEmulationEnabled', { enabled: true });
  await session.send('Runtime.runIfWaitingForDebugger');
  const loaded = new Promise(done => session.once('Page.loadEventFired', done));
  await session.send('Page.navigate', { url: pathToFileURL(join(__dirname, '../../package.json')).href });
  await loaded;
  return session;
}

async function run(page: WebContents, expression: string): Promise<string | undefined> {
  const { chromium } = await page.session.home();
  const session = await bridge(chromium);
  const { result } = await session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });
  return typeof result.value === 'string' ? result.value : undefined;
}

/** After a copy in a page: what it put on its Chromium's clipboard is everybody's. */
export async function takeCopied(page: WebContents): Promise<string | undefined> {
  await page.command('Runtime.evaluate', { expression: '0' }); // the key before it has been handled
  const text = await run(page, 'navigator.clipboard.readText()');
  if (text) clipboard.writeText(text);
  return text;
}

/** Before a paste: the page's Chromium gets what lies on the common clipboard. */
export async function offerToPaste(page: WebContents) {
  await run(page, `navigator.clipboard.writeText(${JSON.stringify(clipboard.readText())})`);
}
