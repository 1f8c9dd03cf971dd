/*
 * Connects the pages' requests about local files to the modules that do the work.
 * `registerSchemes` has to run first, before the runtime is ready; `registerFileHandlers` then
 * creates the caches, pickers and artifact functions once and binds them to bridge calls and to
 * the two schemes. Most handlers pass their input straight on, so the checks lie in those modules.
 * Responses of both schemes go through `forOwnPages`, which refuses foreign origins.
 */
import { app, ClipboardItem, clipboard, type OpenDialogOptions, protocol, shell } from 'electron';
import { qiwuBridge } from '../../../common/bridge/index';
import { download } from '../../download';
import type { Ipc } from '../../ipc';
import { isOwnOrigin } from '../../ownWindow';
import { createConversationCache } from '../caches/conversationCache';
import { cacheScheme, createImageCache } from '../caches/imageCache';
import type { Log } from '../log';
import type { Store } from '../store';
import { createArtifacts } from './artifacts';
import { resolveConversationLocalResource } from './conversationLocalResource';
import { copyFilesToClipboard } from './fileClipboard';
import { createPickers } from './pickers';
import { SCHEME as projectScheme, serveProjectFile } from './projectFileProtocol';
import { createRemoteMaterials } from './remoteMaterials';
import { readThumbnail } from './thumbnails';

interface Options {
  ipc: Ipc;
  log: Log;
  /**
   * Read-only access is enough: the store is just asked for this computer's device id.
   */
  store: Pick<Store, 'getState'>;
  userDataDir: string;
  pickPaths(options: OpenDialogOptions): Promise<string[]>;
}

/** Registers the schemes for cached and project files. Must be called once, before the runtime is ready. */
export function registerSchemes() {
  // Pages are loaded from files and have a null origin, so they need CORS to fetch from these schemes.
  const privileges = { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, bypassCSP: true };
  // Both schemes get the same privileges in one call.
  protocol.registerSchemesAsPrivileged([cacheScheme, projectScheme].map(scheme => ({ scheme, privileges })));
}

/** The pages' access to local files: dialogs, artifacts, previews and the two caches. */
export function registerFileHandlers({ ipc, log, store, userDataDir, pickPaths }: Options) {
  // Both caches live as long as the handlers, so serving, resolving, measuring and clearing work
  // on the same two objects.
  const imageCache = createImageCache({ userDataDir, log, fetch: download });
  const conversationCache = createConversationCache({ userDataDir, log });
  protocol.handle(cacheScheme, forOwnPages(imageCache.serve));
  protocol.handle(projectScheme, forOwnPages(serveProjectFile));

  const pickers = createPickers({ pickPaths });
  ipc.handle(qiwuBridge.getDownloadsPath, () => app.getPath('downloads'));
  ipc.handle(qiwuBridge.pickFolders, pickers.pickFolders);
  ipc.handle(qiwuBridge.pickFiles, pickers.pickFiles);
  ipc.handle(qiwuBridge.pickTextFile, pickers.pickTextFile);
  ipc.handle(qiwuBridge.pickDataFile, pickers.pickDataFile);
  ipc.handle(qiwuBridge.pickFolderFiles, pickers.pickFolderFiles);

  const artifacts = createArtifacts({
    shell,
    // The clipboard is used just where `copyFilesToClipboard` has no system program to run, so not
    // on macOS or Windows.
    copyFiles: paths => copyFilesToClipboard(paths, { clipboard: { writeBuffer: writeToClipboard } }),
  });
  ipc.handle(qiwuBridge.revealLocalFile, artifacts.reveal);
  ipc.handle(qiwuBridge.openLocalFile, artifacts.open);
  ipc.handle(qiwuBridge.localArtifactStatus, artifacts.status);
  ipc.handle(qiwuBridge.copyLocalArtifacts, artifacts.copy);
  // Uses `handleFrom` because the thumbnails are made with the contents of the page that asks.
  ipc.handleFrom(qiwuBridge.readImagePreviews, (caller, paths) => artifacts.previews(paths, path => readThumbnail(path, caller)));
  ipc.handle(qiwuBridge.materializeRemoteFiles, createRemoteMaterials({ userDataDir, fetch: download }).materialize);
  ipc.handle(qiwuBridge.writeClipboardText, async text => {
    // Null, undefined and other empty values write an empty text instead of the word "null" or
    // "undefined".
    await clipboard.writeText(String(text || ''));
    return { written: true };
  });
  ipc.handle(qiwuBridge.conversationLocalResource, input => {
    // The id is read at each request, so a change after registration counts. While there is none,
    // input that names a device is refused, and input without one is still resolved.
    const resource = resolveConversationLocalResource(input, store.getState().deviceId ?? '');
    // The folder opens only for an available file and the exact value true. Other input just gets
    // the answer.
    if (!resource.available || input.reveal !== true) return resource;
    shell.showItemInFolder(resource.path);
    return { ...resource, revealed: true };
  });

  ipc.handle(qiwuBridge.cacheResolveMany, imageCache.resolveMany);
  ipc.handle(qiwuBridge.conversationCacheRead, conversationCache.read);
  ipc.handle(qiwuBridge.conversationCacheWrite, conversationCache.write);
  ipc.handle(qiwuBridge.conversationCacheRemove, conversationCache.remove);
  // Runs the same method on both caches and adds up the results, so `size` and `clear` must both
  // return `count` and `bytes`. With 3 resources and 2 conversations, `count` is 5 and the
  // separate counts stay 3 and 2.
  const totals = (measure: 'size' | 'clear') => {
    const [resources, conversations] = [imageCache[measure](), conversationCache[measure]()];
    return {
      count: resources.count + conversations.count,
      bytes: resources.bytes + conversations.bytes,
      resourceCount: resources.count,
      conversationCount: conversations.count,
    };
  };
  ipc.handle(qiwuBridge.cacheSize, () => totals('size'));
  ipc.handle(qiwuBridge.cacheClear, () => totals('clear'));
}

/** These schemes serve private files, so web pages in a frame or window of the same session are refused. */
function forOwnPages(serve: (request: Request) => Promise<Response>) {
  // A request without an initiator origin is served. One that has it must come from an own origin,
  // or it gets 403 before `serve` runs and any file is read.
  return (request: Request & { initiatorOrigin?: string }) =>
    request.initiatorOrigin === undefined || isOwnOrigin(request.initiatorOrigin)
      ? serve(request)
      : new Response('forbidden', { status: 403 });
}

/** Writes a native system format; the special type name distinguishes it from web formats. */
function writeToClipboard(format: string, content: Buffer) {
  // For "text/uri-list" this gives `electron application/osclipboard;format="text/uri-list"`.
  const type = `electron application/osclipboard;format="${format}"`;
  // The same type string serves as the item's key and as the blob's type. The bytes are copied
  // into a plain array of their own first.
  return clipboard.write([new ClipboardItem({ [type]: new Blob([new Uint8Array(content)], { type }) })]);
}
