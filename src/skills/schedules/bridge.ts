import type { WebContents } from 'electron';
import { browserBridge as browser } from '../../../common/bridge/browser';
import type { Ipc } from '../../ipc';
import type { createBrowserSkillScheduler } from './browserSkillScheduler';

/** The bridge's methods for schedules. */
export function handleScheduleBridge(ipc: Pick<Ipc, 'handle' | 'handleFrom'>, scheduler: ReturnType<typeof createBrowserSkillScheduler>) {
  const followed = new WeakSet<WebContents>();
  ipc.handleFrom(browser.scheduleSetContext, (page, context) => {
    if (!followed.has(page)) {
      followed.add(page);
      page.on('did-navigate', scheduler.leave); // the page was reloaded
      page.on('render-process-gone', scheduler.leave);
    }
    return scheduler.setContext(context ?? {});
  });
  ipc.handle(browser.scheduleList, () => scheduler.list());
  ipc.handle(browser.scheduleGet, skillId => scheduler.get(skillId));
  ipc.handle(browser.scheduleSave, input => scheduler.upsert(input ?? {}));
  ipc.handle(browser.scheduleSetEnabled, change => scheduler.setEnabled(change?.skillId, change?.enabled));
  ipc.handle(browser.scheduleRemove, skillId => scheduler.remove(skillId));
  ipc.handle(browser.scheduleReconcile, skillIds => scheduler.reconcile(skillIds));
  ipc.handle(browser.scheduleComplete, end => scheduler.complete(end?.skillId, end?.status, end?.runId));
}
