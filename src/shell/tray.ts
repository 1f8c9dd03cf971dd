import { join } from 'node:path';
import { app, Menu, nativeImage, screen, Tray } from 'electron';
import { qiwuBridge, type TrayAction } from '../../common/bridge/index';
import type { Ipc } from '../ipc';
import { createOwnWindow, loadProductApp } from '../ownWindow';
import { appRoot } from '../paths';
import type { Log } from './log';
import type { MainWindow } from './mainWindow';
import { followTrayClicks } from './trayClicks';
import { createTrayPopover } from './trayPopover';
import { trayPopoverPlace, usualTrayPlace } from './trayPopoverPlace';

interface Options {
  ipc: Ipc;
  log: Log;
  label: string;
  mainWindow: MainWindow;
  isQuitting(): boolean;
  reportFailure(error: unknown, kind: string): void;
}

const isWindows = process.platform === 'win32';
const isLinux = process.platform === 'linux';
const places: readonly string[] = ['wubao', 'library', 'browser', 'ledger', 'notifications', 'profile'] satisfies TrayAction[];

/** The icon in the notification area, and the popover that it opens. */
export function createTray({ ipc, log, label, mainWindow, isQuitting, reportFailure }: Options) {
  const tray = new Tray(loadIcon());
  tray.setToolTip(label);

  const popover = createTrayPopover({
    ipc,
    isQuitting,
    reportFailure,
    createWindow: createPopoverWindow,
    place(window) {
      const [width, height] = window.getSize();
      const icon = isLinux ? usualTrayPlace(screen.getPrimaryDisplay()) : tray.getBounds();
      const { x, y } = trayPopoverPlace(icon, { width, height }, screen.getDisplayNearestPoint({ x: icon.x, y: icon.y }).workArea);
      window.setPosition(x, y, false);
    },
  });
  followTrayClicks(tray, { openDesktop, openPopover: popover.show });
  if (isLinux) tray.setContextMenu(createMenu());

  /** Linux reports no right clicks, so the icon shows a menu instead. */
  function createMenu() {
    return Menu.buildFromTemplate([
      { label: '打开主界面', click: openDesktop },
      { label: '个人中心', click: popover.show },
      { type: 'separator' },
      { label: '退出', click: () => app.quit() },
    ]);
  }

  function loadIcon() {
    const path = join(appRoot, 'assets', isWindows ? 'icon-tray.ico' : 'icon-tray.png');
    const image = nativeImage.createFromPath(path);
    if (image.isEmpty()) log('error', `托盘图标加载失败：${path}`);
    // Windows picks the size for the display from the file itself.
    return isWindows || image.isEmpty() ? image : image.resize({ width: 18, height: 18, quality: 'best' });
  }

  function createPopoverWindow() {
    const window = createOwnWindow(ipc, 'tray', {
      width: 328,
      height: 480,
      show: false,
      frame: false,
      resizable: false,
      movable: false,
      minimizable: false,
      maximizable: false,
      fullscreenable: false,
      skipTaskbar: true,
      alwaysOnTop: true,
      backgroundColor: '#FFFFFF',
      hasShadow: true,
      roundedCorners: true,
      // On macOS only a panel can appear over another application's full screen without removing this one from the Dock.
      ...(process.platform === 'darwin' && { type: 'panel' }),
    });
    window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true });
    void loadProductApp(window, 'tray');
    return window;
  }

  function openDesktop() {
    mainWindow.show();
    popover.hide();
  }

  return {
    popover,

    /** Runs an action requested by the popover's page; unknown actions are ignored. */
    handleAction(action: string) {
      if (action === 'quit') return app.quit();
      if (action === 'open') return openDesktop();
      if (action === 'reloadMain') {
        const window = mainWindow.get();
        if (window) void loadProductApp(window);
        return openDesktop();
      }
      if (!places.includes(action)) return;
      mainWindow.show();
      ipc.push('main', qiwuBridge.onTrayNavigate, action as TrayAction);
      popover.hide();
    },

    /** Shows a one-time balloon saying that the application is still running; a failure to show it is ignored. */
    explainHiding: once(() =>
      tray.displayBalloon({
        title: `${label}仍在后台运行`,
        content: '已最小化到系统托盘，远程操作保持在线。点托盘图标可重新打开；退出请用托盘面板里的「退出」。',
      }),
    ),
  };
}
export type AppTray = ReturnType<typeof createTray>;

function once(action: () => void) {
  let done = false;
  return () => {
    if (done) return;
    done = true;
    try {
      action();
    } catch {
      // the balloon is a hint only
    }
  };
}
