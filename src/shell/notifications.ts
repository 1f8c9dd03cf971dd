import { Notification } from 'electron';
import { type NoticeTarget, qiwuBridge } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import type { Log } from './log';

interface Options {
  ipc: Ipc;
  log: Log;
  label: string;
  iconPath: string;
  showMainWindow(): void;
}
export interface Notice {
  title?: string;
  body?: string;
  silent?: boolean;
  /** Where the product UI navigates on a click. */
  target?: NoticeTarget;
  /** False if the page already has the notice. */
  echoToRenderer?: boolean;
}

/** Shows system notifications, and puts them into the product UI's own list too. */
export function createNotifier({ ipc, log, label, iconPath, showMainWindow }: Options) {
  // Keep a reference: a garbage-collected notification is dropped and its click is lost.
  const shown = new Set<Notification>();

  return function notifyUser({ title, body = '', silent, target, echoToRenderer = true }: Notice) {
    try {
      if (Notification.isSupported()) {
        const notification = new Notification({
          title: title || label,
          body,
          silent: Boolean(silent),
          // macOS already shows the application's icon and would add this one next to it.
          ...(process.platform !== 'darwin' && { icon: iconPath }),
        });
        shown.add(notification);
        notification.on('close', () => shown.delete(notification));
        notification.on('click', () => {
          shown.delete(notification);
          showMainWindow();
          if (target) ipc.push('main', qiwuBridge.onNotificationNavigate, target);
        });
        notification.show();
      }
    } catch (error) {
      log('error', `系统通知失败：${(error as Error).message}`);
    }
    if (echoToRenderer) ipc.push('main', qiwuBridge.onAppNotification, { title: title ?? '', body, target, at: Date.now() });
  };
}
