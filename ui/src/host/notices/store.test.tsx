/*
 * Tests the notice store through a fake bridge that records calls and can push events. Stores keep
 * their notices in localStorage per user, so a second open() within a test acts as a restart of
 * the application.
 */
import { expect, test } from 'vitest';
import { qiwuBridge } from '../../../../common/bridge';
import { fakeBridge } from '../../../../common/bridge/fake';
import { createNoticeStore, serverNoticeId } from './store';

const lin = { userId: 'lin', enterpriseId: 'tea', enterpriseName: '青岚茶业' };
function open(owner = lin) {
  const { qiwu, calls, push } = fakeBridge({ systemNotify: () => undefined });
  const store = createNoticeStore({ bridge: qiwu, onUpdate: qiwu.onUpdateAvailable });
  store.setNoticeOwner(owner);
  return { ...store, calls, push, titles: () => store.listDesktopNotices().map(notice => notice.title) };
}
/**
 * The id carries a prefix that serverNoticeId removes, so the server knows this notice by the bare
 * id. Fields in extra override the defaults.
 */
const task = (id: string, extra = {}) => ({ id: `enterprise-task-${id}`, title: id, system: false, ...extra });

test('a known notice only updates its read mark and target, and triggers no notification', () => {
  const { addDesktopNotice, listDesktopNotices, calls } = open();
  addDesktopNotice({ id: 'a', title: '报表已生成', body: '点击查看', read: true });
  addDesktopNotice({ id: 'a', title: '改了', read: false, target: { section: 'apps', appKey: 'finance' } });
  // Title and body stay as first given, and a notice once read doesn't become unread again. The
  // new target is completed with the owner's team.
  expect(listDesktopNotices()).toEqual([
    {
      id: 'a',
      title: '报表已生成',
      body: '点击查看',
      type: 'message',
      at: expect.any(Number),
      read: true,
      target: { section: 'apps', appKey: 'finance', enterpriseId: 'tea', enterpriseName: '青岚茶业' },
    },
  ]);
  // The single call comes from the first addition, when there was no target yet.
  expect(calls).toEqual([['systemNotify', { title: '报表已生成', body: '点击查看', target: undefined }]]);
});

test('the list keeps the newest hundred, per user and across a restart, and shows nothing from another user', () => {
  const first = open();
  // Counting from 0 to 100 adds 101 notices, one too many, so the oldest, '0', is dropped.
  for (let count = 0; count <= 100; count++) first.addDesktopNotice({ title: String(count), system: false });
  expect(first.titles().slice(0, 2).concat(first.titles().slice(-1))).toEqual(['100', '99', '1']);
  expect(open().titles()).toEqual(first.titles());
  first.setNoticeOwner({ ...lin, userId: 'chen' });
  expect(first.titles()).toEqual([]);
  // Valid JSON of the wrong shape has to give an empty list, not an error.
  localStorage.setItem('qiwu-desktop-notices-v2:lin', '{"not": "a list"}');
  expect(open().titles()).toEqual([]);
});

test('cleared notices stay hidden although the server lists them again', () => {
  const store = open();
  store.addDesktopNotice(task('1'));
  store.addDesktopNotice({ id: 'scheduled-run-1', title: '周报', system: false });
  store.clearDesktopNotices();
  const restarted = open();
  // The restarted store knows of the clearing only through storage, so this covers both the memory
  // and the stored record.
  for (const { addDesktopNotice, titles } of [store, restarted]) {
    addDesktopNotice(task('1'));
    addDesktopNotice({ id: 'scheduled-run-1', title: '周报' });
    expect(titles()).toEqual([]);
  }
  // Clearing hides the notices that were there, not later ones with other ids.
  restarted.addDesktopNotice(task('2'));
  expect(restarted.titles()).toEqual(['2']);
});

test('notices that the server has deleted are removed, except in other teams', () => {
  const store = open();
  // Only this notice names another team. The next two have no team in their target or no target at
  // all, and count as the owner's, tea.
  store.addDesktopNotice(task('1', { target: { section: 'apps', enterpriseId: 'studio' } }));
  store.addDesktopNotice(task('2', { target: { section: 'apps' } }));
  store.addDesktopNotice(task('3'));
  expect(store.knownServerNoticeIds('tea')).toEqual(['3', '2']);
  // The ids are those to be removed. Nothing goes here, not even notice 1 of studio, because tea
  // is the current team.
  store.pruneServerNotices('lin', 'studio', ['1', '2']);
  expect(store.titles()).toEqual(['3', '2', '1']);
  // Notice 2 goes. Notice 1 is listed as well but belongs to studio, and 3 isn't listed.
  store.pruneServerNotices('lin', 'tea', ['1', '2']);
  expect(store.titles()).toEqual(['3', '1']);
});

test('unread notices are counted and read by application', () => {
  const store = open();
  const target = { section: 'apps', appKey: 'finance' } as const;
  store.addDesktopNotice(task('1', { target }));
  store.addDesktopNotice(task('2', { target: { section: 'wubao' } }));
  store.markAppNoticesRead('  ');
  // A blank name marks nothing. The wubao notice has no appKey, so it counts in the total but
  // under no application.
  expect([store.countUnreadNotices(), store.countAppUnreadNotices()]).toEqual([2, { finance: 1 }]);
  store.markAppNoticesRead(' finance ');
  // An application with nothing unread disappears from the counts instead of staying at 0.
  expect([store.countUnreadNotices(), store.countAppUnreadNotices()]).toEqual([1, {}]);
});

test('the main process adds its own notices, and a new version once', () => {
  const { installNoticeBridge, listDesktopNotices, calls, push } = open();
  installNoticeBridge();
  // A second installation must not add a second listener, or the pushed notice, which has no id,
  // would be listed twice.
  installNoticeBridge();
  push(qiwuBridge.onAppNotification, { title: '本地数据出错', body: '', at: 5, target: { section: 'settings' } });
  for (let time = 0; time < 2; time++) push(qiwuBridge.onUpdateAvailable, { current: '1.0.0', hasUpdate: true, latestVersion: '1.1.0' });
  // The newest comes first, so the version stands above the error although it was pushed later.
  // These settings targets get no team.
  expect(listDesktopNotices().map(({ title, body, type, target }) => [title, body, type, target])).toEqual([
    ['发现新版本 1.1.0', '前往 设置 → 关于 查看更新', 'update', { section: 'settings', settingsSection: 'about' }],
    ['本地数据出错', '', 'system', { section: 'settings' }],
  ]);
  expect(calls).toEqual([]);
});

// Two prefixes mark a server notice; a prefix with nothing after it gives undefined.
test.each([
  ['enterprise-notification-42', '42'],
  ['enterprise-task-7', '7'],
  ['enterprise-task-', undefined],
  ['n-1-abcde', undefined],
])('the notice id %s is %s on the server', (id, serverId) => expect(serverNoticeId(id)).toBe(serverId));
