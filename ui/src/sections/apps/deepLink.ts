import type { AiApplication } from '../../../../common/api/apps';

/** What a notice, a menu entry or the page's address asks the page to show. */
export interface DeepLink {
  /** The page shows only this application. */
  directApplicationKey?: string;
  requestedAppKey?: string;
  requestedTaskId?: string;
  requestedApplicationUrl?: string;
  /** Incremented for every new link, even one with the same keys. */
  taskRequestVersion: number;
}

/** The key of the application to show, or an empty string. */
export function wantedKey(link: Partial<DeepLink>, search: string): string {
  const query = new URLSearchParams(search);
  const forTask = query.get('taskId') || link.requestedTaskId ? 'task-collaboration' : '';
  return link.directApplicationKey || query.get('app') || link.requestedAppKey || forTask;
}

/** The link's address, if it is meant for this application and stays on its site. */
export function requestedAddress({ appKey, entryPage }: AiApplication, link: DeepLink): string | undefined {
  const url = link.requestedApplicationUrl ?? '';
  if (link.requestedAppKey !== appKey || !URL.canParse(url) || !URL.canParse(entryPage)) return undefined;
  return new URL(url).origin === new URL(entryPage).origin ? url : undefined;
}
