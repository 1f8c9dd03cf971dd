/*
 * Tests the update button, the forced update dialog and the about page in a rendered page, with
 * `desktop` in the role of the main process. A test first sets the answers to bridge calls, then
 * renders, and later pushes events or reads back which calls were made. The import for effect
 * stands first so that it is evaluated before the components are loaded.
 */
import '../../testing/desktop';

import { expect, test, vi } from 'vitest';
import { qiwuBridge, type UpdateState } from '../../../../common/bridge';
import { ForcedUpdateDialog } from '../../app/ForcedUpdateDialog';
import { UpdateControl } from '../../shared/update/UpdateControl';
import { desktop } from '../../testing/desktop';
import { eventually, later, page, render, see, userEvent } from '../../testing/render';
import { AboutSection, formatBytes } from './AboutSection';

const update = { current: '1.0.0', hasUpdate: true, latestVersion: '1.1.0', downloadUrl: 'https://a.example/app.dmg' };
/**
 * The version matches the offered update unless a row says otherwise, so each row names just what
 * differs.
 */
const state = (part: Partial<UpdateState>) => ({ recoverable: false, version: '1.1.0', ...part }) as UpdateState;

test.each([
  ['nothing yet', { status: 'idle', version: '' }, '下载 v1.1.0'],
  ['an older version that was downloaded', { status: 'downloaded', version: '1.0.9' }, '下载 v1.1.0'],
  ['a download', { status: 'downloading', percent: 37 }, '下载中 37%'],
  ['a download of unknown size', { status: 'downloading' }, '下载中…'],
  ['a finished download', { status: 'downloaded' }, '安装并重启 v1.1.0'],
  ['an installation', { status: 'installing' }, '正在启动安装…'],
  ['an installation that failed elsewhere', { status: 'error', recoverable: true }, '点击下载安装包'],
] as const)('after %s the button shows the state that the main process reports', async (_what, part, label) => {
  // Begins without a download, so the label checked at the end must come from the pushed state and
  // not from the first answer.
  desktop.answer({ getUpdateState: () => state({ status: 'idle', version: '' }) });
  render(<UpdateControl update={update} />);
  await expect.element(page.getByRole('button', { name: '下载 v1.1.0' })).toBeVisible();
  // Waits until the component has asked for the state. A push sent earlier could be missed or
  // overwritten by the answer to that question.
  await eventually(() => expect(desktop.callsOf('getUpdateState')).toHaveLength(1));
  desktop.push(qiwuBridge.onUpdateState, state(part));
  await expect.element(page.getByRole('button', { name: label })).toBeVisible();
});

test('a failed installation offers the package itself', async () => {
  // A promise that the test settles itself, which holds the installation open long enough to see
  // the text for preparing it.
  const install = later<unknown>();
  desktop.answer({
    getUpdateState: () => state({ status: 'downloaded' }),
    installUpdate: () => install.promise as Promise<never>,
    openExternal: () => undefined,
  });
  render(<ForcedUpdateDialog update={{ ...update, forceUpdate: true }} />);
  await page.getByRole('button', { name: '安装并重启 v1.1.0' }).click();
  await expect.element(page.getByText('正在准备安装')).toBeVisible();
  install.reject(new Error('签名不符'));
  await page.getByRole('button', { name: '点击下载安装包' }).click();
  // After the failure the button opens the download address outside the app, exactly once.
  expect(desktop.callsOf('openExternal')).toEqual([[update.downloadUrl]]);
  // The update is forced, so Escape must leave the dialog open.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog', { name: '需要更新后才能继续使用' })).toBeVisible();
  // `update` has no release notes, so their block must be absent altogether.
  expect(document.querySelector('[data-update-notes]')).toBeNull();
});

test('the about page checks once for each request, clears the caches, and hides the support-only details', async () => {
  desktop.answer({
    getAppInfo: () => ({ version: '1.0.0', buildEnv: 'dev', platform: 'linux', arch: 'x64' }),
    getUpdateInfo: () => null,
    checkUpdate: () => ({ current: '1.0.0', hasUpdate: false }),
    cacheSize: () => ({ count: 3, bytes: 2048, resourceCount: 2, conversationCount: 1 }),
    cacheClear: () => ({ count: 3, bytes: 2048, resourceCount: 2, conversationCount: 1 }),
  });
  // Rendered without a request at first, so the later check can be put down to the changed prop.
  const { rerender } = render(<AboutSection />);
  await expect.element(page.getByText('版本 1.0.0 · dev')).toBeVisible();
  rerender(<AboutSection autoCheckUpdateRequest={1} />);
  await see('当前已是最新版本');
  // The same request number again must not start a second check; the count of 1 further down
  // proves it.
  rerender(<AboutSection autoCheckUpdateRequest={1} />);
  await expect.element(page.getByText('共 3 项 · 2.0 KB')).toBeVisible();
  const cleared = vi.fn();
  // Clearing the cache is also announced as a window event, which the test counts.
  window.addEventListener('qiwu-local-cache-cleared', cleared, { once: true });
  const clear = page.getByRole('button', { name: '清除缓存' });
  await clear.click();
  // Waiting for the disabled button makes sure that the clearing is done before the calls are
  // counted.
  await expect.element(clear).toBeDisabled();
  expect([desktop.callsOf('checkUpdate').length, cleared.mock.calls.length]).toEqual([1, 1]);

  const debug = page.getByRole('button', { name: '打开日志文件' });
  // The first press sends a capital D and the second a small d, so the shortcut must work with
  // either. It shows the details and then hides them again.
  await userEvent.keyboard('{Control>}{Shift>}D{/Shift}{/Control}');
  await expect.element(debug).toBeVisible();
  await userEvent.keyboard('{Control>}{Shift>}d{/Shift}{/Control}');
  await expect.element(debug).not.toBeInTheDocument();
});

// Units change at 1024, so 1023 is still given in bytes. 1536 / 1024 gives 1.5 KB, and larger
// units keep one decimal even when it is zero.
test.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [5 * 1024 ** 3, '5.0 GB'],
])('%i bytes read %s', (bytes, text) => expect(formatBytes(bytes)).toBe(text));
