/*
 * Checks how versions compare, how an installer's file name is derived and which extension each
 * system accepts, then drives one update check against a mocked server. That last test is a single
 * story: the same check object meets an unavailable server, an equal version and a newer one. Its
 * steps rely on their order, because the stored result and the mocks' call counts carry over.
 */
import { expect, test, vi } from 'vitest';
import { compareVersions } from './compareVersions';
import { assertSupportedInstaller, safeFileName } from './installerFile';
import { createUpdateCheck } from './updateCheck';

// Only the sign is compared, so the size of the difference doesn't matter. Compared as strings,
// '1.2.10' would sort before '1.2.9' and the first row would fail.
test.each([
  ['1.2.10', '1.2.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.3-beta', '1.2.3', 0],
  [undefined, '0.1', -1],
])('version %s against %s', (a, b, expected) => expect(Math.sign(compareVersions(a, b))).toBe(expected));

// Directories in a given name are dropped, and `%20` from an address becomes `_20`. The name '..'
// passes unchanged; the Linux extension check in the next test refuses it.
test.each([
  [{ fileName: '../../栖梧AI-1.2.3-arm64.dmg', downloadUrl: 'https://host/x.dmg' }, 'darwin', '栖梧AI-1.2.3-arm64.dmg'],
  [{ downloadUrl: 'https://host/a/my%20app.exe?x=1' }, 'win32', 'my_20app.exe'],
  [{ latestVersion: '1.2.3', downloadUrl: 'nothing' }, 'win32', 'qiwu-1.2.3.exe'],
  [{ fileName: '..' }, 'linux', '..'],
])('the installer %o is kept on %s as %s', (info, platform, expected) => expect(safeFileName(info, platform)).toBe(expected));

test('each system takes its own kind of installer', () => {
  expect(() => assertSupportedInstaller('/updates/a.DMG', 'darwin')).not.toThrow();
  expect(() => assertSupportedInstaller('/updates/update.dmg', 'win32')).toThrow('Windows 自动安装仅支持 EXE 安装包');
  expect(() => assertSupportedInstaller('/updates/..', 'linux')).toThrow('Linux 自动安装仅支持 AppImage 安装包');
});

test('a check reports a newer version, and whether the running one may still be used', async () => {
  const answers = vi.fn<(url: string) => Promise<Response>>();
  const [notifyUser, onAvailable] = [vi.fn(), vi.fn()];
  const { checkForUpdate, latest } = createUpdateCheck({
    current: '1.2.0',
    platform: 'linux',
    arch: 'x64',
    apiBase: () => 'https://host/api',
    fetch: answers,
    log: () => {},
    notifyUser,
    onAvailable,
  });
  answers.mockResolvedValue(new Response('', { status: 404 }));
  expect([await checkForUpdate(), latest()]).toEqual([null, null]);
  expect(await checkForUpdate({ manual: true })).toEqual({ current: '1.2.0', hasUpdate: false, unavailable: true });
  expect(answers.mock.calls[0][0]).toBe('https://host/api/client-update?platform=linux&arch=x64&version=1.2.0');

  answers.mockResolvedValueOnce(Response.json({ version: '1.2.0' }));
  expect(await checkForUpdate()).toEqual({ current: '1.2.0', hasUpdate: false, latestVersion: '1.2.0' });
  expect(onAvailable).not.toHaveBeenCalled();

  const release = { latestVersion: '1.3.0', downloadUrl: 'https://host/x', minimumSupportedVersion: '1.2.1' };
  // A response body can be read only once, so each check gets a fresh Response.
  answers.mockImplementation(async () => Response.json(release));
  const found = { current: '1.2.0', hasUpdate: true, ...release, forceUpdate: true, fileName: '', fileSize: 0, notes: '' };
  expect(await checkForUpdate({ manual: true })).toEqual(found);
  expect([onAvailable.mock.calls, notifyUser.mock.calls.length]).toEqual([[[found]], 0]);
  await checkForUpdate();
  expect(notifyUser.mock.calls[0][0]).toMatchObject({ body: '栖梧AI 1.3.0 已发布，点击查看更新', echoToRenderer: false });
});
