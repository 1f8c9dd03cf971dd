import { join } from 'node:path';
import { app, nativeImage } from 'electron';
import { appRoot } from '../paths';
import type { Log } from './log';

/** Without this, the Dock of macOS shows the runtime's default icon after some starts and updates. */
export function showDockIcon(log: Log) {
  if (process.platform !== 'darwin') return;
  try {
    const icon = nativeImage.createFromPath(join(appRoot, 'assets/icon.icns'));
    void app.dock?.show();
    if (!icon.isEmpty()) app.dock?.setIcon(icon);
  } catch (error) {
    log('error', `设置 Dock 图标失败：${(error as Error).message}`);
  }
}
