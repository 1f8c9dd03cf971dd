import { operation, type PageQuery, type Pagination, trimmed } from '../contract';
import type { SsoFallback } from './menu';

/** A receiver outside the platform to which an application sends data. */
export interface SaasDataFlow {
  id: string;
  destinationName: string;
  /** `external_database`, `third_party_application`, or another kind. */
  destinationType: string;
  destinationOwner: string;
  databaseType?: string;
  applicationName?: string;
  applicationOwner?: string;
  destinationOrigin?: string;
  purpose: string;
  dataCategories: string[];
  /** The application does not work without this transfer. */
  required: boolean;
}

/** What a version declares, and the platform has reviewed. */
export interface SaasVersionManifest {
  capabilities: { name: string; version: string; billable: boolean }[];
  /** `confidential`, `enterprise`, or another value for public data. */
  dataAccess: { classification: string }[];
  dataFlows?: SaasDataFlow[];
}

/** A version is confirmed by its id together with its hash. Old ones have no manifest. */
export interface SaasVersion {
  id: string;
  displayVersion: string;
  releaseNotes: string;
  manifestHash: string;
  manifest?: SaasVersionManifest;
}

export interface IntroductionImage {
  url: string;
  caption?: string;
}

export interface SaasMarketplaceListing {
  id: string;
  name: string;
  description: string;
  iconUrl: string;
  introduction: string;
  introductionImages: IntroductionImage[];
  experienceUrl: string;
  marketplaceCategoryKey: string;
  developerEnterpriseName: string;
  /** Empty for a developer who is not verified. */
  developerVerificationType: string;
  officialServiceProvider: boolean;
  latestVersion: SaasVersion;
  /** Present when the team has added the application. */
  installation?: { id: string; updateAvailable: boolean };
}

export interface MarketplaceCategory {
  key: string;
  name: string;
}

export interface MarketplacePromotion {
  id: string;
  title: string;
  subtitle?: string;
  imageUrl: string;
  linkType: 'url' | 'application';
  targetUrl?: string;
  appId?: string;
}

export type SaasDeploymentStatus = 'pending' | 'provisioning' | 'active' | 'failed';
export type SaasInstallationStatus = 'active' | 'disabled' | 'removed';
export type SaasLifecycleAction = 'disable' | 'enable' | 'uninstall';

/** The instance that is deployed for one team. */
export interface SaasDeployment {
  status: SaasDeploymentStatus;
  deploymentUrl: string;
}

export interface SaasInstallation {
  id: string;
  name: string;
  displayVersion: string;
  updateAvailable: boolean;
  updateRequired: boolean;
}

/** The application that a share code offers. */
export interface SaasSharePreview {
  name: string;
  description: string;
  iconUrl: string;
  developerEnterpriseName: string;
  version: SaasVersion;
}

/** One opening of a hosted application. Without a `url` its entry page is opened. */
export interface AppRuntimeSession {
  url: string;
  ssoFallback?: SsoFallback;
}

/** Applications of other teams: finding, adding, deploying and opening them. */
export const marketplaceTable = {
  listSaasMarketplaceApplications: operation(
    'GET /api/enterprise/ai-apps/marketplace',
    ({ search, category, appId, page, pageSize }: PageQuery & { search?: string; category?: string; appId?: string } = {}) => ({
      query: { search: trimmed(search), category: trimmed(category), appId: trimmed(appId), page, pageSize },
    }),
  ).returns<{
    applications: SaasMarketplaceListing[];
    categories: MarketplaceCategory[];
    promotions: MarketplacePromotion[];
    pagination: Pagination;
  }>(),
  installSaasMarketplaceApplication: operation(
    'POST /api/enterprise/ai-apps/marketplace/:listingId/install',
    (listingId: string, manifestHash: string) => ({ path: { listingId }, body: { manifestHash } }),
  )
    .keyed()
    .returns<{ created: boolean; installation: SaasInstallation }>(),
  resolveSaasShareCode: operation('POST /api/enterprise/saas-apps/share-codes/resolve', (code: string) => ({
    body: { code },
  }))
    .unkeyed()
    .returns<SaasSharePreview>(),
  installSaasApplication: operation('POST /api/enterprise/saas-apps/install', (code: string, manifestHash: string) => ({
    body: { code, manifestHash },
  }))
    .keyed()
    .returns<{ created: boolean; installation: SaasInstallation }>(),
  upgradeSaasApplication: operation(
    'POST /api/enterprise/saas-apps/:id/upgrade',
    (id: string, versionId: string, manifestHash: string) => ({ path: { id }, body: { versionId, manifestHash } }),
  )
    .unkeyed()
    .returns<{ installation: SaasInstallation }>(),
  updateSaasApplicationLifecycle: operation('POST /api/enterprise/saas-apps/:id/lifecycle', (id: string, action: SaasLifecycleAction) => ({
    path: { id },
    body: { action },
  }))
    .unkeyed()
    .returns<{ installation: SaasInstallation }>(),
  createSaasRuntimeSession: operation('POST /api/enterprise/saas-apps/:id/runtime-session', (id: string, url?: string) => ({
    path: { id },
    body: { url },
  }))
    .unkeyed()
    .returns<AppRuntimeSession>(),
  startSaasDeployment: operation('POST /api/enterprise/saas-apps/:id/deployment')
    .takes<undefined>()
    .keyed()
    .returns<{ deployment: SaasDeployment }>(),
  getSaasDeploymentState: operation('GET /api/enterprise/saas-apps/:id/deployment')
    .takes<undefined>()
    .returns<{ deployment: SaasDeployment }>(),
};
