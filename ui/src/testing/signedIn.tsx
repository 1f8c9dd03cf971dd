import { type ReactNode, useState } from 'react';
import { authApi, type EnterpriseSession, enterpriseApi, getAuthToken, setAuthToken } from '../api';
import type { Place, PlaceRequests } from '../host/places';
import { AppRootContext, type AppRootValue } from '../host/root';
import { isPersonalSession, isTeamAdmin } from '../kit';
import { page, render } from './render';

const ownerToken = 'development-sign-in';
const password = 'qiwu2026';
const personalPhone = '13700000001';
const roles: Record<string, string> = { admin: '周远', member: '陈思雨' };

/** A role in the seeded company, one of its people by name, the personal account, or a newcomer who has just registered a team without records. */
export type Somebody = 'owner' | 'admin' | 'member' | 'personal' | 'newcomer' | (string & {});

/** Signs the page in at the test file's own development server. */
export async function signInAs(who: Somebody = 'owner'): Promise<EnterpriseSession> {
  setAuthToken(ownerToken);
  if (who === 'newcomer') {
    const account = `139${String(Math.floor(Math.random() * 1e8)).padStart(8, '0')}`;
    await authApi.register({ account, password, displayName: '新同事' });
  } else if (who === 'personal') {
    await authApi.login({ account: personalPhone, password });
  } else if (who !== 'owner') {
    const { members } = await enterpriseApi.listMembers();
    const member = members.find(({ displayName }) => displayName === (roles[who] ?? who));
    if (!member) throw new Error(`Nobody is called ${who}`);
    await authApi.login({ account: member.loginPhone!, password, enterpriseId: member.enterpriseId });
  }
  return authApi.getMe();
}

/** Somebody else does something on their own computer, while the page stays open as it is. */
export async function meanwhile<Value>(work: () => Promise<Value>, who: Somebody = 'admin'): Promise<Value> {
  const own = getAuthToken();
  await signInAs(who);
  try {
    return await work();
  } finally {
    setAuthToken(own);
  }
}

interface Options extends Partial<AppRootValue> {
  as?: Somebody;
  /** The link that the page is opened with. */
  at?: Place;
}

/**
 * Shows a section, an application or a piece of one at 1280 × 800, as the signed-in window would. `opened` collects the links
 * that it follows, and `open` sends it one.
 */
export async function renderSignedIn(content: ReactNode | ((session: EnterpriseSession) => ReactNode), { as, at, ...given }: Options = {}) {
  await page.viewport(1280, 800);
  const session = await signInAs(as);
  const opened: Place[] = [];
  let setLatest: (change: (known: PlaceRequests) => PlaceRequests) => void;
  const open = (place: Place) => {
    opened.push(place);
    setLatest(known => ({ ...known, [place.section]: { ...place, version: opened.length + 1 } }));
  };
  const manager = isTeamAdmin(session);
  const ignore = () => {};
  const root = {
    session,
    manager,
    admin: manager,
    personal: isPersonalSession(session),
    codeAccess: (await enterpriseApi.getCodeAccess()).access,
    ambassadorActive: false,
    hasCodeProjects: false,
    applicationMarketplaceEnabled: true,
    open,
    updateSession: ignore,
    setCodeAccess: ignore,
    reportTaskAccessDenied: ignore,
    initialSendConsumed: ignore,
    projectCreated: ignore,
  };
  const node = typeof content === 'function' ? content(session) : content;
  function Root() {
    const [requests, setRequests] = useState<PlaceRequests>(at ? { [at.section]: { ...at, version: 1 } } : {});
    setLatest = setRequests;
    return <AppRootContext value={{ ...root, requests, ...given }}>{node}</AppRootContext>;
  }
  return { ...render(<Root />, session), session, opened, open };
}
