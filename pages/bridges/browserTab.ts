// Runs in every frame of every browsed page, once per document, before the page's own scripts. The page sees only the two objects exposed
// here; the main process decides who may use them.
import { contextBridge, ipcRenderer } from 'electron';
import { createBridgeApi } from '../../common/bridge/contract';
import { pageBridge } from '../../common/browser/pageBridge';
import { recorderPageBridge } from '../../common/recording';
import { mainProcess } from '../mainProcess';
import { startRecorder } from '../recorder';
import { relayBlockedFileChoosers } from '../tab/fileChoosers';
import { startRegionPicking } from '../tab/hiddenRegions';
import { waitBeforeLeaving } from '../tab/waitBeforeLeaving';

// For hosted applications.
contextBridge.exposeInMainWorld('__qiwuRuntimeBridge', {
  getContext: (sessionId?: unknown) => ipcRenderer.invoke(pageBridge.runtimeContext.channel, String(sessionId ?? '')),
  getAccess: () => ipcRenderer.invoke(pageBridge.runtimeAccess.channel),
});
// For the web agent while it works in the page.
contextBridge.exposeInMainWorld('__qiwuAgent', {
  llm: (request: unknown) => ipcRenderer.invoke(pageBridge.agentLlmFetch.channel, request),
  progress: (event: unknown) => ipcRenderer.send(pageBridge.agentProgress.channel, event),
});

relayBlockedFileChoosers(chooser => ipcRenderer.send(pageBridge.fileChooserBlocked.channel, chooser));
waitBeforeLeaving(
  isAskedFor => ipcRenderer.sendSync(pageBridge.waitToLeave.channel, isAskedFor),
  url => ipcRenderer.send(pageBridge.opensAddress.channel, url),
);
startRecorder(createBridgeApi(recorderPageBridge, mainProcess));
startRegionPicking(createBridgeApi(pageBridge, mainProcess));
