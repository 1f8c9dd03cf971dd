import type { AiApplication } from '../../../../common/api/apps';
import { qiwu } from '../../host/desktop';

type Hosted = Pick<AiApplication, 'appKey' | 'source'>;

/** The id under which the main process keeps the page of a hosted application. */
export const viewIdOf = ({ appKey, source }: Hosted): string => `${source === 'custom' ? 'application' : 'hosted'}:${appKey}`;

/** Closes an application's kept page, so that it loads again when it is next opened. Resolves to false if the user stays on it. */
export async function closeHostedView(application: Hosted): Promise<boolean> {
  const closed = await qiwu?.browser.closeNavView(viewIdOf(application)).catch(() => undefined); // the user can still reload it
  return closed?.ok !== false;
}
