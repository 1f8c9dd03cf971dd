/*
 * Renders the home view and a panel for each mounted application, and shows the one that matches
 * the selection. Built-in applications go through `KeptApplication` and hosted ones through
 * `HostedPanel`, with `SaasPanel` around it for the `saas` source. Hiding a panel leaves its
 * content mounted, so its state survives a change of tab. The routes of built-in applications are
 * held here, above the panels, and handed back down as props.
 */
import { memo, type ReactNode, useCallback, useState } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import type { EnterpriseSession } from '../../api';
import { Box, EditsPlace, isDesktop, isTeamAdmin, OverlayHome, PageErrorBoundary, useFreshDataWhenShown, useLatest } from '../../kit';
import { homeId } from './ApplicationsHeader';
import { panelIdOf, tabIdOf } from './AppTabStrip';
import { isHosted } from './applicationList';
import { BuiltInApp } from './builtInAppMounts';
import type { DeepLink } from './deepLink';
import { HostedPanel } from './HostedPanel';
import { SaasPanel } from './saas/SaasPanel';
import type { Upgrade } from './saas/upgrade';
import type { Applications } from './useApplicationList';
import { useRequestedTask } from './useRequestedTask';
import type { Selection } from './useSelection';

type Page = DeepLink & { session: EnterpriseSession; isEnterpriseAdmin: boolean; onTaskAccessDenied(): void };

interface ApplicationPanelsProps {
  page: Page;
  applications: Applications;
  selection: Selection;
  upgrade: Upgrade;
  /**
   * Identifies one run of an application. A new value for the same application remounts its
   * content inside the panel, because it is the React key of the error boundary.
   */
  mountKey(application: AiApplication): string;
  /** Another view covers the page, so native views must be hidden. */
  covered: boolean;
  /** The home view. */
  children: ReactNode;
}

/** Open applications stay mounted while they are hidden. On the desktop, a hosted one is kept by the main process instead. */
export function ApplicationPanels({ page, applications, selection, upgrade, mountKey, covered, children }: ApplicationPanelsProps) {
  // With few apps there is no home panel, since the header then shows the launcher cards itself.
  const { selected, tabs, tabsMode, fewAppsMode, select } = selection;
  // The last route that each built-in application reported, by `appKey`. It outlives a remount
  // caused by a new `mountKey`, so the application gets its route back. An application that has
  // reported none gets an empty string.
  const [routes, setRoutes] = useState<Record<string, string>>({});
  const setRoute = useCallback((appKey: string, route: string) => setRoutes(now => ({ ...now, [appKey]: route })), []);
  const latest = useLatest(page);
  // Keeps one identity while still calling the newest handler. Passing `page.onTaskAccessDenied`
  // directly would render the memoized application again whenever the page made a new function.
  const onTaskAccessDenied = useCallback(() => latest.current.onTaskAccessDenied(), [latest]);

  // In the list's order: moving a tab must not move its panel, which would lose its scroll position.
  const mounted = applications.visible.filter(application =>
    isDesktop && isHosted(application) ? application === selected && !covered : tabs.includes(application),
  );
  // Looked up among the mounted applications, so a link to one without a panel yields undefined
  // and no task is passed on.
  const linked = mounted.find(({ appKey }) => appKey === page.requestedAppKey);
  const requestedTaskId = useRequestedTask(page, linked && mountKey(linked));

  // Chooses what fills a panel. The requested task goes to the linked application alone; the
  // others get undefined, so a link to one of them doesn't reach its neighbours.
  function content(application: AiApplication) {
    const { appKey, name, source } = application;
    if (!isHosted(application))
      return (
        <KeptApplication
          appKey={appKey}
          appName={name}
          session={page.session}
          isEnterpriseAdmin={page.isEnterpriseAdmin}
          requestedTaskId={(application === linked && requestedTaskId) || undefined}
          taskRequestVersion={page.taskRequestVersion}
          route={routes[appKey] ?? ''}
          setRoute={setRoute}
          onTaskAccessDenied={onTaskAccessDenied}
        />
      );
    const hosted = <HostedPanel application={application} link={page} />;
    if (source !== 'saas') return hosted;
    return (
      <SaasPanel
        application={application}
        manager={isTeamAdmin(page.session)}
        isEnterpriseAdmin={page.isEnterpriseAdmin}
        upgrading={upgrade.isUpgrading(application)}
        updateRequired={upgrade.isRequired(application)}
        onChange={change => applications.patch(appKey, change)}
        onUpgrade={() => upgrade.ask(application)}
        onLeave={() => select('')}
        onRemoved={() => {
          // The application leaves the list first, then the selection is cleared, which brings the
          // home panel back.
          applications.remove(appKey);
          select('');
        }}
      >
        {hosted}
      </SaasPanel>
    );
  }

  return (
    <>
      {!fewAppsMode && (
        <Panel id={homeId} isTab={tabsMode} hidden={selected !== undefined} flush>
          {children}
        </Panel>
      )}
      {mounted.map(application => (
        <Panel
          key={application.appKey}
          id={application.appKey}
          isTab={tabsMode}
          hidden={application !== selected}
          flush={!!page.directApplicationKey}
        >
          <OverlayHome>
            <EditsPlace name={application.appKey}>
              <PageErrorBoundary key={mountKey(application)} resetKey={mountKey(application)}>
                {content(application)}
              </PageErrorBoundary>
            </EditsPlace>
          </OverlayHome>
        </Panel>
      ))}
    </>
  );
}

function Panel({
  id,
  isTab,
  hidden,
  flush,
  children,
}: {
  id: string;
  isTab: boolean;
  hidden: boolean;
  flush: boolean;
  children: ReactNode;
}) {
  // A hidden panel stays mounted, so mounting can't signal that it came into view; this hook is
  // told instead. The styles below must not set `display`, which would override the `hidden`
  // attribute and show all panels at once.
  useFreshDataWhenShown(!hidden);
  return (
    <Box
      id={panelIdOf(id)}
      hidden={hidden}
      {...(isTab && { role: 'tabpanel', 'aria-labelledby': tabIdOf(id) })}
      sx={{ flex: 1, minHeight: 0, overflowY: 'auto', ...(!flush && { px: 1.5, pb: 1.5 }) }}
    >
      {children}
    </Box>
  );
}

/**
 * These props are compared one by one by `memo`. A value created anew on each render of the
 * parent, such as an inline function, would defeat it.
 */
interface KeptApplicationProps
  extends Pick<Page, 'session' | 'isEnterpriseAdmin' | 'requestedTaskId' | 'taskRequestVersion' | 'onTaskAccessDenied'> {
  appKey: string;
  appName: string;
  route: string;
  setRoute(appKey: string, route: string): void;
}

/** Memoized, so that switching tabs doesn't render the application again. */
const KeptApplication = memo(function KeptApplication({ setRoute, ...props }: KeptApplicationProps) {
  const { appKey, session } = props;
  // Binds the key here, so the parent can pass the same `setRoute` to all applications instead of
  // a new closure for each.
  const onNavigate = useCallback((route: string) => setRoute(appKey, route), [setRoute, appKey]);
  return <BuiltInApp {...props} canManage={isTeamAdmin(session)} onNavigate={onNavigate} embedded />;
});
