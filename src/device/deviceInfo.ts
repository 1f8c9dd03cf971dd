import { hostname } from 'node:os';

const systems: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };

const osLabel = (platform: string = process.platform) => systems[platform] ?? platform;

/** The name that the computer has in device lists. */
export function buildDeviceName(host = hostname(), platform: string = process.platform) {
  return `${host.replace(/\.local$/i, '').trim() || '电脑'} · ${osLabel(platform)}`;
}
