/*
 * Chooses a local file name for an installer and checks that its extension suits the platform.
 */
import { basename, extname } from 'node:path';
import type { UpdateInfo } from '../../../common/bridge/index';

const kinds: Record<string, { extension: string; refusal: string }> = {
  darwin: { extension: '.dmg', refusal: 'macOS 自动安装仅支持 DMG 安装包' },
  win32: { extension: '.exe', refusal: 'Windows 自动安装仅支持 EXE 安装包' },
  linux: { extension: '.AppImage', refusal: 'Linux 自动安装仅支持 AppImage 安装包' },
};

/** A safe local name for an installer: a single path component, whatever name the server gives. */
export function safeFileName({ fileName, downloadUrl, latestVersion }: Partial<UpdateInfo>, platform: string): string {
  const inAddress = URL.canParse(downloadUrl ?? '') ? basename(new URL(downloadUrl!).pathname) : '';
  const own = `qiwu-${latestVersion || 'update'}${(kinds[platform] ?? kinds.linux).extension}`;
  // The server's name wins, then the last part of the download address, then a name built from the
  // version.
  const name = basename((fileName ?? '').trim()) || inAddress || own;
  // Turns "my app?.dmg" into "my_app_.dmg". Cutting from the front keeps the extension, which
  // `assertSupportedInstaller` needs.
  return name.replace(/[^\w.()\u4e00-\u9fff-]/g, '_').slice(-180);
}

/**
 * Ignores case, so "X.DMG" passes on darwin; a platform without an entry in `kinds` is not
 * checked.
 */
export function assertSupportedInstaller(filePath: string, platform: string) {
  const kind = kinds[platform];
  if (kind && extname(filePath).toLowerCase() !== kind.extension.toLowerCase()) throw new Error(kind.refusal);
}
