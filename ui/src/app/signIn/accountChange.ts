import { mayLose } from '../../../../common/browser/unsavedPages';
import type { EnterpriseSession } from '../../api';
import { qiwu } from '../../host/desktop';
import { confirm, questionBeforeLeaving } from '../../kit';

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

/** The question before everything of an account or a team is closed; undefined if nothing unsaved is lost. */
async function questionAboutEdits(left: 'account' | 'team') {
  const edits = questionBeforeLeaving();
  // Web pages and hosted applications have pages of their own, whose edits the main process knows.
  const titles = (await qiwu?.unsavedPages(left).catch(() => [])) ?? []; // the user can still leave
  if (titles.length === 0) return edits;
  return { title: '放弃未保存的修改？', message: `${edits?.message ?? ''}${mayLose(titles)}`, confirmText: '放弃修改', danger: true };
}

/** Calls `leave`, unless something runs or is unsaved that the user wants to keep. The question stays open until the running work has stopped. */
export async function signOut(leave: () => Promise<void>): Promise<void> {
  const [running, edits] = await Promise.all([runningWork(), questionAboutEdits('account')]);
  const message = `${running}退出登录后会停止。${edits?.message ?? ''}`;
  const stopWork = { title: '退出登录？', message, confirmText: '停止并退出', busyText: '正在停止…', danger: true };
  const question = running ? stopWork : edits;
  if (question) await confirm(question, leave);
  else await leave();
}

/** Another team closes the applications of this one. Resolves to false if the user wants to keep something unsaved. */
export async function mayLeaveTeam(): Promise<boolean> {
  const edits = await questionAboutEdits('team');
  return !edits || confirm(edits);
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
