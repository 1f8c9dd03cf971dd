// Gives the application's own pages `window.qiwu`, and forwards their uncaught errors to the log.
import { contextBridge, ipcRenderer } from 'electron';
import { createBridgeApi } from '../../common/bridge/contract';
import { qiwuBridge } from '../../common/bridge/index';
import { isOwnPage, ownPagesFromArguments } from '../../common/ownPages';
import { mainProcess } from '../mainProcess';

declare const process: { argv: string[] };

/** Runs in the page's main world, where errors still have their stacks, so it may use nothing but its argument. */
function forwardErrors(report: (detail: string) => void) {
  window.addEventListener('error', event => {
    if (!(event instanceof ErrorEvent)) return;
    report(event.error?.stack || `${event.message} @ ${event.filename}:${event.lineno}:${event.colno}`);
  });
  window.addEventListener('unhandledrejection', event => {
    report(`unhandledrejection: ${event.reason?.stack || String(event.reason)}`);
  });
}

if (isOwnPage(location.href, ownPagesFromArguments(process.argv))) {
  contextBridge.executeInMainWorld({
    func: forwardErrors,
    args: [(detail: string) => ipcRenderer.send(qiwuBridge.log.channel, 'error', detail)],
  });
  contextBridge.exposeInMainWorld('qiwu', createBridgeApi(qiwuBridge, mainProcess));
}
