/*
 * Lets a user browse the marketplace and add or upgrade an application after confirming its
 * declaration. Three pieces of state steer the view: the listing whose details are open, the
 * listing awaiting confirmation, and the one just added. An action button only sets the target;
 * the dialog's confirmation then starts the install or the upgrade. Both end by reloading the
 * application list and the marketplace, since each shows what is installed.
 */
import { useState } from 'react';
import type { SaasMarketplaceListing } from '../../../../../common/api/apps';
import { enterpriseApi } from '../../../api';
import { ConfirmDialog, DialogButtons, OverlayFrame, sentenceOf, toast, useReread, useSave } from '../../../kit';
import { ManifestDeclaration } from '../../../shared/applications/ManifestDeclaration';
import { reportFailure } from '../reportFailure';
import type { RunningUpgrades } from '../saas/useRunningUpgrades';
import type { Applications } from '../useApplicationList';
import { installWithRefresh } from './installWithRefresh';
import { ListingDetail } from './ListingDetail';
import { ListingsView } from './ListingsView';
import type { ListingActions } from './listingParts';
import { useMarketplace } from './useMarketplace';

interface MarketplacePageProps {
  /** The team's application list, which is reloaded after an addition or upgrade. */
  applications: Pick<Applications, 'visible' | 'reload'>;
  upgrades: Pick<RunningUpgrades, 'follow' | 'isUpgrading'>;
  onBack(): void;
  /**
   * Called from the notice after an addition, where the user goes on to deploy the application.
   */
  onOpenApplications(): void;
}

interface Added {
  name: string;
  /**
   * The addition itself succeeded, but the lists could not be reloaded afterwards.
   */
  refreshFailed: boolean;
}

/** Applications of other developers: browsing them, and adding or upgrading one after its declaration has been confirmed. */
export function MarketplacePage({ applications, upgrades, onBack, onOpenApplications }: MarketplacePageProps) {
  const marketplace = useMarketplace();
  // A copy from the moment of opening; rendering prefers the current entry with the same id.
  const [detail, setDetail] = useState<SaasMarketplaceListing>();
  const [target, setTarget] = useState<SaasMarketplaceListing>();
  const [added, setAdded] = useState<Added>();
  // Rejects if either reload does, so both callers have to treat that apart from a failure of the
  // install or upgrade itself.
  const refresh = () => Promise.all([applications.reload(), marketplace.reload()]);

  useReread('saas-applications', marketplace.reload);

  const install = useSave(
    'saas-applications',
    async ({ id, name, latestVersion }: SaasMarketplaceListing, call) => {
      const result = await installWithRefresh({
        // The hash comes from the same version object whose declaration the dialog shows, so the
        // request names exactly what the user confirmed.
        install: () => enterpriseApi.installSaasMarketplaceApplication(id, latestVersion.manifestHash, call.requestKey),
        refresh,
        reportFailure: (error, operation) => reportFailure(error, { feature: 'saas_marketplace', operation, appKey: id }),
      });
      // Throwing turns the returned failure into a failed save, so `confirm` sees a result that
      // isn't ok and leaves the dialog open.
      if (!result.success) throw result.error;
      setAdded({ name, refreshFailed: result.refreshFailed });
    },
    { failure: '添加应用失败，请重试' },
  );
  const upgrade = useSave(
    'saas-applications',
    async ({ installation, latestVersion }: SaasMarketplaceListing) => {
      // `confirm` chooses this save only for a listing with an installation, which the non-null
      // assertions rely on.
      await enterpriseApi.upgradeSaasApplication(installation!.id, latestVersion.id, latestVersion.manifestHash);
      // Looked up before the refresh, in the list as it was when this render took place. Only an
      // active deployment is followed.
      const installed = applications.visible.find(({ id }) => id === installation!.id);
      if (installed?.deploymentStatus === 'active') upgrades.follow(installed, latestVersion);
      await refresh().catch(error => toast.error(sentenceOf(error, '加载应用失败'))); // the upgrade has started anyway
    },
    { success: (_, { name, latestVersion }) => `「${name}」已开始升级至 ${latestVersion.displayVersion}`, failure: '升级应用失败' },
  );
  // One flag for both saves; isBusy combines it with the target's id, so other cards don't appear
  // busy.
  const saving = install.busy || upgrade.busy;
  // Undefined if the listing isn't installed or its installation isn't among the visible
  // applications.
  const installedAs = ({ installation }: SaasMarketplaceListing) => applications.visible.find(({ id }) => id === installation?.id);

  async function confirm(listing: SaasMarketplaceListing) {
    // After a failure the dialog and any open details remain, so the user can try again from the
    // same place.
    if (!(await (listing.installation ? upgrade : install).run(listing)).ok) return;
    setTarget(undefined);
    setDetail(undefined);
  }

  // An installed listing may still say that an update is available after the upgrade has ended.
  // The application list then decides: if the listing offers 1.3 and the installed application now
  // displays 1.3, it counts as up to date.
  const actions: ListingActions = {
    isBusy(listing) {
      const installed = installedAs(listing);
      // Busy covers two phases: the request for this listing, and the upgrade that goes on after
      // the dialog has closed.
      return (saving && target?.id === listing.id) || (installed !== undefined && upgrades.isUpgrading(installed));
    },
    // The listings aren't loaded again when an upgrade has ended.
    isInstalled: listing =>
      !!listing.installation &&
      (!listing.installation.updateAvailable || installedAs(listing)?.displayVersion === listing.latestVersion.displayVersion),
    onAction: setTarget,
  };
  // The details use the reloaded listing if it is in the list, and otherwise the opened one, for
  // example after a promotion led to a listing that isn't loaded. The list is rendered in either
  // case and just hidden.
  return (
    <>
      {detail && (
        <ListingDetail
          listing={marketplace.applications.find(({ id }) => id === detail.id) ?? detail}
          categories={marketplace.categories}
          onBack={onBack}
          onMarketplace={() => setDetail(undefined)}
          {...actions}
        />
      )}
      <ListingsView marketplace={marketplace} hidden={detail !== undefined} onBack={onBack} onOpen={setDetail} {...actions} />
      {target && (
        <InstallConfirmDialog listing={target} busy={saving} onConfirm={() => confirm(target)} onClose={() => setTarget(undefined)} />
      )}
      {added && <MarketplaceAddedNotice {...added} onOpenApplications={onOpenApplications} onDismiss={() => setAdded(undefined)} />}
    </>
  );
}

interface InstallConfirmDialogProps {
  listing: SaasMarketplaceListing;
  busy: boolean;
  onConfirm(): void;
  onClose(): void;
}

function InstallConfirmDialog({ listing: { name, installation, latestVersion }, busy, onConfirm, onClose }: InstallConfirmDialogProps) {
  // The verb serves both the title and the busy label, as in 升级中…; the existence of an
  // installation decides between the pairs.
  const [verb, confirmText] = installation ? ['升级', '确认升级'] : ['添加', '确认并添加'];
  return (
    <OverlayFrame
      title={`确认${verb}「${name}」`}
      busy={busy}
      onClose={onClose}
      footer={
        <DialogButtons busy={busy} onCancel={onClose} onConfirm={onConfirm}>
          {busy ? `${verb}中…` : confirmText}
        </DialogButtons>
      }
    >
      <ManifestDeclaration version={latestVersion} action={installation ? 'upgrade' : 'install'} />
    </OverlayFrame>
  );
}

function MarketplaceAddedNotice({
  name,
  refreshFailed,
  onOpenApplications,
  onDismiss,
}: Added & { onOpenApplications(): void; onDismiss(): void }) {
  // Tells the user not to add the application again just because the list doesn't show it yet.
  const stale = refreshFailed ? '\n列表暂未刷新，前往 AI 应用时会重新加载，无需重复添加。' : '';
  return (
    <ConfirmDialog
      open
      appearance="notice"
      title="添加成功"
      message={`「${name}」已添加到 AI 应用。请在 AI 应用中打开它，继续完成部署。${stale}`}
      confirmText="前往 AI 应用"
      cancelText="继续浏览广场"
      onConfirm={onOpenApplications}
      onCancel={onDismiss}
    />
  );
}
