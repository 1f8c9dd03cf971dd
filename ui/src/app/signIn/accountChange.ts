import type { EnterpriseSession } from '../../api';
import { qiwu } from '../../host/desktop';
import { confirm } from '../../kit';

/** Tells the main process who has signed in, or that the user has signed out. Resolves when nothing of the account before runs any more. */
export async function reportAccount(session: EnterpriseSession | undefined): Promise<void> {
  try {
    await qiwu?.enterAccount(session ? { userId: session.user.id, enterpriseId: session.enterpriseId } : null);
  } catch {
    // the main process has logged it, and the sign-in works without
  }
}

/** What a change of account ends on this computer, as a sentence; empty if nothing runs. */
async function runningWork(): Promise<string> {
  const names = (await qiwu?.runningWork().catch(() => [])) ?? []; // the user can still sign out
  return names.length > 0 ? `正在进行：${names.join('、')}。` : '';
}

/** Calls `leave`, unless something runs that the user wants to keep. The question stays open until the running work has stopped. */
export async function signOut(leave: () => Promise<void>): Promise<void> {
  const running = await runningWork();
  if (!running) return leave();
  const message = `${running}退出登录后会停止。`;
  await confirm({ title: '退出登录？', message, confirmText: '停止并退出', busyText: '正在停止…', danger: true }, leave);
}

/** Resolves to false if the user wants to keep the pages of the open session. */
export async function mayReplace(session: EnterpriseSession, next: EnterpriseSession): Promise<boolean> {
  const running = await runningWork();
  const ends = running && `${running}换账号后会停止。`;
  return confirm({
    title: '换账号登录？',
    message: `打开的页面属于${session.user.displayName}（${session.enterpriseName}）。换成${next.user.displayName}（${next.enterpriseName}）后，页面上没有保存的内容会丢失。${ends}`,
    confirmText: '换账号登录',
    danger: true,
  });
}

/** Applications and web pages have their own pages, which `confirmLeaving` doesn't know. */
export async function leavePages(left: 'account' | 'team', leave: () => void) {
  const titles = (await qiwu?.unsavedPages(left).catch(() => [])) ?? [];
  const message = `${titles.map(title => `“${title}”`).join('、')}上填写的内容可能还没有保存，离开后会丢失。`;
  if (titles.length === 0 || (await confirm({ title: '放弃未保存的修改？', message, confirmText: '放弃修改', danger: true }))) leave();
}
