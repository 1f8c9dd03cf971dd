/*
 * Offers shared applications to a team, installs them, deploys them as background jobs and opens
 * them for members. Installing only creates a pending installation; startSaasDeployment, or an
 * upgrade of a running one, hands it to the deploy function, and the job's callback settles the
 * outcome. Installations are shared objects that these steps change in place, linked to their
 * current job by jobId. Opening one requires deploymentStatus 'active', so the order is install,
 * deploy, open.
 */
import { randomUUID } from 'node:crypto';
import { marketplaceTable, type SaasDeployment, type SaasMarketplaceListing } from '../../../../common/api/apps';
import { type Caller, company } from '../../company';
import { type Job, jobs } from '../../jobs';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { readStored } from '../../storage';
import { publishedSites, siteFiles } from '../code/publishedSites';
import { codeReleases } from '../code/releases';
import { hostedAddress, isBrowser, ownAddress, withTicket } from './hostedPages';
import { marketplaceCategories } from './seed';
import { type Installation, type SharedApplication, type StoredVersion, sharedApplications, toSaasVersion } from './sharedApplications';
import { addressIn, saasKey, teamCatalog } from './teamCatalog';

/** What one opening of an application with a billable capability costs. */
const creditsPerVisit = 5;
/** Samples that may not be opened in an ordinary browser. */
const desktopOnly = ['saas-survey'];

export function serveMarketplace(kit: ServerKit) {
  serveListings(kit);
  serveInstances(kit);
}

/** Refuses the request unless the administrator confirmed exactly this version's manifest. */
function checkConfirmed(version: StoredVersion, manifestHash: string | undefined) {
  if (version.manifestHash !== manifestHash) throw new Refusal(409, '应用版本或声明已变化，请刷新后重新确认', 'MANIFEST_CHANGED');
}

function serveListings(kit: ServerKit) {
  const people = company(kit);
  const shared = sharedApplications(kit);
  const installedBy = ({ team }: Caller, appId: string) => shared.installationsOf(team.id).find(entry => entry.appId === appId);
  const listed = () => shared.applications.filter(({ listing }) => listing?.status === 'listed');
  // Customers see and install the version that the listing names, even if the application has
  // newer ones. The application must have a listing, which holds here because callers take it from
  // listed().
  const reviewedVersion = (application: SharedApplication) => shared.versionOf(application, application.listing!.versionId);

  function toListing(application: SharedApplication, caller: Caller): SaasMarketplaceListing {
    const { id, name, teamId, developerName } = application;
    const { materials, categoryKey } = application.listing!;
    const installation = installedBy(caller, id);
    // Used only for applications without a team, which have no verification to look up. The ending
    // of the developer's name then decides between the two kinds.
    const sampleKind = developerName.endsWith('公司') ? 'enterprise' : 'personal';
    return {
      id,
      name,
      ...materials,
      iconUrl: ownAddress(kit, materials.iconUrl),
      introductionImages: materials.introductionImages.map(image => ({ ...image, url: ownAddress(kit, image.url) })),
      experienceUrl: '',
      marketplaceCategoryKey: categoryKey,
      developerEnterpriseName: people.teamOf(teamId)?.name ?? developerName,
      developerVerificationType: teamId ? (shared.verificationOf(teamId)?.verificationType ?? '') : sampleKind,
      officialServiceProvider: !teamId && developerName.startsWith('栖梧'),
      latestVersion: toSaasVersion(reviewedVersion(application)),
      installation: installation && { id: installation.id, updateAvailable: !!shared.updateOf(installation) },
    };
  }

  // Installing can be repeated: if the team already has the application, the existing installation
  // comes back with created set to false. The manifest is checked first in either case, so an
  // outdated confirmation is refused even then.
  function install(caller: Caller, application: SharedApplication, manifestHash: string | undefined) {
    const version = reviewedVersion(application);
    checkConfirmed(version, manifestHash);
    const known = installedBy(caller, application.id);
    if (known) return { created: false, installation: shared.toInstallation(known) };
    const installation: Installation = {
      id: randomUUID(),
      appId: application.id,
      teamId: caller.team.id,
      teamName: caller.team.name,
      versionId: version.id,
      status: 'active',
      deploymentStatus: 'pending',
      history: [],
      installedAt: new Date().toISOString(),
      charges: [],
    };
    shared.installations.unshift(installation);
    kit.records.save();
    return { created: true, installation: shared.toInstallation(installation) };
  }

  function offeredByCode(code = '') {
    // Typed codes are forgiving about spaces and case, so ' ab12 ' finds 'AB12'. An application
    // that is no longer listed cannot be reached by its code either.
    const application = listed().find(({ shareCode }) => shareCode === code.trim().toUpperCase());
    if (!application) throw new Refusal(404, '开通码不存在或已失效', 'SHARE_CODE_INVALID');
    return application;
  }

  kit.serve(marketplaceTable, {
    listSaasMarketplaceApplications(call) {
      const caller = people.manager(call);
      const { search, category, appId } = call.filters;
      // Listings are built before filtering because the search covers the developer name as
      // displayed, which may come from the team instead of the stored application.
      const found = listed()
        .map(application => toListing(application, caller))
        .filter(listing => (!appId || listing.id === appId) && (!category || listing.marketplaceCategoryKey === category))
        .filter(listing => matches(search, listing.name, listing.description, listing.developerEnterpriseName));
      const { items, pagination } = pageOf(found, call, 12);
      const categories = marketplaceCategories.filter(({ status }) => status === 'enabled').map(({ key, name }) => ({ key, name }));
      // Promotions ignore the request's filters but still require a listed application. The index
      // chooses the banner's look: 0 for the first remaining one, 1 for the second.
      const promotions = listed()
        .filter(({ id }) => ['saas-member-club', 'saas-quote-maker'].includes(id))
        .map(({ id, name, description }, index) => {
          const imageUrl = ownAddress(kit, `/hosted/pictures/banner?look=${index}`);
          return { id, title: name, subtitle: description, imageUrl, linkType: 'application' as const, appId: id };
        });
      return { applications: items, categories, promotions, pagination };
    },
    installSaasMarketplaceApplication(call) {
      const caller = people.manager(call);
      const application = listed().find(({ id }) => id === call.params.listingId);
      if (!application) throw new Refusal(404, '应用不存在或已下架', 'NOT_FOUND');
      return install(caller, application, call.body?.manifestHash);
    },
    resolveSaasShareCode(call) {
      const caller = people.manager(call);
      // A preview that stores nothing. Installing sends the code again together with the manifest
      // hash, and the code is resolved afresh at that point.
      const { name, description, iconUrl, developerEnterpriseName, latestVersion } = toListing(offeredByCode(call.body?.code), caller);
      return { name, description, iconUrl, developerEnterpriseName, version: latestVersion };
    },
    installSaasApplication: call => install(people.manager(call), offeredByCode(call.body?.code), call.body?.manifestHash),
  });
}

/** Deploys an installation's first version or its upgrade; a failed upgrade leaves the earlier version running. */
function deployments(kit: ServerKit) {
  const shared = sharedApplications(kit);
  const desk = jobs(kit);
  desk.kind('saas-deployment', { title: '部署第三方应用', seconds: 5, failure: '实例启动失败：健康检查没有通过', onChange: finish });

  function finish({ id, status, error }: Job) {
    // The job knows nothing about installations, so jobId is the only link. Once a newer
    // deployment has replaced it, changes of the older job match no installation and are ignored.
    const installation = shared.installations.find(({ jobId }) => jobId === id);
    if (!installation || status === 'running') return;
    // The attempt being settled is the first entry, because the deploy function puts each new one
    // at the front.
    const [attempt, ...earlier] = installation.history;
    if (status === 'succeeded') {
      // Only the entry that was active becomes retired; failed attempts keep their status in the
      // history.
      for (const other of earlier) if (other.status === 'active') other.status = 'retired';
      attempt.status = 'active';
      installation.deploymentStatus = 'active';
      // Only an upgrade of a running installation sets upgradingTo. A first deployment already has
      // its target in versionId and keeps it.
      installation.versionId = installation.upgradingTo ?? installation.versionId;
    } else {
      Object.assign(attempt, { status: 'failed', errorMessage: error });
      // During an upgrade the status stays 'active', so members can go on opening the earlier
      // version and only the attempt is marked as failed.
      if (!installation.upgradingTo) installation.deploymentStatus = 'failed';
    }
    // Cleared after both branches have read it. Leaving it set would make every later upgrade look
    // like a deployment in progress.
    installation.upgradingTo = undefined;
    kit.records.save();
  }

  // The caller must set the target first, in upgradingTo or versionId, because the version shown
  // in the history is read from there. The attempt is recorded before the job starts, so that
  // finish has an entry to settle.
  return (installation: Installation) => {
    const { displayVersion } = shared.versionOf(shared.applicationOf(installation), installation.upgradingTo ?? installation.versionId);
    installation.history.unshift({ displayVersion, status: 'provisioning' });
    installation.jobId = desk.start('saas-deployment').id;
  };
}

function serveInstances(kit: ServerKit) {
  const people = company(kit);
  const shared = sharedApplications(kit);
  const catalog = teamCatalog(kit);
  const sites = publishedSites(kit);
  const deploy = deployments(kit);

  function find({ team }: Caller, { params }: Pick<Call, 'params'>) {
    // The search covers only the caller's team, so an id belonging to another team is answered as
    // not found.
    const installation = shared.installationsOf(team.id).find(({ id }) => id === params.id);
    if (!installation) throw new Refusal(404, '应用不存在或已被移除', 'NOT_FOUND');
    return installation;
  }
  const toDeployment = ({ id, deploymentStatus: status }: Installation): { deployment: SaasDeployment } => ({
    deployment: { status, deploymentUrl: status === 'active' ? hostedAddress(kit, `/hosted/apps/${id}`) : '' },
  });

  /** A version that was made from a real package gets a site of its own for each customer. */
  async function siteOf(installation: Installation, { sourceReleaseId }: StoredVersion) {
    // Without a matching release or an artifact there are no files to serve. The result is then
    // undefined, and the caller falls back to the sample page.
    const { artifactUrl, applicationType } = codeReleases(kit).find(({ id }) => id === sourceReleaseId) ?? {};
    const files = artifactUrl && (await siteFiles(readStored(kit, artifactUrl).content, applicationType === 'service'));
    if (!files) return undefined;
    // The port is kept on the installation and passed back at the next opening. This function does
    // not save it; createSaasRuntimeSession does so afterwards.
    installation.sitePort = await sites.open(installation.id, files, installation.sitePort);
    return `http://127.0.0.1:${installation.sitePort}/`;
  }

  kit.serve(marketplaceTable, {
    getSaasDeploymentState: call => toDeployment(find(people.caller(call), call)),
    startSaasDeployment(call) {
      const installation = find(people.manager(call), call);
      // Only a pending installation starts a job. Repeated calls during or after the deployment
      // just report its state, so a client can ask again without starting a second one.
      if (installation.deploymentStatus === 'pending') {
        installation.deploymentStatus = 'provisioning';
        deploy(installation);
      }
      return toDeployment(installation);
    },
    upgradeSaasApplication(call) {
      const installation = find(people.manager(call), call);
      const { versionId, manifestHash } = call.body ?? {};
      // Asking for the version that is already installed or on its way is answered with the
      // current state, so a repeated upgrade request neither fails nor deploys twice.
      if ([installation.versionId, installation.upgradingTo].includes(versionId))
        return { installation: shared.toInstallation(installation) };
      const { version } = shared.updateOf(installation) ?? {};
      if (!version || version.id !== versionId) throw new Refusal(409, '没有可升级的这个版本，请刷新后重试', 'VERSION_UNAVAILABLE');
      checkConfirmed(version, manifestHash);
      // One deployment at a time, since jobId and upgradingTo have room for just one. A second job
      // would cut the first one off from its installation.
      if (installation.upgradingTo || installation.deploymentStatus === 'provisioning')
        throw new Refusal(409, '应用正在部署，请稍后再升级', 'DEPLOYMENT_RUNNING');
      const running = installation.deploymentStatus === 'active';
      // A running installation keeps versionId and notes the target in upgradingTo until the job
      // succeeds. One that is not running has nothing to preserve: it takes the new version at
      // once and returns to 'pending', where it waits for startSaasDeployment.
      Object.assign(installation, running ? { upgradingTo: versionId } : { deploymentStatus: 'pending', versionId });
      if (running) deploy(installation);
      kit.records.save();
      return { installation: shared.toInstallation(installation) };
    },
    updateSaasApplicationLifecycle(call) {
      const installation = find(people.manager(call), call);
      const status = ({ disable: 'disabled', enable: 'active', uninstall: 'removed' } as const)[call.body?.action];
      // Tests for a string rather than for undefined, because an action such as 'toString' would
      // find a function inherited by the object literal.
      if (typeof status !== 'string') throw new Refusal(400, '不支持的操作', 'INVALID_ACTION');
      // Uninstalling only marks the installation as removed; its record, history and charges stay
      // in place.
      installation.status = status;
      kit.records.save();
      return { installation: shared.toInstallation(installation) };
    },
    async createSaasRuntimeSession(call) {
      const caller = people.caller(call);
      const installation = find(caller, call);
      const application = catalog.enter(caller, saasKey(installation.id));
      if (isBrowser(call) && desktopOnly.includes(installation.appId))
        throw new Refusal(403, '该应用仅限在桌面端打开', 'SAAS_APP_DESKTOP_REQUIRED');
      // These refusals come before the charge below, so an opening that is turned away costs
      // nothing.
      if (installation.deploymentStatus !== 'active') throw new Refusal(409, '应用尚未部署完成', 'NOT_DEPLOYED');
      if (application.updateRequired) throw new Refusal(409, '开发者要求强制升级后才能继续使用', 'UPDATE_REQUIRED');
      const version = shared.versionOf(shared.applicationOf(installation), installation.versionId);
      // One charge for each opening, however many billable capabilities the version has: two of
      // them still add 5 credits, not 10.
      if (version.manifest?.capabilities.some(({ billable }) => billable))
        installation.charges.push({ at: new Date().toISOString(), credits: creditsPerVisit });
      const site = await siteOf(installation, version);
      // Saving after siteOf stores a newly assigned port together with the charge.
      kit.records.save();
      const visit = { id: installation.id, name: application.name, version: () => shared.toInstallation(installation).displayVersion };
      // A site of its own is opened without a ticket. The sample page needs one, and asks for the
      // version when rendered, so it shows the version installed by then.
      return { url: site || withTicket(addressIn(application, call.body?.url), caller, visit) };
    },
  });
}
