/*
 * Keeps the applications that developers share, the installations of their customers and the
 * developers' verifications, and works out which upgrade an installation can take. An installation
 * refers to its application by appId and to one of that application's versions by versionId. The
 * versions are ordered newest first, which the upgrade logic relies on. The seed functions below
 * build matching ids, so that these references resolve from the start.
 */
import { createHash } from 'node:crypto';
import type {
  SaasDeploymentStatus,
  SaasInstallation,
  SaasInstallationStatus,
  SaasVersion,
  SaasVersionManifest,
} from '../../../../common/api/apps';
import type { DeploymentAttempt, DeveloperVerification, ListingMaterials } from '../../../../common/api/developer';
import { teamSeeds } from '../../companySeed';
import type { ServerKit } from '../../kit';
import { seededReleases } from '../code/releases';
import { listingSeeds } from './seed';

/**
 * A version with the fields that stay on the server; toSaasVersion drops them before a version is
 * handed on.
 */
export interface StoredVersion extends SaasVersion {
  sourceReleaseId: string;
  /** Teams on an earlier version must upgrade before they can open the application. */
  required?: boolean;
}

/**
 * The version that was put forward for the marketplace, with its materials. It names one of the
 * application's versions, so a newer one can exist without being offered.
 */
export interface Listing {
  versionId: string;
  categoryKey: string;
  materials: ListingMaterials;
  note?: string;
}

/** An application that its developer offers to other teams. */
export interface SharedApplication {
  id: string;
  /** Empty for the sample developers, who have no team here. */
  teamId: string;
  developerName: string;
  projectId: string;
  name: string;
  description: string;
  iconUrl: string;
  shareCode: string;
  /** Newest first. */
  versions: StoredVersion[];
  listing?: Listing & { status: 'listed' | 'suspended' | 'delisted' };
  /**
   * Held apart from the listing, so that a version can await review or be rejected while an
   * earlier one stays listed.
   */
  submission?: Listing & { status: 'pending' | 'rejected' };
}

/** The instance of a shared application that one customer has. */
export interface Installation {
  id: string;
  appId: string;
  teamId: string;
  /**
   * A copy of the name, since a customer's team need not exist among the teams here, as with most
   * of the seeded customers.
   */
  teamName: string;
  /** The version that runs, or that the first deployment will run. */
  versionId: string;
  /** The version that replaces it once its deployment has succeeded. */
  upgradingTo?: string;
  status: SaasInstallationStatus;
  /**
   * Independent of the status above: a seeded customer is active although its deployment failed.
   */
  deploymentStatus: SaasDeploymentStatus;
  jobId?: string;
  /**
   * The team catalogue reads the error of a failed deployment from the first entry, so the latest
   * attempt belongs at the front.
   */
  history: DeploymentAttempt[];
  installedAt: string;
  charges: { at: string; credits: number }[];
  /** Of its own site; browsers keep what users have entered there by port. */
  sitePort?: number;
}

const [company, studio] = teamSeeds;

/** Shared applications with their developers and customers, for the marketplace and the developer center. */
export function sharedApplications({ records }: ServerKit) {
  const applications = records.list<SharedApplication>('sharedApplications', () => listingSeeds.map(seedApplication));
  const installations = records.list<Installation>('saasInstallations', seedInstallations);
  const verifications = records.list<DeveloperVerification & { teamId: string }>('developerVerifications', () => [
    { teamId: studio.id, status: 'approved', verificationType: 'enterprise', enterpriseName: studio.name, legalPersonName: '叶知秋' },
    {
      teamId: company.id,
      status: 'approved',
      verificationType: 'enterprise',
      enterpriseName: company.name,
      unifiedSocialCreditCode: '91330106MA2QL0001X',
      legalPersonName: '林晓',
    },
  ]);

  // The assertion relies on every installation having its application in the list. Removing an
  // application that still has installations would make updateOf and toInstallation throw.
  const applicationOf = ({ appId }: Installation) => applications.find(({ id }) => id === appId)!;
  const versionOf = ({ versions }: SharedApplication, id: string) => versions.find(version => version.id === id)!;

  /** The reviewed version that an installation can upgrade to, and whether the upgrade is required. */
  function updateOf(installation: Installation): { version: StoredVersion; required: boolean } | undefined {
    const { listing, versions } = applicationOf(installation);
    // An application that was never listed, or is suspended or delisted, offers no upgrade, though
    // its installations remain.
    if (listing?.status !== 'listed') return undefined;
    const place = (id: string) => versions.findIndex(version => version.id === id);
    // Takes the versions from the listed one down to, but not including, the installed one. With
    // v3, v2, v1, where v2 is listed and v1 installed, slice(1, 2) gives v2 and leaves out the
    // unlisted v3. If the installed version is the listed one or newer, the result is empty. Both
    // ids must be in the list, because slice would count a -1 from the end.
    const newer = versions.slice(place(listing.versionId), place(installation.versionId));
    // One required version among those skipped makes the upgrade required, even if the target
    // itself isn't: going from v1 to v3 is required when v2 was.
    return newer[0] && { version: newer[0], required: newer.some(version => version.required) };
  }

  return {
    applications,
    installations,
    verifications,
    applicationOf,
    versionOf,
    updateOf,
    verificationOf: (teamId: string) => verifications.find(entry => entry.teamId === teamId),
    // Removed installations stay in the records and are just left out here.
    installationsOf: (teamId: string) => installations.filter(entry => entry.teamId === teamId && entry.status !== 'removed'),

    toInstallation(installation: Installation): SaasInstallation {
      const application = applicationOf(installation);
      const update = updateOf(installation);
      const { displayVersion } = versionOf(application, installation.versionId);
      return { id: installation.id, name: application.name, displayVersion, updateAvailable: !!update, updateRequired: !!update?.required };
    },
  };
}

/**
 * Naming the two fields takes them out of the rest object. A further server-side field in
 * StoredVersion has to be named here too, or it would be passed on.
 */
export const toSaasVersion = ({ sourceReleaseId: _release, required: _required, ...version }: StoredVersion): SaasVersion => version;

/**
 * The hash covers the id and the manifest, not the release notes or the source release.
 * JSON.stringify keeps the order of properties, so the same manifest with its keys in another
 * order gives another hash. A changed manifest needs a new call.
 */
export function withManifestHash(version: Omit<StoredVersion, 'manifestHash'>): StoredVersion {
  const declared = JSON.stringify([version.id, version.manifest]);
  return { ...version, manifestHash: createHash('sha256').update(declared).digest('hex') };
}

/**
 * Seeded manifests are shallow copies of this, so they share its arrays; changing one in place
 * would change it for the others.
 */
export const usualManifest: SaasVersionManifest = {
  capabilities: [
    { name: '成员信息', version: 'v1', billable: false },
    { name: '文本生成', version: 'v1', billable: true },
  ],
  dataAccess: [{ classification: 'enterprise' }],
};

/**
 * Builds a listed application from one row. The index varies the pictures and the manifest, so
 * samples differ without extra data in the rows.
 */
function seedApplication({ id, name, categoryKey, developerName, description }: (typeof listingSeeds)[number], index: number) {
  // The number shifts the look, so the three screens of one application differ: at index 3 they
  // get looks 3, 4 and 5. URLSearchParams encodes the Chinese name.
  const picture = (kind: string, number = 0) =>
    `/hosted/pictures/${kind}?${new URLSearchParams({ text: name, look: `${index + number}` })}`;
  const dataFlows = [
    {
      id: `${id}-database`,
      destinationName: `${name}业务数据库`,
      destinationType: 'external_database',
      destinationOwner: developerName,
      databaseType: 'PostgreSQL',
      purpose: '保存应用中录入的业务记录',
      dataCategories: ['成员姓名', '业务记录'],
      required: true,
    },
  ];
  // Indexes 1, 4, 7, 10 and 13 declare an external database; for the others the spread of false
  // adds nothing.
  const manifest = { ...usualManifest, ...(index % 3 === 1 && { dataFlows }) };
  // The id has the form 'tea-table-v1.1.0', which seedInstallations rebuilds for its versionId.
  // Changing one means changing the other.
  const version = (displayVersion: string, releaseNotes: string, sourceReleaseId = `${id}-${displayVersion}`) =>
    withManifestHash({ id: `${id}-${displayVersion}`, sourceReleaseId, displayVersion, releaseNotes, manifest });
  // An application that is also a code project here has that project's releases as its versions.
  const released = seededReleases()
    .filter(({ projectId }) => projectId === id)
    .map(release => version(`v${release.version}`, release.releaseNotes ?? '', release.id));
  // The fallback pair is newest first as well, since the first version becomes the listed one
  // below.
  const versions =
    released.length > 0 ? released : [version('v1.1.0', '新增数据导出\n优化了列表的加载速度'), version('v1.0.0', '首次发布')];
  const iconUrl = picture('icon');
  const introduction = `${description}。\n\n添加后为你的团队独立部署，成员使用栖梧账号直接进入，无需另行注册。`;
  const introductionImages = ['工作台', '明细列表', '统计报表'].map((caption, number) => ({ url: picture('screen', number), caption }));
  const materials = { description, iconUrl, introduction, introductionImages };
  return {
    id: `saas-${id}`,
    teamId: teamSeeds.find(team => team.name === developerName)?.id ?? '',
    developerName,
    projectId: id,
    name,
    description,
    iconUrl,
    shareCode: `QW-${id.toUpperCase()}`,
    versions,
    listing: { status: 'listed', versionId: versions[0].id, categoryKey, materials },
  } satisfies SharedApplication;
}

/** Customers of the studio's and the company's applications. The company is one version behind with the studio's. */
function seedInstallations(): Installation[] {
  const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString();
  // An error message makes the first deployment a failed one and leaves the customer without
  // charges. Otherwise there is one charge for each of 30 days, between 20 and 109 credits:
  // customer 2 on day 3 pays 20 + 102 % 90 = 32. Higher numbers are more recent: customer 6 was
  // installed 30 days ago, customer 1 55 days ago.
  const customer = (
    number: number,
    projectId: string,
    team: { id: string; name: string },
    displayVersion: string,
    errorMessage?: string,
  ): Installation => {
    const status = errorMessage ? 'failed' : 'active';
    return {
      id: `installation-${number}`,
      appId: `saas-${projectId}`,
      teamId: team.id,
      teamName: team.name,
      versionId: `${projectId}-${displayVersion}`,
      status: 'active',
      deploymentStatus: status,
      history: [{ displayVersion, status, errorMessage }],
      installedAt: daysAgo(60 - number * 5),
      charges: errorMessage ? [] : Array.from({ length: 30 }, (_, day) => ({ at: daysAgo(day), credits: 20 + ((day * 17 * number) % 90) })),
    };
  };
  // Each project and version here must match a version made by seedApplication, or versionOf finds
  // nothing.
  return [
    customer(6, 'origin-trace', { id: 'team-wuyi', name: '武夷山岩韵茶厂' }, 'v2'),
    customer(5, 'origin-trace', { id: 'team-anji', name: '安吉溪龙白茶合作社' }, 'v2'),
    customer(4, 'origin-trace', { id: 'team-meijiawu', name: '梅家坞茶叶专业合作社' }, 'v1'),
    customer(3, 'tea-table', { id: 'team-yunqi', name: '云栖茶空间' }, 'v1.1.0', '健康检查超时：实例在 300 秒内没有响应'),
    customer(2, 'tea-table', { id: 'team-banshan', name: '福州半山茶馆有限公司' }, 'v1.1.0'),
    customer(1, 'tea-table', company, 'v1.0.0'),
  ];
}
