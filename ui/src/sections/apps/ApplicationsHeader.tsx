/*
 * Picks one of four headers from the selection: launcher cards with few apps, tabs in tabs mode,
 * else a breadcrumb for the selected application or the page title. The checks run in that order,
 * so few apps mode wins over the others. The last three share `tools`, which holds the refresh
 * button while an application is selected and the search field and actions otherwise. User actions
 * go back out through `selection`, `onOpen` and `onRefresh`.
 */
import type { ReactNode } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import {
  ApplicationsIcon,
  Box,
  confirmLeaving,
  IconButton,
  PageHeader,
  RefreshIcon,
  Spinner,
  useAppUnreadNotices,
  useWorkspaceWording,
} from '../../kit';
import { BadgedIcon, LauncherCards } from './AppCards';
import { type AppTab, AppTabStrip } from './AppTabStrip';
import { Breadcrumb } from './Breadcrumb';
import type { Selection } from './useSelection';

/**
 * Stands for the home view among the tab and panel ids. It shares them with the `appKey` values,
 * so it must differ from those.
 */
export const homeId = 'home';

interface ApplicationsHeaderProps {
  applications: AiApplication[];
  selection: Selection;
  marketplaceEnabled: boolean;
  searchField: ReactNode;
  /** The buttons for finding and developing applications. */
  actions: ReactNode;
  /**
   * Appears beside the refresh button, so it is shown only while an application is selected and
   * never with the launcher cards.
   */
  upgradeBadge: ReactNode;
  refreshing: boolean;
  onRefresh(application: AiApplication): void;
  onOpen(application: AiApplication): void;
}

/**
 * The tab and breadcrumb headers share this fixed height, so the panels below start at the same
 * place in both.
 */
const row = { display: 'flex', alignItems: 'center', gap: 1, flexShrink: 0, height: 52, px: 1.5 } as const;

/** The header above the panels: launcher cards, a breadcrumb, tabs or the title, depending on the number of applications. */
export function ApplicationsHeader(props: ApplicationsHeaderProps) {
  const { applications, selection, marketplaceEnabled, searchField, actions, upgradeBadge, refreshing, onRefresh, onOpen } = props;
  const { selected, tabs, select } = selection;
  const unreadCounts = useAppUnreadNotices();
  const { applicationTitle } = useWorkspaceWording();

  if (selection.fewAppsMode)
    return (
      <Box sx={{ px: 1.5 }}>
        <PageHeader title="AI应用" actions={actions} />
        <LauncherCards applications={applications} unreadCounts={unreadCounts} selectedKey={selected?.appKey} onOpen={onOpen} />
      </Box>
    );

  const tools = selected ? (
    <>
      {upgradeBadge}
      <IconButton
        data-application-refresh-action=""
        aria-label={`刷新${selected.name}`}
        title="刷新应用"
        disabled={refreshing}
        onClick={() => confirmLeaving(() => onRefresh(selected), selected.appKey)}
        sx={{ width: 32, height: 32 }}
      >
        {refreshing ? <Spinner placement="inline" aria-hidden /> : <RefreshIcon fontSize="small" />}
      </IconButton>
    </>
  ) : (
    <>
      {searchField}
      {actions}
    </>
  );

  if (selection.tabsMode) {
    // The `appKey` becomes the tab id, which lets the strip's ids go straight to `closeTab` and
    // `moveTab`.
    const toTab = (application: AiApplication): AppTab => ({
      id: application.appKey,
      label: application.name,
      icon: <BadgedIcon compact application={application} unreadCount={unreadCounts[application.appKey] ?? 0} />,
    });
    const selectTab = (id: string) => {
      // The home tab isn't among `tabs`, so its id finds nothing and clears the selection.
      // Choosing the tab that is already selected does nothing, so it isn't opened a second time.
      const application = tabs.find(({ appKey }) => appKey === id);
      if (!application) select('');
      else if (application !== selected) onOpen(application);
    };
    return (
      <Box data-application-tabs-header="" sx={row}>
        <AppTabStrip
          tabs={[{ id: homeId, label: 'AI应用', icon: <ApplicationsIcon sx={{ fontSize: 18 }} />, fixed: true }, ...tabs.map(toTab)]}
          activeId={selected?.appKey ?? homeId}
          onSelect={selectTab}
          onClose={id => confirmLeaving(() => selection.closeTab(id), id)}
          onMove={selection.moveTab}
        />
        {tools}
      </Box>
    );
  }
  if (selected)
    return (
      <Box sx={row}>
        <Box sx={{ flex: 1, minWidth: 0, pl: 1.5 }}>
          <Breadcrumb above={[{ label: 'AI应用', onClick: () => select('') }]} current={selected.name} />
        </Box>
        {tools}
      </Box>
    );
  const subtitle = marketplaceEnabled ? `选择已安装应用，或发现更多${applicationTitle}` : '选择应用，进入专属工作空间';
  return <PageHeader title="AI应用" description={subtitle} actions={tools} sx={{ px: 3, pt: 2 }} />;
}
