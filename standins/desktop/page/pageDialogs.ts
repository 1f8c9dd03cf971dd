/*
 * Connects dialogs opened by a page with the application's dialogs. Script dialogs become a
 * `-run-dialog` event with a reply function, which the listener from `showPageDialogs` answers by
 * a message box. Leaving a page and choosing files are handled without that event. The page's
 * script stands still until the reply, so whoever takes over `-run-dialog` must call it.
 */
import type { OpenDialogOptions } from 'electron';
import { createEvent } from '../app/event';
import type { DevtoolsSession } from '../chromium/devtools';
import { dialog } from '../system/dialogs';
import { BrowserWindow } from '../window/browserWindow';
import type { WebContents } from './webContents';

/** The dialogs that pages open themselves: `alert`, `confirm`, and the choice of files for a field. */
export function handlePageDialogs(page: WebContents, session: DevtoolsSession) {
  session.on('Page.javascriptDialogOpening', ({ type, message, frameId }) => {
    const reply = (accept: boolean) => session.trySend('Page.handleJavaScriptDialog', { accept });
    if (type === 'beforeunload') {
      // As in Electron, the page stays unless a listener prevents that.
      const event = createEvent();
      page.emit('will-prevent-unload', event);
      // To accept means to leave the page. Listeners run synchronously, so the flag is already
      // settled here.
      return reply(event.defaultPrevented);
    }
    page.emit('-run-dialog', { frame: page.frames.get(frameId) ?? page.mainFrame, dialogType: type, messageText: message }, reply);
  });
  session.on('Page.javascriptDialogClosed', () => page.emit('-cancel-dialogs'));

  // Chromium then opens no file chooser of its own and reports the request instead.
  session.trySend('Page.setInterceptFileChooserDialog', { enabled: true });
  session.on('Page.fileChooserOpened', async ({ mode, backendNodeId }) => {
    // Without a node there is no field that could receive the files.
    if (backendNodeId === undefined) return;
    const { node } = await session.send('DOM.describeNode', { backendNodeId });
    const attributes = node.attributes ?? [];
    const folder = attributes.includes('webkitdirectory');
    // Attributes are a flat list of names and values. In `['type', 'file', 'accept', '.png']` the
    // name is at 2, so the value is at 3. If it is absent, -1 + 1 = 0 selects the index past the
    // end, which gives the empty text.
    const accept = attributes[attributes.indexOf('accept') + 1 || attributes.length] ?? '';
    // For example, `image/jpeg, .gif` gives `jpg`, `jpeg` and `gif`.
    const extensions = accept.split(',').flatMap(kind => endings(kind.trim()));
    const options: OpenDialogOptions = {
      properties: [folder ? 'openDirectory' : 'openFile', ...(mode === 'selectMultiple' ? (['multiSelections'] as const) : [])],
      filters: extensions.length ? [{ name: accept, extensions }] : [],
    };
    const { filePaths } = await dialog.showOpenDialog(BrowserWindow.fromWebContents(page), options);
    // An empty choice leaves the field's present files as they are.
    if (filePaths.length) session.trySend('DOM.setFileInputFiles', { files: filePaths, backendNodeId });
  });
}

/** The runtime's own dialogs, which the application can replace by its listener. */
export function showPageDialogs(page: WebContents) {
  page.on('-run-dialog', async ({ dialogType, messageText }: RunDialog, reply: (accept: boolean) => void) => {
    if (dialogType === 'prompt') return reply(false); // Electron doesn't support it
    const buttons = dialogType === 'confirm' ? ['OK', 'Cancel'] : ['OK'];
    // Closing the box counts as the last button: 1 for `confirm`, which replies false, and 0 for
    // `alert`, which has only OK.
    const question = { message: messageText, buttons, cancelId: buttons.length - 1 };
    const { response } = await dialog.showMessageBox(BrowserWindow.fromWebContents(page), question);
    reply(response === 0);
  });
}
interface RunDialog {
  dialogType: string;
  messageText: string;
}

/**
 * Lists the kinds whose extensions can't be read from the name. Others use the part after the
 * slash, so `image/png` gives `png`; an unknown word without a slash gives nothing.
 */
const kinds: Record<string, string[]> = {
  'image/*': ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp', 'heic'],
  'video/*': ['mp4', 'webm', 'mov', 'avi', 'mkv'],
  'audio/*': ['mp3', 'wav', 'm4a', 'ogg', 'flac'],
  'image/jpeg': ['jpg', 'jpeg'],
  'text/plain': ['txt'],
  'application/pdf': ['pdf'],
  'application/json': ['json'],
  'text/csv': ['csv'],
};
/** The file extensions for one entry of a field's `accept`. */
const endings = (kind: string) =>
  kind.startsWith('.') ? [kind.slice(1)] : (kinds[kind] ?? (kind.includes('/') ? [kind.split('/')[1]] : []));
