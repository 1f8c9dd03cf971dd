import { createContext, useContext } from 'react';
import type { CodeAccess, DesktopNavItem, EnterpriseSession, NoticeTarget } from '../api';

/** An application that somebody asked for. Each request has a new `version`. */
export interface ApplicationRequest {
  appKey: string;
  taskId: string;
  applicationUrl: string;
  version: number;
}

/** What the page knows of the signed-in user and does for its sections. */
export interface AppRootValue {
  session: EnterpriseSession;
  updateSession(session: EnterpriseSession): void;
  personal: boolean;
  /** Owner, administrator or platform administrator. */
  admin: boolean;
  /** Owner or administrator. */
  manager: boolean;

  codeAccess?: CodeAccess;
  setCodeAccess(access: CodeAccess): void;
  hasCodeProjects: boolean;
  applicationMarketplaceEnabled: boolean;
  /** The team's own menu entries; absent while they are not known. */
  customNavItems?: DesktopNavItem[];
  ambassadorActive: boolean;

  navigate(section: string): void;
  openSession(sessionId: string): void;
  openNoticeTarget(target: NoticeTarget | undefined): void;
  requestApplication(appKey: string, taskId?: string, applicationUrl?: string, section?: string): void;
  openApplicationsHome(): void;
  /** Opens the code section with a new project. */
  createCodeProject(): void;
  /** Opens a part of the settings; `update` also looks for a new version there. */
  openSettings(part: string, options?: { update?: boolean }): void;
  reportTaskAccessDenied(): void;

  openSessionRequest?: string;
  clearOpenSessionRequest(): void;
  applicationRequest: ApplicationRequest;
  settingsRequest?: string;
  autoCheckUpdateRequest: number;
  createProjectRequest: number;
  /** A first question that the chat sends for the user. */
  initialSend?: { text: string; nonce: number };
  initialSendConsumed(): void;
  projectCreated(): void;
}

export const AppRootContext = createContext<AppRootValue | undefined>(undefined);

/** For the pages of sections: what they need of the window's root. */
export function useAppRoot(): AppRootValue {
  const root = useContext(AppRootContext);
  if (!root) throw new Error('Sections are shown inside the signed-in window');
  return root;
}
