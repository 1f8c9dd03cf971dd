/*
 * Tests the browser workspace through the controls a user sees, against a simulated desktop
 * bridge. `open` sets the bridge's answers and renders the page, `desktop.push` plays the events
 * that the desktop would send, and `desktop.calls` records what the page asked for. An answer
 * alone doesn't alter the tabs, so a test that needs a new tab or address pushes the complete
 * state itself.
 */
import '../../testing/desktop';

import { expect, test, vi } from 'vitest';
import { qiwuBridge } from '../../../../common/bridge';
import { automationApi } from '../../api/browser';
import { AppRootContext } from '../../host/root';
import { desktop } from '../../testing/desktop';
import { eventually, page, render, see, userEvent } from '../../testing/render';
import BrowserWorkspace from './BrowserWorkspace';

/**
 * `extra` comes last and so replaces the defaults, such as the title or url.
 */
const tab = (id: number, extra = {}) => ({
  id,
  title: `网页${id}`,
  url: `https://${id}.example/`,
  favicon: '',
  loading: false,
  canGoBack: false,
  canGoForward: false,
  ...extra,
});
/**
 * The third tab has no title, so its button is found under the fallback "新标签页".
 */
const three = { activeId: 1, zoomFactor: 1, tabs: [tab(1), tab(2), tab(3, { title: '' })] };
const ok = () => ({ ok: true });

/**
 * Holds just a few fields, so it is cast past the full type of the context.
 */
const root = { session: { user: { id: 'u1' }, enterpriseId: 'e1' }, requests: {} } as never;
/**
 * Used for the first render and for `rerender`, so that a changed `shown` updates the mounted
 * workspace and doesn't replace it.
 */
const browserPage = (section: 'browser' | 'automation', shown: boolean) => (
  <AppRootContext.Provider value={root}>
    <BrowserWorkspace section={section} shown={shown} />
  </AppRootContext.Provider>
);

/**
 * The answers in `browser` override the defaults. Methods without a default, such as `newTab` or
 * `recordStop`, must be supplied by the test that triggers them.
 */
function open(browser: object = {}, shown = true) {
  const answers = {
    getState: () => three,
    getBookmarks: () => ({ bookmarks: [], folders: [] }),
    setVisible: ok,
    setBounds: ok,
    setOverlayFrozen: ok,
  };
  desktop.answer({ browser: { ...answers, activateTab: ok, closeTab: ok, reorderTab: ok, navigate: ok, ...browser } as never });
  return render(browserPage('browser', shown));
}
const pushTabs = (state: object) => desktop.push(qiwuBridge.browser.onTabs, state as never);
/**
 * Keeps the calls with the given names, in the order they were made. `slice(8)` drops the prefix
 * "browser.", so "browser.closeTab" with 1 becomes `['closeTab', 1]`.
 */
const called = (...names: string[]) =>
  desktop.calls.filter(([name]) => names.includes(name.replace('browser.', ''))).map(([name, ...args]) => [name.slice(8), ...args]);
/**
 * Exact, because "网页1" is also part of "关闭网页1".
 */
const tabButton = (name: string) => page.getByRole('button', { name, exact: true });

test('tabs are activated, closed and reordered, each by its own control', async () => {
  open();
  await tabButton('网页2').click();
  await tabButton('关闭网页1').click();
  expect(called('activateTab', 'closeTab')).toEqual([
    ['activateTab', 2],
    ['closeTab', 1],
  ]);
  await expect.element(tabButton('新标签页')).toBeVisible();

  (tabButton('网页2').element() as HTMLElement).focus();
  // Moving tab 2 right is requested as putting 3 in the place of 2, and moving it left as putting
  // 2 in the place of 1. No new state is pushed between the keys, so both start from the order 1,
  // 2, 3.
  await userEvent.keyboard('{Alt>}{ArrowRight}{ArrowLeft}{/Alt}');
  expect(called('reorderTab')).toEqual([
    ['reorderTab', 3, 2],
    ['reorderTab', 2, 1],
  ]);
  const dataTransfer = new DataTransfer();
  dataTransfer.setData('text/plain', '3');
  // A drop that carries plain text didn't start from a tab, so even the text "3" must not reorder
  // anything. The event is dispatched synchronously, which allows the count to be checked right
  // away.
  document.querySelector('[data-browser-tab]')!.dispatchEvent(new DragEvent('drop', { bubbles: true, dataTransfer }));
  expect(called('reorderTab')).toHaveLength(2);
  await userEvent.dragAndDrop(tabButton('新标签页'), tabButton('网页1'));
  await eventually(() => expect(called('reorderTab').at(-1)).toEqual(['reorderTab', 3, 1]));
});

test('the address follows the page, but not while somebody types; a refusal is shown', async () => {
  open({ navigate: () => ({ ok: false, error: '这个网址不能打开' }) });
  const address = page.getByRole('textbox', { name: '网址' });
  await expect.element(address).toHaveValue('https://1.example/');
  pushTabs({ ...three, tabs: [tab(1, { url: 'https://1.example/next' })] });
  await expect.element(address).toHaveValue('https://1.example/next');
  await address.fill('梧桐树');
  // The page moves on while there is a draft in the field, and the draft must survive.
  pushTabs({ ...three, tabs: [tab(1, { url: 'https://1.example/late' })] });
  await expect.element(address).toHaveValue('梧桐树');
  await userEvent.keyboard('{Enter}');
  await see('这个网址不能打开');
  expect(called('navigate')).toEqual([['navigate', 1, '梧桐树']]);
  // After the refusal the field shows the latest pushed address, not the one from before the
  // typing.
  await expect.element(address).toHaveValue('https://1.example/late');
});

test('the address is that of the page again when its user stays there', async () => {
  // The request succeeds but no new state is pushed, so the field has to drop the typed text by
  // itself.
  open({ navigate: () => ({ ok: true, hasStayed: true }) });
  const address = page.getByRole('textbox', { name: '网址' });
  await expect.element(address).toHaveValue('https://1.example/');
  await address.fill('wutong.example');
  await userEvent.keyboard('{Enter}');
  await eventually(() => expect(called('navigate')).toHaveLength(1));
  await expect.element(address).toHaveValue('https://1.example/');
});

test('a new tab waits for an address, which is shown until the tab reports its own', async () => {
  open({ newTab: () => ({ ok: true, id: 4 }) });
  await expect.element(tabButton('网页1')).toBeVisible();
  await tabButton('新建标签页').click();
  // The pushed tab has the id that `newTab` answered and an empty url; together these make it a
  // new tab, whose address field takes the focus.
  pushTabs({ activeId: 4, zoomFactor: 1, tabs: [...three.tabs, tab(4, { title: '', url: '' })] });
  const address = page.getByRole('textbox', { name: '网址' });
  await expect.element(address).toHaveFocus();
  // Types into whatever has the focus, so the check above has to come first.
  await userEvent.keyboard('wutong.example{Enter}');
  await eventually(() => expect(called('navigate')).toEqual([['navigate', 4, 'wutong.example']]));
  // The tab is loading but still has no url, and the field must go on showing what was asked for.
  pushTabs({ activeId: 4, zoomFactor: 1, tabs: [tab(4, { title: 'wutong.example', url: '', loading: true })] });
  await expect.element(tabButton('wutong.example')).toBeVisible();
  await expect.element(address).toHaveValue('wutong.example');
  pushTabs({ activeId: 4, zoomFactor: 1, tabs: [tab(4, { url: 'https://wutong.example/' })] });
  await expect.element(address).toHaveValue('https://wutong.example/');
});

test('bookmarks are kept in folders beside the page', async () => {
  // The bridge's bookmark store for this test; the three answers below change it in place.
  const lists = { bookmarks: [] as object[], folders: [] as object[] };
  // Wraps a change so that it answers with the complete lists afterwards. They are cloned, because
  // `moveBookmark` later edits a stored bookmark, and a shared object would change in the page's
  // state as well.
  const change =
    (work: (...args: never[]) => void) =>
    (...args: never[]) => {
      work(...args);
      return { ok: true, ...structuredClone(lists) };
    };
  open({
    addBookmark: change((bookmark: object) => lists.bookmarks.push({ folderId: null, ...bookmark })),
    createFolder: change((name: string) => lists.folders.push({ id: 'f', name })),
    moveBookmark: change((_url: string, folderId: string) => Object.assign(lists.bookmarks[0], { folderId })),
  });
  await page.getByRole('button', { name: '收藏这个网页' }).click();
  // The label flips once the answered list contains the active tab's url.
  await expect.element(page.getByRole('button', { name: '取消收藏' })).toBeVisible();
  await page.getByRole('button', { name: '书签', exact: true }).click();
  await page.getByRole('button', { name: '新建文件夹' }).click();
  await page.getByLabelText('名称').fill('供应商');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('供应商')).toBeVisible();
  await page.getByRole('button', { name: '网页1的更多操作' }).click();
  await page.getByRole('menuitem', { name: '移到“供应商”' }).click();
  // The menu shows the folder's name, but the request carries its id.
  await eventually(() => expect(called('moveBookmark')).toEqual([['moveBookmark', 'https://1.example/', 'f']]));
  // Searched within the panel, because the tab strip has a button with the same name.
  await page.getByRole('complementary', { name: '书签' }).getByRole('button', { name: '网页1', exact: true }).click();
  await eventually(() => expect(called('navigate')).toEqual([['navigate', 1, 'https://1.example/']]));
});

test('a finished recording is stored as a skill, and is kept until the server has accepted it', async () => {
  // The steps are empty, since the test looks only at their number.
  const recording = { version: 2, steps: [{}, {}] };
  const answer = { recordingKey: 'r1', skill: { id: 's1', name: '下单' } };
  // The first save fails and the later ones succeed, which covers both the warning and the retry.
  const save = vi.spyOn(automationApi, 'saveBrowserRecording').mockRejectedValueOnce(new Error('网络断开了'));
  save.mockResolvedValue(answer as never);
  const browser = { recordStart: ok, recordStop: () => ({ ok: true, recording }) };
  const { unmount } = open(browser);
  await expect.element(tabButton('网页1')).toBeVisible();
  await page.getByRole('button', { name: '教 AI 操作网页' }).click();
  // The spaces check the trimming: the request below must carry "下单".
  await page.getByLabelText('这次想教 AI 做什么').fill(' 下单 ');
  await userEvent.keyboard('{Enter}');
  const start = ['recordStart', { url: 'https://1.example/', title: '网页1', intent: '下单' }];
  await eventually(() => expect(called('recordStart')).toEqual([start]));
  // The count in the finish button comes from this event, not from the recording.
  desktop.push(qiwuBridge.browser.onRecordState, { recording: true, count: 2 });
  await page.getByRole('button', { name: '结束录制（2 步）' }).click();
  desktop.push(qiwuBridge.browser.onRecordState, { recording: false, count: 0 });
  await see('录制的 2 步还没有保存：网络断开了');
  // An unsaved recording blocks the start of another one.
  await expect.element(page.getByRole('button', { name: '教 AI 操作网页' })).toBeDisabled();

  // As after an expired sign-in or a restart.
  unmount();
  // The new mount must find the recording again, so it can't live only in the component's state.
  // The first error is gone, and a general message takes its place.
  open(browser);
  await see('录制的 2 步还没有保存：上次保存没有完成');
  await page.getByRole('button', { name: '重新保存' }).click();
  await see('录制已结束，共 2 步，已保存为技能「下单」');
  await expect.element(page.getByText('还没有保存')).not.toBeInTheDocument();

  // Ended from the bar in the page.
  desktop.push(qiwuBridge.browser.onRecordFinished, { ...recording, steps: [{}] } as never);
  await see('共 1 步，已保存为技能');
  // Two steps in the failed save, two in the retry and one from the page: mounting again didn't
  // save by itself.
  expect(save.mock.calls.map(([{ steps }]) => steps.length)).toEqual([2, 2, 1]);
});

test('the native page is shown only while the section is, and a browser that fails can be retried', async () => {
  // Only showing fails; hiding is still answered with success.
  const setVisible = vi.fn(async (visible: boolean) => ({ ok: !visible, error: '浏览器进程没有启动' }));
  const { rerender } = open({ setVisible });
  await expect.element(page.getByText('浏览器进程没有启动')).toBeVisible();
  // Replaced before the click, so that the retry meets a browser that works.
  setVisible.mockImplementation(async () => ({ ok: true, error: '' }));
  await page.getByRole('button', { name: '重试' }).click();
  await expect.element(tabButton('网页1')).toBeVisible();
  // The workspace stays mounted, so hiding the native page has to follow from `shown` alone.
  rerender(browserPage('browser', false));
  await eventually(() => expect(setVisible.mock.lastCall).toEqual([false]));
});
