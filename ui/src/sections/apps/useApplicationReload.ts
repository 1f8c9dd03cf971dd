/*
 * Reloads one application at a time and exposes a flag for the spinner. A hosted application goes
 * through the desktop bridge; any other, or one whose view must be reopened, gets a higher remount
 * count, which changes its panel's key. A failure ends in a report and a toast, so the caller sees
 * no rejection from `reloadCurrentApplication`.
 */
import { useRef, useState } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import { qiwu } from '../../host/desktop';
import { sentenceOf, toast } from '../../kit';
import { viewIdOf } from '../../shared/applications/hostedViews';
import { isHosted } from './applicationList';
import { reportFailure } from './reportFailure';

/** The spinner stays this long, so that an instant reload is still noticeable. */
const minRefreshMs = 320;

/** Reloads an application: the main process reloads a native page; everything else is remounted. */
export function useApplicationReload() {
  const [remounts, setRemounts] = useState<Record<string, number>>({});
  const [refreshing, setRefreshing] = useState(false);
  // A ref changes at once, so a second call made before the next render already returns early.
  const running = useRef(false);
  const remount = (appKey: string) => setRemounts(now => ({ ...now, [appKey]: (now[appKey] ?? 0) + 1 }));

  async function reload(application: AiApplication) {
    if (!qiwu || !isHosted(application)) return remount(application.appKey);
    if (!qiwu.browser) throw new Error('当前客户端不支持刷新应用');
    const answer = await qiwu.browser.reloadNavView(viewIdOf(application));
    // Comes before the `ok` check, so an answer that asks for reopening never counts as a failure.
    if (answer.mustReopen) return remount(application.appKey);
    if (!answer.ok) throw new Error(answer.error || '应用网页尚未加载完成');
  }

  return {
    refreshing,
    remount,
    /** Changes whenever the application's panel must be remounted. */
    mountKey: ({ appKey }: AiApplication) => `${appKey}:${remounts[appKey] ?? 0}`,
    async reloadCurrentApplication(application: AiApplication) {
      if (running.current) return;
      running.current = true;
      setRefreshing(true);
      try {
        await reload(application);
        // Added after the reload, however long that took; a failure skips it.
        await new Promise(resolve => setTimeout(resolve, minRefreshMs));
      } catch (error) {
        reportFailure(error, { feature: 'application-tabs', operation: 'refresh', appKey: application.appKey });
        toast.error(sentenceOf(error, '刷新应用失败'));
      }
      running.current = false;
      setRefreshing(false);
    },
  };
}
