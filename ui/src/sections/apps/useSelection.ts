import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import { isDesktop, moveKey } from '../../kit';
import { closeHostedView } from '../../shared/applications/hostedViews';
import { isAccessible, isHosted } from './applicationList';
import { type DeepLink, wantedKey } from './deepLink';

/** With fewer applications than this there is no home view; from `minApplicationsForTabs` on they open in tabs. */
const fewAppsBound = 2;
const minApplicationsForTabs = 3;

/** A web address opens in a tab of the browser when there is no desktop to show it. */
export const opensOutside = ({ source }: AiApplication): boolean => source === 'custom' && !isDesktop;
const isSelectable = (application: AiApplication) => isAccessible(application) && !opensOutside(application);

export type Selection = ReturnType<typeof useSelection>;

/** Which application is shown and which have tabs. It follows links and the page's address, and writes that address. */
export function useSelection(visible: AiApplication[], link: DeepLink, hideBreadcrumb: boolean) {
  const [chosenKey, choose] = useState('');
  const [tabKeys, setTabKeys] = useState<string[]>([]);
  /** The link that was current when the user last chose a view. That choice also overrides `directApplicationKey`. */
  const [overriddenLink, setOverriddenLink] = useState<string>();
  const linkId = JSON.stringify([link.directApplicationKey, link.requestedAppKey, link.requestedTaskId, link.taskRequestVersion]);
  const find = (key: string) => visible.find(({ appKey }) => appKey === key);
  const selectable = (key: string) => visible.find(application => application.appKey === key && isSelectable(application));

  const tabsMode = !hideBreadcrumb && visible.length >= minApplicationsForTabs;
  const fewAppsMode = !hideBreadcrumb && visible.length > 0 && visible.length < fewAppsBound;
  const shownKey = overriddenLink === linkId ? chosenKey : link.directApplicationKey || chosenKey;
  const selected = selectable(shownKey) ?? (fewAppsMode ? visible.find(isSelectable) : undefined);
  if (selected && !tabKeys.includes(selected.appKey)) setTabKeys([...tabKeys, selected.appKey]);

  // A link to an application that isn't listed yet waits for the list to change.
  const followed = useRef<string>(undefined);
  useLayoutEffect(() => {
    const key = wantedKey(link, location.search);
    if (followed.current === linkId || (key && !find(key))) return;
    followed.current = linkId;
    choose(key);
  }, [visible, linkId]);

  const followAddress = useEffectEvent(() => {
    const key = wantedKey({ directApplicationKey: link.directApplicationKey }, location.search);
    if (!key || find(key)) choose(key);
  });
  useEffect(() => {
    const listener = () => followAddress();
    window.addEventListener('popstate', listener);
    return () => window.removeEventListener('popstate', listener);
  }, []);

  /** The empty key is the home view. */
  function select(key: string) {
    followed.current = linkId; // the user's choice overrides a pending link
    setOverriddenLink(linkId);
    choose(key);
    const address = new URL(location.href);
    address.searchParams.delete('taskId');
    if (key) address.searchParams.set('app', key);
    else address.searchParams.delete('app');
    history.replaceState(history.state, '', address);
  }

  /** The open applications. They are drawn as tabs only in `tabsMode`. */
  const tabs = tabKeys.flatMap(key => selectable(key) ?? []);
  return {
    selected,
    tabs,
    tabsMode,
    fewAppsMode,
    select,
    async closeTab(key: string) {
      const closed = find(key);
      if (closed && isHosted(closed) && !(await closeHostedView(closed))) return;
      setTabKeys(tabKeys => tabKeys.filter(other => other !== key));
      if (selected?.appKey === key) select(tabs[tabs.indexOf(selected) - 1]?.appKey ?? '');
    },
    moveTab: (from: string, to: string) => setTabKeys(moveKey(tabKeys, from, to, 'there')),
  };
}
