/*
 * Brings together the list, the selection, the refresh and the upgrades of a team's applications,
 * and shares them between header, panels and home view. Clicks in the header and the home view go
 * through openApplication, which decides between a notice, a refusal and opening. Links arrive as
 * props; useLinkOutcome deals with those that lead nowhere. The marketplace takes the place of the
 * page on screen, while the page stays mounted underneath so that open applications keep their
 * state.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { AiApplication } from '../../../../common/api/apps';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import { openInBrowserTab } from '../../host/webViews/NavEntryView';
import { warnOfSsoFallback } from '../../host/webViews/ssoFallback';
import {
  AddIcon,
  Box,
  Button,
  ConfirmDialog,
  isTeamAdmin,
  RegionalLoading,
  SearchField,
  toast,
  useLatest,
  useOncePerRequest,
} from '../../kit';
import { ApplicationPanels } from './ApplicationPanels';
import { ApplicationsHeader } from './ApplicationsHeader';
import { isAccessible } from './applicationList';
import type { DeepLink } from './deepLink';
import { HomeView } from './HomeView';
import { DiscoverIcon } from './icons';
import { MarketplacePage } from './marketplace/MarketplacePage';
import { reportFailure } from './reportFailure';
import { UpgradeBadge, UpgradeDialogs, useUpgrade } from './saas/upgrade';
import { useRunningUpgrades } from './saas/useRunningUpgrades';
import { type Applications, useApplicationList } from './useApplicationList';
import { useApplicationReload } from './useApplicationReload';
import { opensOutside, useSelection } from './useSelection';

interface AiApplicationsPageProps extends DeepLink {
  /** False while another section is shown. */
  shown: boolean;
  session: EnterpriseSession;
  isEnterpriseAdmin: boolean;
  /**
   * The marketplace button needs this and isEnterpriseAdmin together.
   */
  applicationMarketplaceEnabled?: boolean;
  /** Used with `directApplicationKey`: hides the header above the application. */
  hideBreadcrumb?: boolean;
  canCreateProject?: boolean;
  /**
   * Turns the header's create button into the way to application development.
   */
  hasCodeProjects?: boolean;
  /**
   * Called when the selected application changes, and after an outside one has opened in its
   * browser tab.
   */
  onApplicationOpened(appKey: string): void;
  /**
   * Called instead of showing the notice when the link also names a task.
   */
  onTaskAccessDenied(): void;
  onCreateProject(): void;
  onOpenCodeDevelopment(): void;
}

/** The applications of the member's team: finding one, opening it, and keeping the open ones alive. */
export function AiApplicationsPage(props: AiApplicationsPageProps) {
  const { session, isEnterpriseAdmin, hideBreadcrumb = false, canCreateProject = false, applicationMarketplaceEnabled = false } = props;
  const applications = useApplicationList(session, props);
  const selection = useSelection(applications.visible, props, hideBreadcrumb);
  const refresh = useApplicationReload();
  // Receives refresh.remount, so a running upgrade can have panels mounted anew, and supplies the
  // state that both the upgrade dialogs and the marketplace show.
  const runningUpgrades = useRunningUpgrades(applications, refresh.remount);
  const upgrade = useUpgrade(applications.visible, runningUpgrades);
  const [search, setSearch] = useState('');
  // The application that the no-access notice is about; undefined while no notice is shown.
  const [refused, setRefused] = useState<AiApplication>();
  /** The deep link that was current when the marketplace opened; a new link closes the marketplace. */
  const [marketplaceSince, setMarketplaceSince] = useState<number>();
  // Comparing versions closes the marketplace without an effect. Opened at version 3, it is gone
  // in the very render that brings version 4.
  const marketplaceOpen = marketplaceSince === props.taskRequestVersion;
  const { selected } = selection;
  useLinkOutcome(props, applications, selected, setRefused);

  // The order of the checks matters: a running upgrade shows its notice first, then missing access
  // is refused, and only what remains is opened. An outside application gets a browser tab, any
  // other is selected on this page.
  async function openApplication(application: AiApplication) {
    const { appKey, name } = application;
    if (upgrade.isUpgrading(application)) return upgrade.showNotice(application);
    if (!isAccessible(application)) return setRefused(application);
    // A selected application is reported to the shell by the effect in useLinkOutcome, an outside
    // one directly in the next branch.
    if (!opensOutside(application)) selection.select(appKey);
    else if (await openInBrowserTab(name, () => resolveOutside(appKey))) props.onApplicationOpened(appKey);
    else return;
    // Reached only when something was opened; refusals, notices and a browser tab that didn't open
    // have returned before.
    applications.countUse(application);
  }

  // Resets the search and the selection too, so the member lands on the unfiltered home view and
  // not in the application that was open before.
  function leaveMarketplace() {
    setMarketplaceSince(undefined);
    setSearch('');
    selection.select('');
  }
  function openApplications() {
    leaveMarketplace();
    // The page has already left the marketplace here. The application is installed, so a failure
    // is reported as a problem of loading the list and not of adding.
    applications.reload().catch(error => {
      reportFailure(error, { feature: 'saas_marketplace', operation: 'open_applications' });
      toast.error('应用已添加，列表加载失败，请稍后重新进入 AI 应用');
    });
  }

  // This return must stay below the hooks, since React needs the same hooks in the same order in
  // every render.
  if (applications.firstLoad) return <RegionalLoading minHeight="100%" label="正在加载 AI 应用" />;

  // Is false for anyone who may not use the marketplace, which React renders as nothing. The same
  // button goes to the header and to the home view.
  const discoverButton = applicationMarketplaceEnabled && isEnterpriseAdmin && (
    <Button
      variant="outlined"
      data-opens-page=""
      startIcon={<DiscoverIcon />}
      onClick={() => setMarketplaceSince(props.taskRequestVersion)}
      sx={{ flexShrink: 0 }}
    >
      发现应用
    </Button>
  );
  const searchField = applications.visible.length > 0 && (
    <SearchField value={search} onSearch={setSearch} apply="typing" placeholder="搜索应用" width={200} />
  );
  // The page is hidden with display: none while the marketplace is open. Removing it instead would
  // unmount the panels and lose what was typed in them.
  return (
    <>
      {marketplaceOpen && (
        <MarketplacePage
          applications={applications}
          upgrades={runningUpgrades}
          onBack={leaveMarketplace}
          onOpenApplications={openApplications}
        />
      )}
      <Box sx={{ display: marketplaceOpen ? 'none' : 'flex', flexDirection: 'column', height: '100%' }}>
        {!(hideBreadcrumb && selected) && (
          <ApplicationsHeader
            applications={applications.visible}
            selection={selection}
            marketplaceEnabled={applicationMarketplaceEnabled}
            searchField={searchField}
            actions={<HeaderActions {...props}>{discoverButton}</HeaderActions>}
            upgradeBadge={selected && isTeamAdmin(session) && <UpgradeBadge application={selected} upgrade={upgrade} />}
            refreshing={refresh.refreshing}
            onRefresh={refresh.reloadCurrentApplication}
            onOpen={openApplication}
          />
        )}
        <ApplicationPanels
          page={props}
          applications={applications}
          selection={selection}
          upgrade={upgrade}
          mountKey={refresh.mountKey}
          covered={marketplaceOpen || !props.shown}
        >
          <HomeView
            applications={applications}
            search={search}
            canCreateProject={canCreateProject}
            discoverButton={discoverButton}
            onOpen={openApplication}
          />
        </ApplicationPanels>
      </Box>
      <UpgradeDialogs selected={props.shown ? selected : undefined} upgrade={upgrade} />
      {refused && <NoAccessNotice name={refused.name} onClose={() => setRefused(undefined)} />}
    </>
  );
}

/**
 * Runs as part of opening the browser tab. A sign-on that fell back only causes a warning, and the
 * target is still returned, so the tab opens.
 */
async function resolveOutside(appKey: string) {
  const target = await enterpriseApi.resolveCatalogCustomApplicationUrl(appKey);
  warnOfSsoFallback(target.ssoFallback);
  return target;
}

/** Reports the opened application to the shell, and shows a notice when a link points to one the member can't access. */
function useLinkOutcome(
  page: AiApplicationsPageProps,
  applications: Applications,
  selected: AiApplication | undefined,
  refuse: (application: AiApplication) => void,
) {
  // Reading the props through the ref keeps a new callback from running the effect again; only
  // another selected key does.
  const latest = useLatest(page);
  const selectedKey = selected?.appKey;
  useEffect(() => {
    if (selectedKey) latest.current.onApplicationOpened(selectedKey);
  }, [selectedKey, latest]);

  // The direct key wins when both are given.
  const askedKey = page.directApplicationKey || page.requestedAppKey;
  // Waits until the list has been answered, because before that a missing application proves
  // nothing. The version is part of the key, so the same link sent again, finance:3 and then
  // finance:4, is judged twice.
  useOncePerRequest(askedKey && applications.answered ? `${askedKey}:${page.taskRequestVersion}` : undefined, () => {
    const asked = applications.visible.find(({ appKey }) => appKey === askedKey);
    if (asked && isAccessible(asked)) return;
    // A link to a task is reported even if its application isn't in the list at all. Without a
    // task, an unknown key passes silently, as there is no name to show.
    if (page.requestedTaskId) page.onTaskAccessDenied();
    else if (asked) refuse(asked);
  });
}

/**
 * Shows one button with two roles: with code projects it leads to development, without any it
 * creates the first.
 */
function HeaderActions({
  canCreateProject,
  hasCodeProjects,
  onCreateProject,
  onOpenCodeDevelopment,
  children,
}: AiApplicationsPageProps & { children: ReactNode }) {
  return (
    <>
      {children}
      {canCreateProject && (
        <Button
          variant="contained"
          startIcon={!hasCodeProjects && <AddIcon />}
          onClick={hasCodeProjects ? onOpenCodeDevelopment : onCreateProject}
          sx={{ flexShrink: 0 }}
        >
          {hasCodeProjects ? '应用开发' : '创建我的应用'}
        </Button>
      )}
    </>
  );
}

/**
 * There is nothing to decide here, so confirming and closing do the same.
 */
function NoAccessNotice({ name, onClose }: { name: string; onClose(): void }) {
  return (
    <ConfirmDialog
      open
      hideCancel
      appearance="notice"
      title="你暂无权限"
      message={`团队已开通「${name}」，但还没有给你分配使用范围。请联系团队负责人或管理员为你添加使用权限。`}
      confirmText="知道了"
      onConfirm={onClose}
      onClose={onClose}
    />
  );
}
