/** The part of the window bridge that the kit uses; any method may be missing. */
interface KitBridge {
  log?(...texts: string[]): unknown;
  cacheResolveMany?(urls: string[]): Promise<Record<string, string>>;
  resolveServerUrl?(url: string): Promise<string> | string;
  setUnsavedEdits?(unsaved: boolean): void;
  onDownloadEnd?(callback: (end: { url: string; state: string }) => void): () => void;
  writeClipboardText?(text: string): Promise<{ written?: boolean } | undefined>;
  pickFiles?(options: { title?: string; multiple?: boolean }): Promise<string[]>;
  pickFolders?(): Promise<string[]>;
  browser?: { setOverlayFrozen?(frozen: boolean, reason: string): Promise<unknown> };
}

/** The bridge that the main process gives the page; absent in a plain browser. */
export const desktopBridge: KitBridge | undefined =
  typeof window === 'undefined' ? undefined : (window as Window & { qiwu?: KitBridge }).qiwu;
export const isDesktop = desktopBridge !== undefined;
