/*
 * Registers one handler per bridge method and passes each request to a canvas method, or to the
 * clipboard. Registration happens once, while the canvas is looked up through `canvasOf` at each
 * request, so a window opened later needs no handlers of its own. What a canvas method returns, or
 * the promise it gives, becomes the page's answer.
 */
import type { Clipboard, WebContents } from 'electron';
import { codeBridge } from '../../common/bridge/code';
import type { Ipc } from '../ipc';
import type { OpenCanvas } from './openCanvas';

interface Options {
  ipc: Pick<Ipc, 'handleFrom'>;
  clipboard: Pick<Clipboard, 'readText' | 'writeText'>;
  /** The canvas that a page belongs to. */
  canvasOf(page: WebContents): OpenCanvas | undefined;
}

/** What the preview windows' own pages ask for. Each request is handled by the canvas that the page belongs to. */
export function handleCanvasPages({ ipc, clipboard, canvasOf }: Options) {
  // `sent: never` lets each answer below declare the payload it expects. Those annotations are not
  // checked against the bridge's declarations, so a changed payload must be changed here too.
  function handle<Method extends Parameters<typeof ipc.handleFrom>[0]>(
    method: Method,
    answer: (canvas: OpenCanvas, sent: never) => unknown,
  ) {
    ipc.handleFrom(method, ((page: WebContents, sent: never) => {
      const canvas = canvasOf(page);
      // Thrown before `answer` runs, so the clipboard requests also need a canvas although they
      // don't use it.
      if (!canvas) throw new Error('该操作只能在 AI编程预览窗口中执行');
      return answer(canvas, sent);
    }) as never);
  }
  // Gives the canvas methods a string in every case: a missing id becomes '', and 7 becomes '7'.
  const id = (value: unknown) => String(value ?? '');

  handle(codeBridge.getCanvasState, canvas => canvas.publicState());
  handle(codeBridge.newCanvasTab, (canvas, tab?: object) => canvas.createCanvasTab(tab ?? {}));
  handle(codeBridge.closeCanvasTab, (canvas, tabId) => canvas.closeCanvasTab(id(tabId)));
  handle(codeBridge.activateCanvasTab, (canvas, tabId) => canvas.activateCanvasTab(id(tabId)));
  handle(codeBridge.navigateCanvas, (canvas, sent?: { tabId?: string; path?: string }) =>
    canvas.navigateCanvasTab(id(sent?.tabId), id(sent?.path)),
  );
  handle(codeBridge.goBackCanvas, (canvas, tabId) => canvas.goBack(id(tabId)));
  handle(codeBridge.goForwardCanvas, (canvas, tabId) => canvas.goForward(id(tabId)));
  handle(codeBridge.refreshCanvas, (canvas, tabId) => canvas.refreshCanvasTab(id(tabId)));
  handle(codeBridge.setCanvasViewport, (canvas, sent?: { tabId?: string; viewport?: string }) =>
    canvas.setCanvasViewport(id(sent?.tabId), id(sent?.viewport)),
  );
  handle(codeBridge.newCanvasTerminal, canvas => canvas.createCanvasTerminal());
  handle(codeBridge.closeCanvasTerminal, (canvas, terminalId) => canvas.closeCanvasTerminal(id(terminalId)));
  handle(codeBridge.activateCanvasTerminal, (canvas, terminalId) => canvas.activateCanvasTerminal(id(terminalId)));
  handle(codeBridge.clearCanvasTerminal, (canvas, terminalId) => canvas.clearCanvasTerminal(id(terminalId)));
  // Only the id is converted. The data, like the columns and rows below, is passed on as it was
  // sent.
  handle(codeBridge.writeCanvasTerminal, (canvas, sent?: { terminalId?: string; data?: string }) =>
    canvas.writeCanvasTerminal(id(sent?.terminalId), sent?.data),
  );
  handle(codeBridge.resizeCanvasTerminal, (canvas, sent?: { terminalId?: string; columns?: number; rows?: number }) =>
    canvas.resizeCanvasTerminal(id(sent?.terminalId), sent?.columns, sent?.rows),
  );
  handle(codeBridge.readClipboardText, () => clipboard.readText());
  // Waits for the write, so a failure rejects the request instead of answering `written: true`.
  handle(codeBridge.writeClipboardText, async (_canvas, text) => {
    await clipboard.writeText(id(text));
    return { written: true };
  });
  handle(codeBridge.clearCanvasLogs, canvas => canvas.clearLogs());
  handle(codeBridge.setCanvasTerminalLayout, (canvas, layout?: object) => canvas.setCanvasTerminalLayout(layout ?? {}));
  handle(codeBridge.setCanvasFocusMode, (canvas, enabled) => canvas.setFocusMode(Boolean(enabled)));
}
