/*
 * Renders the sign-in page and the new-account dialog while spies on authApi decide what creating
 * a code, polling it and logging in return. The timers are faked, so after the first poll a test
 * has to move the clock before another one is due. The results compared are the text on the page,
 * the calls of the callbacks and the stored token.
 */
import { useEffect } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authApi, type EnterpriseSession, getAuthToken, type ScanLoginTicket } from '../../api';
import { eventually, page, render, userEvent } from '../../testing/render';
import { LoginPage } from './LoginPage';
import { NewAccountDialog } from './NewAccountDialog';

/**
 * The cast lets a test fill in just the fields it compares. An empty token makes a confirmed
 * answer incomplete.
 */
const session = (token = 'token-1', userId = 'lin') => ({ token, user: { id: userId }, enterpriseId: 'tea' }) as EnterpriseSession;
const ticket = (status: string, signedIn?: EnterpriseSession): ScanLoginTicket => ({
  scanLogin: { id: 'code', status },
  miniProgramCode: { imageDataUrl: 'data:image/gif;base64,R0lGODlhAQABAAAAACw=' },
  session: signedIn,
});
const code = () => page.getByAltText('微信扫码登录或注册');

// Promises aren't faked, so mocked answers still arrive while the clock stands still.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});
const later = () => vi.advanceTimersByTimeAsync(2_000);

test('a scanned code signs in once its response is complete, even after an invalid-looking one', async () => {
  // One answer per poll: still waiting, confirmed without a token, confirmed in full. A fourth
  // poll would get undefined.
  const answers = [ticket('waiting'), ticket('confirmed', session('')), ticket('confirmed', session())];
  vi.spyOn(authApi, 'createScanLogin').mockResolvedValue(ticket('waiting'));
  const poll = vi.spyOn(authApi, 'pollScanLogin').mockImplementation(async () => answers.shift()!);
  const onAuthenticated = vi.fn();
  render(<LoginPage onAuthenticated={onAuthenticated} />);
  await expect.element(code()).toBeVisible();
  await expect.poll(() => poll.mock.calls.length).toBe(1);
  await later();
  await expect.element(page.getByText('登录信息不完整，请重新扫码')).toBeVisible();
  expect([onAuthenticated.mock.calls.length, getAuthToken()]).toEqual([0, '']);
  await later();
  // `onAuthenticated` is a bare mock, so the token must have been stored by the page itself.
  expect([onAuthenticated.mock.calls, getAuthToken()]).toEqual([[[session()]], 'token-1']);
  expect(poll.mock.lastCall).toEqual(['code', false]);
  // Another interval passes without a fourth poll: success ends the polling.
  await later();
  expect(poll).toHaveBeenCalledTimes(3);
});

test('an expired code is renewed only on request, and nothing is polled while the other tab is open', async () => {
  const create = vi.spyOn(authApi, 'createScanLogin').mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const poll = vi.spyOn(authApi, 'pollScanLogin').mockResolvedValue(ticket('expired'));
  render(<LoginPage onAuthenticated={() => {}} />);
  await expect.element(page.getByText('生成小程序码失败')).toBeVisible();
  // Time alone doesn't repeat a failed creation; the count stays at 1 until the button is clicked.
  await later();
  expect(create).toHaveBeenCalledTimes(1);
  // The single rejection is used up, so the next answer has to be in place before the click.
  create.mockResolvedValue(ticket('waiting'));
  await page.getByRole('button', { name: '重新生成' }).click();
  await expect.element(page.getByText('二维码已过期，请刷新')).toBeVisible();

  await page.getByRole('tab', { name: '账号登录' }).click();
  // Counted after the tab change, so that polls made before it don't matter.
  const asked = poll.mock.calls.length;
  await later();
  expect(poll).toHaveBeenCalledTimes(asked);
  await page.getByRole('tab', { name: '微信登录 / 注册' }).click();
  await expect.element(code()).toBeVisible();
  // The failed creation and the requested one make 2; coming back to the tab adds none, even
  // though the code has expired.
  expect(create).toHaveBeenCalledTimes(2);
});

test('an account in several teams must choose one; changing the phone number clears the choice', async () => {
  vi.spyOn(authApi, 'createScanLogin').mockResolvedValue(ticket('waiting'));
  vi.spyOn(authApi, 'pollScanLogin').mockResolvedValue(ticket('waiting'));
  const enterpriseChoices = [
    { enterpriseId: 'tea', enterpriseName: '青岚茶业' },
    { enterpriseId: 'studio', enterpriseName: '茶文化工作室' },
  ];
  // Without an enterpriseId the answer is the list of teams, with one it is a session. A login
  // therefore takes two calls here.
  const login = vi
    .spyOn(authApi, 'login')
    .mockImplementation(async ({ enterpriseId }) => (enterpriseId ? session() : { enterpriseChoices }));
  const onAuthenticated = vi.fn();
  render(<LoginPage onAuthenticated={onAuthenticated} />);
  await page.getByRole('tab', { name: '账号登录' }).click();
  await page.getByLabelText('手机号').fill(' 13800000001 ');
  // A password of nothing but spaces counts as missing, and no request is sent.
  await page.getByLabelText('密码').fill('   ');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('请填写手机号和密码')).toBeVisible();
  expect(login).not.toHaveBeenCalled();

  await page.getByLabelText('密码').fill(' geheim ');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: '茶文化工作室' })).toBeVisible();
  // A pasted number may carry invisible direction marks, a country prefix, spaces and a hyphen.
  // All of them are gone from the account sent below, while the spaces around the password are
  // kept.
  await page.getByLabelText('手机号').fill('\u202d+86 138 0000-0002\u202c');
  // The teams belonged to the first number, so Enter has to ask again instead of using them.
  await expect.element(page.getByText('选择企业')).not.toBeInTheDocument();
  await userEvent.keyboard('{Enter}');
  await page.getByRole('button', { name: '茶文化工作室' }).click();
  expect(login.mock.lastCall).toEqual([{ account: '13800000002', password: ' geheim ', enterpriseId: 'studio' }]);
  expect(onAuthenticated).toHaveBeenCalledExactlyOnceWith(session());
});

test('a new account is accepted only from the same person’s scan, and never after the dialog has closed', async () => {
  vi.spyOn(authApi, 'createScanLogin').mockResolvedValue(ticket('waiting'));
  const poll = vi.spyOn(authApi, 'pollScanLogin').mockResolvedValue(ticket('confirmed', session('x', 'somebody else')));
  const onCreated = vi.fn();
  const onClose = () => {};
  // Effects of a child run before those of its parent, so a call with false means that the closed
  // dialog has been committed and its own effects have run.
  const drawn = vi.fn();
  const Dialog = ({ open }: { open: boolean }) => {
    useEffect(() => drawn(open), [open]);
    return <NewAccountDialog open={open} userId="lin" onClose={onClose} onCreated={onCreated} />;
  };
  const dialog = (open: boolean) => <Dialog open={open} />;
  const { rerender } = render(dialog(true));
  await expect.element(page.getByRole('alert')).toHaveTextContent('请使用当前账号绑定的微信扫码');
  await later();
  expect(poll).toHaveBeenCalledTimes(1);

  // Set before the click, otherwise the new code would be answered by the wrong person's scan
  // again.
  poll.mockResolvedValue(ticket('waiting'));
  await page.getByRole('button', { name: '重新生成' }).click();
  await expect.element(page.getByAltText('创建新账号小程序码')).toBeVisible();
  poll.mockResolvedValue(ticket('confirmed', session('new', 'lin')));
  rerender(dialog(false));
  // The clock may move only after the closing has taken effect; a poll of the still open dialog
  // could otherwise report the account.
  await expect.poll(() => drawn.mock.lastCall).toEqual([false]);
  await later();
  expect(onCreated).not.toHaveBeenCalled();
  // The same answer is accepted once the dialog is open again, so it was the closing that held it
  // back.
  rerender(dialog(true));
  await eventually(() => expect(onCreated).toHaveBeenCalledExactlyOnceWith('tea'));
  // Only the enterprise id is handed over; the token 'new' isn't stored.
  expect(getAuthToken()).toBe('');
});
