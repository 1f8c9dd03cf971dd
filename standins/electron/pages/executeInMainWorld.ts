// Runs before the application's own preload scripts on a version of Electron that lacks `contextBridge.executeInMainWorld`.
import { contextBridge, webFrame } from 'electron';

type Bridge = typeof contextBridge;

let calls = 0;
(contextBridge as Partial<Bridge>).executeInMainWorld ??= (({ func, args = [] }) => {
  // The bridge passes functions only as part of an exposed object.
  const name = `__executeInMainWorld${++calls}`;
  contextBridge.exposeInMainWorld(name, args);
  void webFrame.executeJavaScript(`(${func})(...window.${name}); undefined`);
}) as Bridge['executeInMainWorld'];
