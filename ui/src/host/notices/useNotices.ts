/*
 * Connects React components to the notice store: mounting installs the bridge, and each replaced
 * list causes a render.
 */
import { useEffect, useSyncExternalStore } from 'react';
import { type DesktopNotice, noticeStore } from './store';

/** The window's notices, live. */
export function useNotices(): DesktopNotice[] {
  useEffect(noticeStore.installNoticeBridge, []);
  return useSyncExternalStore(noticeStore.subscribeDesktopNotices, noticeStore.listDesktopNotices);
}
