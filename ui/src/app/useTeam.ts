import { useEffect, useState } from 'react';
import { type CodeAccess, type DesktopNavItem, enterpriseApi } from '../api';
import { connection, useRecoveries } from '../host/connection';
import { onDesktopNavUpdated, withoutAlwaysShown } from '../host/menu/navigation';
import { repeat } from '../host/repeat';

const accessEveryMs = 30_000;

/** What the member may do in AI programming; read again regularly and when the user comes back to the window. */
export function useCodeAccess(): [access: CodeAccess | undefined, set: (access: CodeAccess) => void] {
  const [access, setAccess] = useState<CodeAccess>();
  useEffect(() => {
    const read = async (ended: () => boolean) => {
      const answer = await connection.watch(enterpriseApi.getCodeAccess());
      if (!ended() && answer.access) setAccess(answer.access);
    };
    let cancelled = false;
    const stop = repeat(accessEveryMs, read);
    const onFocus = () => void read(() => cancelled).catch(() => {}); // keep the last loaded state
    window.addEventListener('focus', onFocus);
    return () => {
      cancelled = true;
      stop();
      window.removeEventListener('focus', onFocus);
    };
  }, []);
  return [access, setAccess];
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
    enterpriseApi.getAiApplicationConfig().then(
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
  useEffect(() => {
    let cancelled = false;
    const report = (status: unknown) => !cancelled && onChange(typeof status === 'string' ? status : 'none');
    enterpriseApi.getAmbassadorMe().then(
      ({ ambassador }) => report(ambassador?.status),
      () => report(undefined),
    );
    return () => {
      cancelled = true;
    };
  }, [onChange]);
}
