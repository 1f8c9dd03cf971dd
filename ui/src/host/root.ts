import { createContext, useContext, useEffect } from 'react';
import type { CodeAccess, DesktopNavItem, EnterpriseSession } from '../api';
import { useLatest } from '../kit';
import type { Place, PlaceRequest, PlaceRequests, SectionId } from './places';

/** The rights that determine which sections and settings a member may open. */
export interface Rights {
  personal: boolean;
  /** Owner, administrator or platform administrator. */
  admin: boolean;
  /** Owner or administrator. */
  manager: boolean;
  codeAccess?: CodeAccess;
  ambassadorActive: boolean;
}

/** The signed-in user's data and the window's services for its sections. */
export interface AppRootValue extends Rights {
  session: EnterpriseSession;
  updateSession(session: EnterpriseSession): void;
  setCodeAccess(access: CodeAccess): void;
  hasCodeProjects: boolean;
  applicationMarketplaceEnabled: boolean;
  /** The team's own menu entries; undefined until they are loaded. */
  customNavItems?: DesktopNavItem[];
  /** Set while an entry of the team's menu shows one application by itself. */
  directApplicationKey?: string;

  /** Shows a section and requests a place in it. The function's identity is stable. */
  open(place: Place): void;
  requests: PlaceRequests;
  reportTaskAccessDenied(): void;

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

const followed = new WeakSet<object>();

/** Handles each link into a section once, including one opened before the page was mounted. Waits until `ready` is true. */
export function usePlaceRequest<Id extends SectionId>(section: Id, follow: (request: PlaceRequest<Id>) => void, ready = true): void {
  const request = useAppRoot().requests[section] as PlaceRequest<Id> | undefined;
  const latest = useLatest(follow);
  useEffect(() => {
    if (!ready || !request || followed.has(request)) return;
    followed.add(request);
    latest.current(request);
  }, [request, ready, latest]);
}
