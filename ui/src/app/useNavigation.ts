import { useCallback, useEffect, useState } from 'react';
import { collaborationApi, type NoticeTarget } from '../api';
import { markAppNoticesRead } from '../host/notices/store';
import type { Place, PlaceRequests } from '../host/places';
import { confirmLeaving, jsonStorage, useLatest } from '../kit';

const activeSectionKey = 'qiwu-active-section';
export const pendingTargetKey = 'qiwu-pending-notification-target';

/** The first section to show: the one for a task in the address, else the last one used. */
export function startSection(search: string, stored: unknown): string {
  if (new URLSearchParams(search).get('taskId')) return 'apps';
  if (typeof stored !== 'string' || !stored) return 'wubao';
  return stored === 'personnel' ? 'apps' : stored; // the id that older versions stored
}

/** The application that the address names. */
function startRequests(search: string): PlaceRequests {
  const query = new URLSearchParams(search);
  const taskId = query.get('taskId') ?? '';
  const appKey = query.get('app') || (taskId ? 'task-collaboration' : '');
  return appKey ? { apps: { section: 'apps', appKey, taskId, version: taskId ? 1 : 0 } } : {};
}

/** Puts the open application into the page's address without a new history entry. */
function writeAddress(values: Record<string, string>) {
  const address = new URL(location.href);
  for (const [name, value] of Object.entries(values))
    if (value) address.searchParams.set(name, value);
    else address.searchParams.delete(name);
  history.replaceState(history.state, '', address);
  window.dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
}

/** Resets navigation, so that the next user starts in the chat and not in the previous user's section. */
export function forgetPlace() {
  jsonStorage.set(activeSectionKey, 'wubao');
  writeAddress({ section: '', app: '', taskId: '' });
}

/** Converts a notice's target into a place. */
export function placeOfNotice(target: NoticeTarget): Place {
  const { section, sessionId, settingsSection, appKey, taskId, applicationUrl, feedbackId, projectId } = target;
  if (section === 'wubao') return { section, sessionId };
  if (section === 'tasks') return { section };
  if (section === 'code') return { section, projectId };
  if (section === 'settings') return { section, page: settingsSection || 'about', feedback: feedbackId };
  return { section: 'apps', appKey, taskId, applicationUrl };
}

function enterApplication({ appKey = '', taskId = '' }: Place<'apps'>) {
  if (appKey) markAppNoticesRead(appKey);
  if (appKey === 'task-collaboration') collaborationApi.markNotificationsRead().catch(() => {}); // it is still marked read locally
  writeAddress({ section: 'apps', app: appKey, taskId });
}

/** Which entry of the menu is open, and what each section was last asked to show. */
export function useNavigation() {
  const [active, setActive] = useState(() => startSection(location.search, jsonStorage.get<unknown>(activeSectionKey, '')));
  const [requests, setRequests] = useState(() => startRequests(location.search));
  useEffect(() => jsonStorage.set(activeSectionKey, active), [active]);

  const latest = useLatest(active);
  /** Sections that stay mounted keep their edits; leaving any other one discards them. */
  const leaveSection = useCallback((go: () => void) => confirmLeaving(go, latest.current), [latest]);

  const open = useCallback(
    (place: Place) => {
      function go() {
        if (place.section === 'apps') enterApplication(place);
        setRequests(known => ({ ...known, [place.section]: { ...place, version: (known[place.section]?.version ?? 0) + 1 } }));
        setActive(place.section);
      }
      if (place.section === latest.current) go();
      else leaveSection(go);
    },
    [latest, leaveSection],
  );

  return { active, setActive, requests, open, leaveSection };
}
