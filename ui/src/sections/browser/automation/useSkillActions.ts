/*
 * Carries out what a user can do with one skill in the library: switch it on or off, delete it,
 * copy it as a package or open its editor. The functions at the top do the work across the server
 * and the desktop bridge, and throw on failure. The hook wraps them in `useSave`, which supplies
 * the busy state and an outcome, and `showFailure` turns a failed outcome into the shared `error`.
 */
import { useState } from 'react';
import { buildSkillPackageText } from '../../../../../common/skill/skillPackage';
import { automationApi, type BrowserSkill } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { confirm, copyText, type Outcome, statusOf, useSave } from '../../../kit';
import { forgetPlans } from '../run/planStorage';

/** Opens a skill in its own editor window; throws a user-facing error on failure. */
export async function openEditorWindow({ id, name }: Pick<BrowserSkill, 'id' | 'name'>) {
  // Without the desktop bridge the answer is undefined, which also counts as a failure.
  const answer = await qiwu?.browser.openWorkflowEditor({ skillId: id, name });
  if (!answer?.ok) throw new Error(answer?.error || '流程编辑窗口打开失败');
}

async function toggleUse(skill: BrowserSkill) {
  // A missing `isEnabled` means enabled, so the first toggle of such a skill disables it.
  const isEnabled = skill.isEnabled === false;
  await automationApi.updateBrowserSkill(skill.id, { isEnabled });
  // Runs after the server has accepted the change, so a rejected update leaves the schedule alone.
  // Enabling a skill doesn't switch its schedule back on.
  if (!isEnabled) await qiwu?.browser.scheduleSetEnabled(skill.id, false);
}

async function deleteSkill({ id }: BrowserSkill) {
  await automationApi.deleteBrowserSkill(id).catch(error => {
    // After a lost response the skill is already deleted, but its schedule still has to be removed.
    if (statusOf(error) !== 404) throw error;
  });
  // If this step fails, deleting again gets a 404 from the server, passes the catch above and
  // reaches it once more.
  await qiwu?.browser.scheduleRemove(id);
  await forgetPlans(id);
}

async function copyPackage(listed: BrowserSkill) {
  // A listed skill may come without its spec; the full skill is then fetched first.
  const text = buildSkillPackageText(listed.spec ? listed : await automationApi.getBrowserSkill(listed.id));
  if (!(await copyText(text, '技能包已复制，可直接发给对方'))) throw new Error('复制失败，请重试');
}

/** The library's actions on one skill. Failures go to its error line; `onChanged` is called when a schedule may have changed. */
export function useSkillActions(onChanged: () => void) {
  const [error, setError] = useState('');
  const options = { report: 'caller', idOf: ({ id }: BrowserSkill) => id } as const;
  const toggling = useSave('browser-skills', toggleUse, options);
  const deleting = useSave('browser-skills', deleteSkill, options);
  const opening = useSave('browser-skill-editor', openEditorWindow, options);
  // No `idOf` here: packaging has one busy flag for the whole library, and `isBusy` doesn't cover
  // it.
  const packaging = useSave('browser-skill-package', copyPackage, { report: 'caller', failure: '生成技能包失败' });

  async function showFailure(request: Promise<Outcome>): Promise<boolean> {
    // Clears the message of the previous action before this one is awaited.
    setError('');
    const outcome = await request;
    if (!outcome.ok) setError(outcome.error);
    return outcome.ok;
  }
  return {
    error,
    packaging: packaging.busy,
    isBusy: (id: string) => [toggling, deleting, opening].some(({ busyIds }) => busyIds.has(id)),
    // `onChanged` also runs after a failure, since the server may have taken the change before the
    // schedule call failed.
    toggle: (skill: BrowserSkill) => showFailure(toggling.run(skill)).then(onChanged),
    copy: (skill: BrowserSkill) => showFailure(packaging.run(skill)),
    openEditor: (skill: BrowserSkill) => showFailure(opening.run(skill)),
    remove: (skill: BrowserSkill) =>
      confirm(
        {
          title: '确认删除技能？',
          message: `将删除《${skill.name}》。删除后无法恢复。`,
          danger: true,
          confirmText: '确认删除',
          busyText: '删除中…',
        },
        () => deleting.run(skill),
      ),
  };
}
