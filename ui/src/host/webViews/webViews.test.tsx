/*
 * Runs native page hosts, the overlay watcher and the browser tab against a scripted desktop
 * bridge. A test first lays down the bridge's answers with desktop.answer, then renders, and
 * compares the calls that were recorded; desktop.push sends events the other way, from the main
 * process to the page. The bridge's module is imported first so that it is evaluated before the
 * code under test. Since much happens after promises settle, the checks mostly wait with
 * eventually, and checks that something did not happen let a microtask or a frame pass first.
 */
import '../../testing/desktop';

import { afterEach, expect, test, vi } from 'vitest';
import { qiwuBridge } from '../../../../common/bridge';
import { authApi } from '../../api';
import { toast, useFreeCorner } from '../../kit';
import { desktop } from '../../testing/desktop';
import { failOnce } from '../../testing/network';
import { closeToast, eventually, later, page, render, see } from '../../testing/render';
import { findHtmlOverlays, watchHostOverlays } from './hostOverlays';
import { NativeArea } from './NativeArea';
import { NativeWebViewHost } from './NativeWebViewHost';
import { openInBrowserTab } from './NavEntryView';

const ok = () => ({ ok: true });
/**
 * The two hiding options are expected to arrive in openNavView as they are here.
 */
const target = { url: 'https://shop.example/ticket', hideSiteNav: true, hideRules: [] };
const picture = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7';
/**
 * Lists the calls as name and arguments, with the first 8 characters cut off:
 * 'browser.restoreNavView' becomes 'restoreNavView'. Calls to setBounds are left out because they
 * follow the layout, which would make exact lists depend on its timing.
 */
const browserCalls = () =>
  desktop.calls
    .filter(([name]) => name.startsWith('browser.') && name !== 'browser.setBounds')
    .map(([name, ...args]) => [name.slice(8), ...args]);

// Puts window.open back after the test that spies on it.
afterEach(() => vi.restoreAllMocks());

/**
 * The view id 'shop' appears as the owner 'nav:shop' in calls about ownership. The props come
 * last, so a test can replace even the view id.
 */
const host = (resolveTarget: () => Promise<typeof target>, props = {}) => (
  <NativeWebViewHost viewId="shop" name="商城" sourceUrl="https://shop.example" resolveTarget={resolveTarget} {...props} />
);

test('a page that is still open is reused; leaving only hides it', async () => {
  desktop.answer({ browser: { restoreNavView: ok, setViewOwner: ok, setBounds: ok } });
  const resolveTarget = vi.fn(async () => target);
  const { unmount } = render(host(resolveTarget, { readVersion: async () => 'v7' }));
  // The whole list is compared, so this also shows that nothing was opened and no owner was set
  // after the page had been restored.
  await eventually(() => expect(browserCalls()).toEqual([['restoreNavView', 'shop', 'https://shop.example', 'v7']]));
  // The native page has to lie exactly over the host element, so its bounds are that element's
  // rectangle in the window.
  const area = document.querySelector('[data-native-web-view-host]')!.getBoundingClientRect();
  await eventually(() =>
    expect(desktop.callsOf('browser.setBounds').at(-1)).toEqual([{ x: area.x, y: area.y, width: area.width, height: area.height }]),
  );
  unmount();
  // Unmounting gives the view up by setting the owner from 'nav:shop' to null. The address was
  // asked for 0 times, as a restored page is already loaded.
  expect([browserCalls().at(-1), resolveTarget.mock.calls.length]).toEqual([['setViewOwner', null, 'nav:shop'], 0]);
});

test('an open page is shown although the server does not tell its version', async () => {
  desktop.answer({ browser: { restoreNavView: ok, setViewOwner: ok, setBounds: ok } });
  // This promise never settles, so the host has to stop waiting by itself and restore the page
  // with undefined as the version.
  render(host(async () => target, { readVersion: () => new Promise(() => {}) }));
  await eventually(() => expect(browserCalls()).toEqual([['restoreNavView', 'shop', 'https://shop.example', undefined]]));
});

test('an open page of an earlier version stays, and says so until it has been loaded again', async () => {
  const restoreNavView = () => ({ ok: true, isOutdated: true });
  desktop.answer({ browser: { restoreNavView, reloadNavView: ok, setViewOwner: ok, setBounds: ok } });
  render(host(async () => target));
  const notice = page.getByText('有新版本，刷新后可以使用');
  await expect.element(notice).toBeVisible();
  await page.getByRole('button', { name: '刷新' }).click();
  expect(desktop.callsOf('browser.reloadNavView')).toEqual([['shop']]);
  // The first round finds the notice still there after the click, then reports an update of
  // another page. The second round shows that this changed nothing, and only then reports 'shop',
  // which removes the notice.
  for (const navId of ['other', 'shop']) {
    await expect.element(notice).toBeVisible();
    desktop.push(qiwuBridge.browser.onNavViewUpdated, navId);
  }
  await expect.element(notice).not.toBeInTheDocument();
});

// Each row holds the end of the title, the props, and the ownership calls expected after
// openNavView. Without the deferral there are none, because openNavView itself is told not to
// defer; with it, the host makes one claim.
test.each([
  ['is shown at once', {}, []],
  ['is claimed after its load', { deferAttachUntilLoaded: true }, [['setViewOwner', 'nav:shop']]],
])('a new page %s', async (_what, props, claims) => {
  desktop.answer({ browser: { restoreNavView: () => ({ ok: false }), openNavView: ok, setViewOwner: ok, setBounds: ok } });
  render(host(async () => ({ ...target, ssoFallback: { message: '未能自动登录', requestId: 'r-1' } }), props));
  // The toast joins the message and the request id from ssoFallback, and the page opens all the
  // same.
  await see('未能自动登录（r-1）');
  const options = { url: target.url, sourceUrl: 'https://shop.example', borderRadius: 0, hideSiteNav: true, hideRules: [] };
  const deferAttach = 'deferAttachUntilLoaded' in props;
  // Skips the first call, restoreNavView, whose ok: false is what makes the host open a new page.
  await eventually(() => expect(browserCalls().slice(1)).toEqual([['openNavView', 'shop', { ...options, deferAttach }], ...claims]));
});

test('a page that failed to open without a connection opens once the server is reachable again', async () => {
  desktop.answer({ browser: { restoreNavView: () => ({ ok: false }), openNavView: ok, setViewOwner: ok, setBounds: ok } });
  const server = failOnce(authApi, 'getMe').mockResolvedValue({} as never); // the test's own server may need longer to start than the page waits
  // A TypeError is what fetch throws when there is no connection. The host tells it apart from the
  // ordinary Error used further down.
  const resolveTarget = vi.fn(async () => target).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  render(host(resolveTarget));
  await expect.element(page.getByText('打开失败')).toBeVisible();
  await eventually(() => expect(browserCalls().at(-1)?.[0]).toBe('openNavView'));
  await expect.element(page.getByText('打开失败')).not.toBeInTheDocument();
  // The first call fails and the second resolves; only after that is the address asked for again.
  expect(server).toHaveBeenCalledTimes(2);

  // An ordinary Error is a refusal. The server is found reachable at once, which is the third call
  // of getMe, but the address is not asked for a second time.
  const refusing = vi.fn(async () => target).mockRejectedValueOnce(new Error('应用已停用'));
  render(host(refusing, { viewId: 'other' }));
  await expect.element(page.getByText('应用已停用')).toBeVisible();
  await eventually(() => expect(server).toHaveBeenCalledTimes(3));
  expect(refusing).toHaveBeenCalledOnce();
});

test('an unmounted host opens nothing, and claims no view that opens too late', async () => {
  // Both promises are settled by hand, so that each host can be unmounted exactly between two of
  // its steps.
  const resolved = later<typeof target>();
  const opened = later<{ ok: boolean }>();
  desktop.answer({
    browser: { restoreNavView: () => ({ ok: false }), openNavView: () => opened.promise, setViewOwner: ok, setBounds: ok },
  });
  const first = render(host(() => resolved.promise));
  await eventually(() => expect(browserCalls()).toHaveLength(1));
  // The first host goes while its address is still outstanding. The address then arrives, but only
  // the release from unmounting may follow restoreNavView.
  first.unmount();
  resolved.resolve(target);
  await Promise.resolve();
  expect(browserCalls().map(([name]) => name)).toEqual(['restoreNavView', 'setViewOwner']);

  // The second host goes while openNavView is still outstanding. The deferral matters here, since
  // it is what would make the host claim the view after the answer.
  const second = render(host(async () => target, { deferAttachUntilLoaded: true }));
  await eventually(() => expect(browserCalls().at(-1)?.[0]).toBe('openNavView'));
  second.unmount();
  opened.resolve({ ok: true });
  await opened.promise;
  // Gives a late claim a whole frame to show up before the calls are compared.
  await new Promise(requestAnimationFrame);
  const release = [null, 'nav:shop'];
  // One release for each of the two unmounted hosts. A claim would stand among them as
  // ['nav:shop'].
  expect(desktop.callsOf('browser.setViewOwner')).toEqual([release, release]);
});

test('the screenshot replaces only its own page, and is confirmed once it is visible', async () => {
  desktop.answer({ browser: { restoreNavView: ok, setViewOwner: ok, setBounds: ok, overlaySnapshotPainted: () => true } });
  const { box } = render(host(async () => target));
  await eventually(() => expect(browserCalls()).toHaveLength(1));
  // Plays the main process, which sends a screenshot with the owner it belongs to and a request id
  // that the confirmation must repeat.
  const freeze = (owner: string) =>
    desktop.push(qiwuBridge.browser.onOverlayFrozen, { frozen: true, image: picture, requestId: 3, owner } as never);
  // The event for another owner comes first and must be ignored; a host that took it as well would
  // break the checks that follow.
  freeze('nav:other');
  freeze('nav:shop');
  await eventually(() => expect(browserCalls().at(-1)).toEqual(['overlaySnapshotPainted', 3]));
  expect(box.querySelectorAll('img')).toHaveLength(1);
  // The end of a freeze names no owner, and the picture goes nevertheless.
  desktop.push(qiwuBridge.browser.onOverlayFrozen, { frozen: false } as never);
  await eventually(() => expect(box.querySelector('img')).toBeNull());
});

test('the page asks for a camera: the system’s permission decides', async () => {
  // Taken one by one: the first click is refused by the system, the second is granted.
  const answers = [{ granted: false }, { granted: true }];
  const browser = {
    restoreNavView: ok,
    setViewOwner: ok,
    setBounds: ok,
    setOverlayFrozen: ok,
    requestNavMediaPermission: () => answers.shift()!,
  };
  desktop.answer({ browser: browser as never });
  render(host(async () => target));
  await eventually(() => expect(browserCalls()).toHaveLength(1));
  desktop.push(qiwuBridge.browser.onMediaPermissionRequired, { navId: 'shop', mediaType: 'camera' });
  const allow = page.getByRole('button', { name: '开启权限' });
  await allow.click();
  // After a refusal the dialog stays open with this text, so the same button can be pressed again.
  await see('系统未授予权限，请在系统设置中开启后重试');
  await allow.click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // One freeze spans both attempts, and it ends when the dialog closes. Its reason differs from
  // the one that watchHostOverlays uses.
  expect(desktop.callsOf('browser.setOverlayFrozen')).toEqual([
    [true, 'media-permission'],
    [false, 'media-permission'],
  ]);
});

test('an overlay over a native page stays hidden until the page is frozen; one that closes earlier leaves the page live', async () => {
  const frozen = later();
  // Freezing stays pending until the test settles it, whereas unfreezing is answered at once.
  desktop.answer({ browser: { setOverlayFrozen: on => (on ? frozen.promise : undefined) } });
  const stop = watchHostOverlays('custom:shop');
  const dialog = document.createElement('div');
  dialog.setAttribute('role', 'dialog');
  // A value of its own, to show that the overlay gets back what it had and not simply full
  // opacity. It has no pointer-events, so that property must be removed again.
  dialog.style.opacity = '0.9';
  document.body.append(dialog);
  await eventually(() => expect(dialog.style.opacity).toBe('0'));
  frozen.resolve();
  await eventually(() => expect([dialog.style.opacity, dialog.style.pointerEvents]).toEqual(['0.9', '']));
  dialog.remove();
  // Removing the only overlay ends the freeze. The list is compared before stop runs, because stop
  // sends another false.
  await eventually(() => expect(desktop.callsOf('browser.setOverlayFrozen').map(([on]) => on)).toEqual([true, false]));
  stop();

  // 'library' is not a section with a native page and no host is on screen, so the watcher does
  // not even look for overlays and must leave the bridge alone.
  const elsewhere = watchHostOverlays('library');
  const before = desktop.calls.length;
  document.body.append(dialog);
  // The watcher reacts in a microtask after the change, so by the next frame any call would have
  // been made.
  await new Promise(requestAnimationFrame);
  expect(desktop.calls).toHaveLength(before);
  elsewhere();
  dialog.remove();
});

test('a toast leaves a native page alive: the page ends above it, and is whole again afterwards', async () => {
  desktop.answer({ browser: { restoreNavView: ok, setViewOwner: ok, setBounds: ok, setOverlayFrozen: ok } });
  // The wrapper fills the window, which makes innerHeight the full height of the page.
  render(<div style={{ position: 'fixed', inset: 0 }}>{host(async () => target)}</div>);
  await eventually(() => expect(desktop.callsOf('browser.setBounds').at(-1)).toEqual([expect.objectContaining({ height: innerHeight })]));
  // The watcher has to run here, as it is what would freeze the page if toasts counted as
  // overlays.
  const stop = watchHostOverlays('custom:shop');
  toast.info('资料已保存');
  await expect.element(page.getByText('资料已保存')).toBeVisible();
  const { top } = document.querySelector('[data-global-toast]')!.getBoundingClientRect();
  const lastBounds = () => desktop.callsOf('browser.setBounds').at(-1) as unknown as [{ y: number; height: number }];
  // The lower edge of the page, y plus height, has to lie above the upper edge of the toast.
  await eventually(() => expect(lastBounds()[0].y + lastBounds()[0].height).toBeLessThan(top));
  // Only requests to freeze count, so calls with false are left out.
  expect(desktop.callsOf('browser.setOverlayFrozen').filter(([on]) => on)).toEqual([]);
  closeToast();
  await eventually(() => expect(lastBounds()[0].height).toBe(innerHeight));
  stop();
});

test('a native page that is shown later also ends above a piece that floats already', async () => {
  desktop.answer({ browser: { setBounds: ok } });
  function Uploads() {
    // Gives the ref for the floating piece and the distance from the bottom at which it may stand,
    // here 16 when the corner is free.
    const [piece, bottom] = useFreeCorner(16);
    return <div ref={piece} style={{ position: 'fixed', right: 16, bottom, width: 200, height: 100 }} />;
  }
  const shell = (display: string) => (
    <>
      <div style={{ position: 'fixed', inset: 0, display }}>
        <NativeArea owner="browser" />
      </div>
      <Uploads />
    </>
  );
  // While display is none the area has no size. The piece is therefore in place before the native
  // page gets its first real bounds.
  const { rerender } = render(shell('none'));
  rerender(shell('block'));
  // The piece takes 16 pixels of distance and 100 of height, and 8 more stay clear above it: in a
  // window 800 high the page is 676 high.
  await eventually(() =>
    expect(desktop.callsOf('browser.setBounds').at(-1)).toEqual([expect.objectContaining({ y: 0, height: innerHeight - 16 - 100 - 8 })]),
  );
});

test('overlays are found once each, by their outermost layer, unless they are hidden', () => {
  const box = document.body.appendChild(document.createElement('div'));
  // The dialog and the listbox both lead to #modal, and the menu in #own leads to #own, so each
  // layer counts once. #closed drops out by its class, the single menu by aria-hidden and the
  // first tooltip by display: none. #tip lies in no layer and stands for itself.
  box.innerHTML = `<div id="modal" class="MuiModal-root"><p role="dialog"></p><p role="listbox"></p></div>
    <div id="closed" class="MuiModal-root MuiModal-hidden"></div><div role="menu" aria-hidden="true"></div>
    <div role="tooltip" style="display:none"></div><div id="own" data-native-web-overlay="true"><i role="menu"></i></div><div id="tip" role="tooltip"></div>`;
  expect(findHtmlOverlays().map(({ id }) => id)).toEqual(['modal', 'own', 'tip']);
  box.remove();
});

test('an invalid address is never opened in the browser', async () => {
  // A real but detached document, so that the title and the text can be written as in a tab.
  const tab = { document: document.implementation.createHTMLDocument(), closed: false, close: vi.fn(), location: { replace: vi.fn() } };
  vi.spyOn(window, 'open').mockReturnValue(tab as never);
  await openInBrowserTab(
    '商城',
    async () => ({ ...target, url: 'javascript:alert(1)' }),
    () => {},
  );
  expect([tab.location.replace.mock.calls, tab.close.mock.calls.length]).toEqual([[], 1]);
  // The same tab can be used again, because close is a mock and closed stays false.
  await openInBrowserTab(
    '商城',
    async () => target,
    () => {},
  );
  // Exactly one call over both attempts, so the refused address added none.
  expect(tab.location.replace).toHaveBeenCalledExactlyOnceWith(target.url);
});
