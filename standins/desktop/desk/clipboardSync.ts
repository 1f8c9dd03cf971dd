import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ChromiumProcess } from '../chromium/chromiumProcess';
import type { DevtoolsSession } from '../chromium/devtools';
import type { WebContents } from '../page/webContents';
import { root } from '../root';
import { clipboard } from '../system/clipboard';

// Each Chromium has its own clipboard. A file page, which may access it, connects it to the shared clipboard.
const bridges = new WeakMap<ChromiumProcess, Promise<DevtoolsSession>>();

function bridge(chromium: ChromiumProcess): Promise<DevtoolsSession> {
  let opened = bridges.get(chromium);
  if (!opened) bridges.set(chromium, (opened = open(chromium)));
  return opened;
}

async function open(chromium: ChromiumProcess): Promise<DevtoolsSession> {
  const { session } = await chromium.createPage();
  session.trySend('Page.enable');
  session.trySend('Emulation.setFocusEmulationEnabled', { enabled: true });
  await session.send('Runtime.runIfWaitingForDebugger');
  session.trySend('Runtime.enable');
  session.trySend('Runtime.addBinding', { name: 'copied' });
  session.on('Runtime.bindingCalled', ({ payload: text }) => {
    if (text && text !== clipboard.readText()) clipboard.writeText(text);
  });
  const loaded = new Promise(done => session.once('Page.loadEventFired', done));
  await session.send('Page.navigate', { url: pathToFileURL(join(root, 'package.json')).href });
  await loaded;
  await run(session, `navigator.clipboard.addEventListener('clipboardchange', async () => copied(await navigator.clipboard.readText()))`);
  return session;
}

const run = (session: DevtoolsSession, expression: string) =>
  session.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true });

/** From now on, text copied in this session's pages goes to the shared clipboard. */
export async function shareClipboard(page: WebContents) {
  await bridge((await page.session.home()).chromium);
}

/** Before a paste, gives the page's Chromium the shared clipboard's content, or a picture. */
export async function offerToPaste(page: WebContents, pngInBase64?: string) {
  const session = await bridge((await page.session.home()).chromium);
  const picture = `fetch('data:image/png;base64,${pngInBase64}').then(answer => answer.blob())
    .then(blob => navigator.clipboard.write([new ClipboardItem({ 'image/png': blob })]))`;
  await run(session, pngInBase64 ? picture : `navigator.clipboard.writeText(${JSON.stringify(clipboard.readText())})`);
}
