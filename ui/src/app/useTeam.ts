import { useEffect, useEffectEvent, useState } from 'react';
import { authApi, type CodeAccess, type DesktopNavItem, type EnterpriseSession, enterpriseApi, isUnanswered } from '../api';
import { connection, useRecoveries } from '../host/connection';
import { onDesktopNavUpdated, withoutAlwaysShown } from '../host/menu/navigation';
import { repeat } from '../host/repeat';

const accessEveryMs = 30_000;

/** Reads now, regularly, and when the user comes back to the window. */
function followAccess(read: (ended: () => boolean) => Promise<void>): () => void {
  let cancelled = false;
  const stop = repeat(accessEveryMs, read);
  const onFocus = () => void read(() => cancelled).catch(() => {}); // keep the last loaded state
  window.addEventListener('focus', onFocus);
  return () => {
    cancelled = true;
    stop();
    window.removeEventListener('focus', onFocus);
  };
}

/** What the member may do in AI programming. */
export function useCodeAccess(): [access: CodeAccess | undefined, set: (access: CodeAccess) => void] {
  const [access, setAccess] = useState<CodeAccess>();
  useEffect(
    () =>
      followAccess(async ended => {
        const answer = await connection.watch(enterpriseApi.getCodeAccess());
        if (!ended() && answer.access) setAccess(answer.access);
      }),
    [],
  );
  return [access, setAccess];
}

/** Updates the session when somebody else has changed the member's role: the window may stay open for weeks. */
export function useRoleChanges(session: EnterpriseSession, update: (session: EnterpriseSession) => void) {
  const follow = useEffectEvent(async (ended: () => boolean) => {
    const me = await authApi.getMe();
    if (!ended() && me.member?.role !== session.member?.role) update(me);
  });
  useEffect(() => followAccess(ended => follow(ended)), []);
}

/** Whether the member has a code project; `checked` once that is known. */
export function useCodeProjects(active: string, mode: CodeAccess['effectiveMode'] | undefined) {
  const [state, setState] = useState({ has: false, checked: false });
  const recoveries = useRecoveries();
  // Refetched whenever the section changes, and when the server is reachable again.
  useEffect(() => {
    let cancelled = false;
    const put = (has: boolean, checked = true) => !cancelled && setState({ has, checked });
    if (mode === undefined || mode === 'disabled') put(false, mode !== undefined);
    else {
      setState(({ has }) => ({ has, checked: false }));
      enterpriseApi.listCodeProjects().then(
        ({ projects }) => put(Array.isArray(projects) && projects.length > 0),
        () => !cancelled && setState(({ has }) => ({ has, checked: true })), // what is known stays true without the server
      );
    }
    return () => {
      cancelled = true;
    };
  }, [active, mode, recoveries]);
  return { ...state, setHas: () => setState({ has: true, checked: true }) };
}

export function useMarketplaceEnabled(): boolean {
  const [enabled, setEnabled] = useState(false);
  const recoveries = useRecoveries();
  // Refetched when the server is reachable again.
  useEffect(() => {
    let cancelled = false;
    connection.watch(enterpriseApi.getAiApplicationConfig()).then(
      ({ config }) => !cancelled && setEnabled(config?.applicationMarketplaceEnabled === true),
      () => {}, // the feature stays off
    );
    return () => {
      cancelled = true;
    };
  }, [recoveries]);
  return enabled;
}

interface DesktopMenu {
  /** The enabled entries of the team; absent while they are not known. */
  items?: DesktopNavItem[];
  order: string[];
  hidden: string[];
}

/** The team's menu, read again when it has been changed. */
export function useDesktopMenu(): DesktopMenu {
  const [menu, setMenu] = useState<DesktopMenu>({ order: [], hidden: [] });
  const recoveries = useRecoveries();
  // Refetched when the server is reachable again.
  useEffect(() => {
    let newest = 0;
    const read = async () => {
      const mine = ++newest;
      try {
        const { items = [], order, hiddenBuiltinKeys } = await connection.watch(enterpriseApi.getDesktopNav());
        if (mine === newest)
          setMenu({ items: items.filter(item => item.enabled), order: order ?? [], hidden: withoutAlwaysShown(hiddenBuiltinKeys) });
      } catch {
        if (mine === newest) setMenu(known => ({ ...known, items: known.items ?? [] }));
      }
    };
    void read();
    const stop = onDesktopNavUpdated(read);
    return () => {
      newest = -1;
      stop();
    };
  }, [recoveries]);
  return menu;
}

/** The member's ambassador status: `loading` until it is known; `active` enables the ambassador centre. */
export function useAmbassadorStatus(onChange: (status: string) => void): void {
  const recoveries = useRecoveries();
  // Refetched when the server is reachable again.
  useEffect(() => {
    let cancelled = false;
    const report = (status: unknown) => !cancelled && onChange(typeof status === 'string' ? status : 'none');
    connection.watch(enterpriseApi.getAmbassadorMe()).then(
      ({ ambassador }) => report(ambassador?.status),
      error => !isUnanswered(error) && report(undefined), // what is known stays true without the server
    );
    return () => {
      cancelled = true;
    };
  }, [onChange, recoveries]);
}
