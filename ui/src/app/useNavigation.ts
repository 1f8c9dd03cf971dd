import { useEffect, useState } from 'react';
import { collaborationApi, type NoticeTarget } from '../api';
import { markAppNoticesRead } from '../host/notices/store';
import type { ApplicationRequest } from '../host/root';
import { jsonStorage } from '../kit';

const activeSectionKey = 'qiwu-active-section';
export const pendingTargetKey = 'qiwu-pending-notification-target';

/** The section to begin with: a task that the address names, else where the user was. */
export function startSection(search: string, stored: unknown): string {
  if (new URLSearchParams(search).get('taskId')) return 'apps';
  if (typeof stored !== 'string' || !stored) return 'wubao';
  return stored === 'personnel' ? 'apps' : stored; // the name of older versions
}

function startRequest(search: string): ApplicationRequest {
  const query = new URLSearchParams(search);
  const taskId = query.get('taskId') ?? '';
  const appKey = query.get('app') || (taskId ? 'task-collaboration' : '');
  return { appKey, taskId, applicationUrl: '', version: taskId ? 1 : 0 };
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

/** Whoever comes next to this window begins at the assistant, not with what the last one had open. */
export function forgetPlace() {
  jsonStorage.set(activeSectionKey, 'wubao');
  writeAddress({ section: '', app: '', taskId: '' });
}

/** Which section is open, and what its page was asked to show. */
export function useNavigation() {
  const [active, setActive] = useState(() => startSection(location.search, jsonStorage.get<unknown>(activeSectionKey, '')));
  const [settingsRequest, setSettingsRequest] = useState<string>();
  const [autoCheckUpdateRequest, setAutoCheck] = useState(0);
  const [openSessionRequest, setOpenSession] = useState<string>();
  const [applicationRequest, setApplication] = useState(() => startRequest(location.search));
  const [createProjectRequest, setCreateProject] = useState(0);
  useEffect(() => jsonStorage.set(activeSectionKey, active), [active]);

  const openSession = (sessionId: string | undefined) => {
    setOpenSession(sessionId);
    setActive('wubao');
  };
  const openSettings = (part?: string, { update = false } = {}) => {
    setSettingsRequest(part);
    if (update) setAutoCheck(count => count + 1);
    setActive('settings');
  };
  const requestApplication = (appKey = '', taskId = '', applicationUrl = '', section = 'apps') => {
    markAppNoticesRead(appKey);
    if (appKey === 'task-collaboration') collaborationApi.markNotificationsRead().catch(() => {}); // read here all the same
    writeAddress({ section: 'apps', app: appKey, taskId });
    setApplication(({ version }) => ({ appKey, taskId, applicationUrl, version: version + 1 }));
    setActive(section);
  };

  return {
    active,
    setActive,
    settingsRequest,
    autoCheckUpdateRequest,
    openSessionRequest,
    clearOpenSessionRequest: () => setOpenSession(undefined),
    applicationRequest,
    createProjectRequest,
    openSession,
    openSettings,
    requestApplication,
    openApplicationsHome() {
      writeAddress({ section: 'apps', app: '', taskId: '' });
      setApplication(({ version }) => ({ appKey: '', taskId: '', applicationUrl: '', version: version + 1 }));
      setActive('apps');
    },
    createCodeProject() {
      setCreateProject(count => count + 1);
      setActive('code');
    },
    openNoticeTarget(target: NoticeTarget | undefined) {
      if (!target) return;
      if (target.section === 'wubao') openSession(target.sessionId);
      else if (target.section === 'tasks') setActive('tasks');
      else if (target.section === 'settings') openSettings(target.settingsSection || 'about');
      else requestApplication(target.appKey, target.taskId, target.applicationUrl);
    },
  };
}
export type Navigation = ReturnType<typeof useNavigation>;
