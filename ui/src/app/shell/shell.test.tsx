/*
 * Checks team switching, the scrolling rail, opening notices, the profile dialog, menu icons and
 * the wallet total in a rendered page. API calls are replaced by spies, and promises that the test
 * settles itself hold a request open, so that what happens in the meantime can be observed. Spies
 * and the notice owner are reset after each test, because they would otherwise carry over into the
 * next one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { authApi, collaborationApi, type EnterpriseSession, type NoticeTarget } from '../../api';
import { walletTotalCents } from '../../api/wallet';
import { NavIcon } from '../../host/menu/NavIcon';
import { type DesktopNotice, noticeStore } from '../../host/notices/store';
import { jsonStorage, toast } from '../../kit';
import { eventually, later, page, render, renderHook, see, userEvent } from '../../testing/render';
import { ProfileDialog } from './ProfileDialog';
import { RailScroller } from './RailScroller';
import { useNoticeOpening } from './useNoticeOpening';
import { useTeamSwitch } from './useTeamSwitch';

afterEach(() => {
  vi.restoreAllMocks();
  noticeStore.setNoticeOwner(undefined);
});

const stored = (key: string) => jsonStorage.get<unknown>(key, undefined);

// A failed switch must store no destination and not reload; a successful one stores it for the
// page that loads next.
test('switching teams reloads the page and opens the requested destination', async () => {
  const answer = later<EnterpriseSession>();
  const switchEnterprise = vi.spyOn(authApi, 'switchEnterprise').mockReturnValueOnce(answer.promise);
  // Passed in place of the real reload, which would end the test page.
  const reload = vi.fn();
  const hook = await renderHook(() => useTeamSwitch('tea', reload));
  const target: NoticeTarget = { section: 'apps', enterpriseId: 'studio' };
  // This team is already the current one, so no request goes out.
  void hook.current.switchEnterpriseAndReload({ enterpriseId: 'tea' });
  const switching = hook.current.switchEnterpriseAndReload({ enterpriseId: 'studio' }, target);
  // Ignored because the switch to studio is still waiting; the recorded calls hold studio alone.
  void hook.current.switchEnterpriseAndReload({ enterpriseId: 'third' });
  await eventually(() => expect(hook.current.switchingTo).toBe('studio'));
  answer.reject(new Error('你已不在这个团队'));
  await switching;
  await expect.element(page.getByText('你已不在这个团队')).toBeVisible();
  expect([switchEnterprise.mock.calls, reload.mock.calls, stored('qiwu-pending-notification-target')]).toEqual([
    [['studio']],
    [],
    undefined,
  ]);

  switchEnterprise.mockResolvedValue({} as EnterpriseSession);
  // Otherwise a task of the old team would be requested in the new team.
  const withTask = new URL(location.href);
  withTask.searchParams.set('taskId', '7');
  history.replaceState(null, '', withTask);
  await hook.current.switchEnterpriseAndReload({ enterpriseId: 'studio' }, target);
  // The stored section is wubao although the target names apps; the target is kept under its own
  // key.
  expect([reload.mock.calls.length, stored('qiwu-active-section'), stored('qiwu-pending-notification-target')]).toEqual([
    1,
    'wubao',
    target,
  ]);
  expect(location.search).not.toContain('taskId');
});

// Fourteen buttons of 60 pixels need at least 840 in a box of 400, so the list overflows.
test('an arrow shows that the menu continues, and leads to its end', async () => {
  const entries = Array.from({ length: 14 }, (_, index) => `入口 ${index}`);
  render(
    <div style={{ display: 'flex', height: 400 }}>
      <RailScroller label="主导航">
        {entries.map(name => (
          <button key={name} type="button" style={{ height: 60 }}>
            {name}
          </button>
        ))}
      </RailScroller>
    </div>,
  );
  const arrow = (end: string) => document.querySelector<HTMLElement>(`[data-more=${end}]`);
  const last = page.getByRole('button', { name: '入口 13' });
  await eventually(() => expect([!!arrow('above'), !!arrow('below')]).toEqual([false, true]));
  // The click is repeated with each attempt, since one click need not reach the end.
  await eventually(() => {
    arrow('below')?.click();
    expect([!!arrow('above'), !!arrow('below')]).toEqual([true, false]);
  });
  await expect.element(last).toBeInViewport({ ratio: 0.99 });
});

/**
 * Renders the hook with spied callbacks for team tea and returns a function that opens a notice.
 * The spy on the lookup has no answer of its own, so a test that expects a lookup sets one first.
 */
async function openNotices() {
  const asked = vi.spyOn(collaborationApi, 'resolveNotificationTarget');
  const options = { teamId: 'tea', onFound: vi.fn(), onOpen: vi.fn(), onMarkRead: vi.fn(), switchTeam: vi.fn() };
  const hook = await renderHook(() => useNoticeOpening(options));
  const open = (id: string, target: NoticeTarget) =>
    hook.current.resolveAndOpenNoticeTarget(target, { id, type: 'task', title: '', body: '', at: 0, read: true, target } as DesktopNotice);
  return { ...options, asked, hook, open };
}

test('the team of an old notice is looked up before the notice is followed', async () => {
  const { open, asked, onOpen, onMarkRead, switchTeam, onFound } = await openNotices();
  asked.mockResolvedValueOnce({ target: { section: 'apps', enterpriseId: 'tea' } });
  // The number after the id's prefix is sent as notificationId, and the task id as targetId.
  await open('enterprise-task-42', { section: 'apps', appKey: 'task-collaboration', taskId: '7' });
  expect(asked).toHaveBeenCalledWith({ notificationId: '42', section: 'apps', appKey: 'task-collaboration', targetId: '7' });
  // The answer adds the team to the notice's own target, and the task id, which the answer lacks,
  // is kept.
  const found = { section: 'apps', appKey: 'task-collaboration', taskId: '7', enterpriseId: 'tea' };
  expect([onOpen.mock.calls, onMarkRead.mock.calls.length]).toEqual([[[found]], 1]);

  // The answer names another team, so the switch takes over: onOpen and onMarkRead stay at one
  // call while onFound reaches two.
  asked.mockResolvedValueOnce({ target: { section: 'wubao', enterpriseId: 'studio' } });
  await open('n-1', { section: 'wubao', sessionId: 's' });
  expect(switchTeam.mock.lastCall?.[0]).toEqual({ enterpriseId: 'studio' });
  expect([onOpen.mock.calls.length, onMarkRead.mock.calls.length, onFound.mock.calls.length]).toEqual([1, 1, 2]);
});

test('a notice without a destination leaves the list open and shows why', async () => {
  const { open, asked, onFound, hook } = await openNotices();
  const [reason, problem] = [vi.spyOn(toast, 'info'), vi.spyOn(toast, 'error')];
  // Without a task id the reason is shown as information, not as an error.
  await open('n-1', { section: 'apps', appKey: 'image-generation' });
  expect(reason).toHaveBeenLastCalledWith('这条历史消息缺少任务信息，无法定位原任务详情');
  asked.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await open('enterprise-task-1', { section: 'apps' });
  expect(problem).toHaveBeenLastCalledWith('无法确认消息所属团队');
  const answer = later<{ target: NoticeTarget }>();
  asked.mockReturnValueOnce(answer.promise);
  // Left waiting so that the hook can be unmounted before the answer comes; a late answer must not
  // call onFound.
  const late = open('enterprise-task-1', { section: 'apps' });
  await eventually(() => expect(hook.current.openingId).toBe('enterprise-task-1'));
  hook.unmount();
  answer.resolve({ target: { section: 'apps', enterpriseId: 'tea' } });
  await late;
  expect(onFound).not.toHaveBeenCalled();
});

test('the profile is saved trimmed, and the team code is sent in capitals', async () => {
  const session = { user: { id: 'lin', displayName: '林晓', avatarUrl: ' ' } } as EnterpriseSession;
  const saving = later<EnterpriseSession>();
  const updateMe = vi.spyOn(authApi, 'updateMe').mockReturnValueOnce(saving.promise);
  // The first join fails without a response and the second succeeds with an empty team name, for
  // which the toast falls back to a general word.
  const accept = vi
    .spyOn(authApi, 'acceptEnterpriseInvite')
    .mockRejectedValueOnce(new TypeError('Failed to fetch'))
    .mockResolvedValue({ token: 't', enterpriseName: '' });
  const [onClose, onSaved, onEnterpriseJoined] = [vi.fn(), vi.fn(), vi.fn()];
  render(<ProfileDialog open session={session} canJoinEnterprise {...{ onClose, onSaved, onEnterpriseJoined }} />);
  await page.getByLabelText('团队邀请码').fill(' ab12 ');
  const join = page.getByRole('button', { name: '加入' });
  await join.click();
  await see('没有收到答复，操作可能已生效，请先核对');
  await join.click();
  await see('已加入团队');
  expect([accept.mock.calls, onEnterpriseJoined.mock.calls.length]).toEqual([[['AB12'], ['AB12']], 1]);

  const save = page.getByRole('button', { name: '保存' });
  await page.getByLabelText('昵称').fill('  ');
  await expect.element(save).toBeDisabled();
  await page.getByLabelText('昵称').fill(' 林小晓 ');
  await save.click();
  // Escape during the save must not close the dialog, which the zero calls of onClose confirm.
  await userEvent.keyboard('{Escape}');
  expect([updateMe.mock.calls, onClose.mock.calls.length]).toEqual([[[{ displayName: '林小晓' }]], 0]);
  saving.reject(new Error('昵称已被占用'));
  await see('昵称已被占用');
  // After the refusal the dialog is usable again, and the same click now saves and closes once.
  updateMe.mockResolvedValueOnce(session);
  await save.click();
  await eventually(() => expect([onSaved.mock.calls, onClose.mock.calls.length]).toEqual([[[session]], 1]));
});

// The third row expects no text because the drawn icon takes the place of both picture and name.
test.each([
  ['its first character', { name: '商城' }, '商'],
  ['a question mark without a name', {}, '?'],
  ['its icon although there is a picture', { iconKey: 'construction', iconUrl: 'https://a.example/a.png', name: '商城' }, ''],
])('a menu entry shows %s', async (_what, props, text) => {
  const { box } = render(<NavIcon {...props} />);
  await eventually(() => expect(box.firstElementChild).not.toBeNull());
  expect([box.textContent, box.querySelector('svg') !== null]).toEqual([text, text === '']);
});

// An amount may be a numeric string: “5” and 7 give 12, not “57”. A missing amount counts as 0.
test.each([
  [{ withdrawableCents: 100 }, 100],
  [{ withdrawableCents: '5', pendingCents: 7 }, 12],
  [{}, 0],
])('the wallet %o holds %i cents', (wallet, total) => expect(walletTotalCents(wallet)).toBe(total));
