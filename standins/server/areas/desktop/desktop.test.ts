/*
 * Runs three scenarios over the API clients of signed-in users, each against a server it opens
 * itself. One user changes something, and then the same or another user reads it, which shows both
 * what was stored and who may see it. Notices are created differently, through a form post to the
 * operator page. Within a test the order of calls matters, since later expectations read what
 * earlier calls saved.
 */
import { expect, test } from 'vitest';
import type { DesktopNavItem } from '../../../../common/api/apps';
import { openServer } from '../../../../tests/support/server';

const item: DesktopNavItem = {
  id: 'shop',
  name: '旗舰店',
  iconKey: 'store',
  iconUrl: '',
  url: 'https://shop.example',
  applicationKey: '',
  hideBrowserChrome: true,
  hideSiteNav: false,
  hideRules: [],
  ssoProvider: '',
  ssoClientId: '',
  enabled: true,
};

test('a team has one menu, which its managers change', async () => {
  const server = await openServer();
  const owner = server.signedIn('林晓').enterprise;
  const member = server.signedIn('陈思雨').enterprise;
  // Only the address differs from the valid item, so it alone causes the refusal.
  await expect(owner.updateDesktopNav([{ ...item, url: 'javascript:1' }], [], [])).rejects.toThrow('http');
  await owner.updateDesktopNav([item], ['custom:shop', 'builtin:wubao'], ['builtin:code']);
  // The member reads what the owner saved, so the menu belongs to the team, while canEdit depends
  // on the reader.
  expect(await member.getDesktopNav()).toMatchObject({ items: [item], hiddenBuiltinKeys: ['builtin:code'], canEdit: false });
  expect(await member.resolveDesktopNavTarget('shop')).toMatchObject({ url: 'https://shop.example' });
  await expect(member.updateDesktopNav([], [], [])).rejects.toThrow('管理员');
});

test('a new account has onboarding steps, an old one has none', async () => {
  const server = await openServer();
  const { token } = await server.as().auth.register({ account: '13911114444', password: '123456' });
  const { onboarding } = server.as(token);
  const { task } = await onboarding.getTask('registration_ai_intro_v1', 'desktop');
  // The task exists without any call to ensure, because registration created it.
  await onboarding.complete(task!.id);
  expect((await onboarding.getTask('registration_ai_intro_v1', 'desktop')).task?.status).toBe('completed');
  expect(await server.signedIn('林晓').onboarding.getTask('registration_ai_intro_v1', 'desktop')).toEqual({});
});

test('a notice is delivered to its user until it is read, and names its team', async () => {
  const server = await openServer();
  // The recipient user-2 has to be the account signed in below, or its list of notices would be
  // empty.
  const body = new URLSearchParams({ userId: 'user-2', title: '周会改到三点', body: '' });
  await fetch(`${server.origin}/operator/notices`, { method: 'POST', headers: { origin: server.origin }, body });
  const { collaboration } = server.signedIn('周远');
  const { notifications, deletedIds } = await collaboration.notifications(50, ['gone']);
  // No notice has the id 'gone', so the server reports it back as deleted.
  expect([notifications.map(notice => notice.title), deletedIds]).toEqual([['周会改到三点'], ['gone']]);
  await collaboration.markNotificationRead(notifications[0].id);
  expect((await collaboration.notifications()).notifications[0].isRead).toBe(true);
  const context = { notificationId: notifications[0].id, section: 'apps' as const, appKey: 'finance', targetId: 't1' };
  expect((await collaboration.resolveNotificationTarget(context)).target).toMatchObject({ enterpriseId: 'team-qinglan', taskId: 't1' });
  expect((await server.signedIn('林晓').collaboration.notifications()).notifications).toEqual([]);
});
