// Runs in every frame of every browsed page, before the page's own scripts, and anew in each document. The page sees
// the two objects exposed here and nothing else; who may use them is decided in the main process.
import { contextBridge, ipcRenderer } from 'electron';
import { createBridgeApi } from '../../common/bridge/contract';
import { pageBridge } from '../../common/browser/pageBridge';
import { recorderPageBridge } from '../../common/recording';
import { mainProcess } from '../mainProcess';
import { startRecorder } from '../recorder';
import { relayBlockedFileChoosers } from '../tab/fileChoosers';
import { startRegionPicking } from '../tab/hiddenRegions';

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
startRecorder(createBridgeApi(recorderPageBridge, mainProcess));
startRegionPicking(createBridgeApi(pageBridge, mainProcess));
