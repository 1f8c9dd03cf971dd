import type { ApiCapabilityGroup, IntroductionImage, MarketplaceCategory } from '../apps';
import { operation, type PageQuery, type Pagination, trimmed, unlessAll } from '../contract';

/** What a developer submits to be verified, as a person or as a company. Image fields hold addresses. */
export interface DeveloperVerificationForm {
  verificationType: 'personal' | 'enterprise';
  realName: string;
  idNumber: string;
  idCardFrontUrl: string;
  idCardBackUrl: string;
  enterpriseName: string;
  unifiedSocialCreditCode: string;
  businessLicenseUrl: string;
  legalPersonName: string;
  legalPersonIdNumber: string;
  legalPersonIdCardFrontUrl: string;
  legalPersonIdCardBackUrl: string;
}

/** Responses never include identity numbers. */
export interface DeveloperVerification extends Partial<Omit<DeveloperVerificationForm, 'idNumber' | 'legalPersonIdNumber'>> {
  status?: 'pending' | 'approved' | 'rejected';
  reviewNote?: string;
}

export interface DeveloperIdentity {
  verification?: DeveloperVerification;
}

/** What customers see of an application in the marketplace. */
export interface ListingMaterials {
  description: string;
  iconUrl: string;
  introduction: string;
  introductionImages: IntroductionImage[];
}

export interface SharedVersion {
  id: string;
  /** The code release that it was made from. */
  sourceReleaseId: string;
  displayVersion: string;
}

/** A code application of the team in its role as an application for other teams. */
export interface DeveloperSaasApplication {
  id: string;
  name: string;
  description: string;
  iconUrl: string;
  sourceProjectId: string;
  sharingStatus: 'ready' | 'draft';
  latestVersion?: SharedVersion;
  /** May be newer than `latestVersion`. */
  latestPublishedRelease?: Omit<SharedVersion, 'id'>;
  installationCount?: number;

  /** `suspended`: taken down by the platform. */
  marketplaceListingStatus?: 'listed' | 'suspended' | 'delisted';
  marketplaceListingVersionId?: string;
  marketplaceListingVersionDisplay?: string;
  marketplaceReviewNote?: string;
  marketplaceCategoryKey?: string;
  marketplaceListingApplication?: Partial<ListingMaterials>;

  marketplaceSubmissionStatus?: 'pending' | 'rejected';
  marketplaceSubmissionVersionId?: string;
  marketplaceSubmissionVersionDisplay?: string;
  marketplaceSubmissionReviewNote?: string;
  marketplaceSubmissionCategoryKey?: string;
  marketplaceSubmissionApplication?: Partial<ListingMaterials>;
}

export type SharedApplicationFilter = 'all' | 'reviewing' | 'listed' | 'rejected' | 'delisted';

export interface DeveloperMarketplaceCategory extends MarketplaceCategory {
  status: 'enabled' | 'disabled';
}

/** One attempt to deploy a version for a customer. `retired`: it ran until a later one replaced it. */
export interface DeploymentAttempt {
  displayVersion: string;
  status: 'provisioning' | 'active' | 'retired' | 'failed';
  errorMessage?: string;
}

export interface DeveloperSaasInstallation {
  installationId: string;
  appId: string;
  appName: string;
  enterpriseName: string;
  displayVersion: string;
  installedAt: string;
  deploymentStatus: string;
  /** Newest first. */
  deploymentHistory: DeploymentAttempt[];
  chargedCredits: number;
}

export interface DeveloperSaasAnalytics {
  totals: { installedEnterprises: number; chargedCredits: number };
  enterprises: DeveloperSaasInstallation[];
  enterprisePagination: Pagination;
}

export type DeveloperCapabilityGroup = ApiCapabilityGroup;

interface SharedApplicationQuery extends PageQuery {
  appId?: string;
  status?: SharedApplicationFilter;
  /** `candidates`: the code applications that can be shared now. */
  scope?: 'all' | 'saas' | 'candidates';
  search?: string;
}

interface AnalyticsQuery extends PageQuery {
  appId?: string;
  startAt?: string;
  endBefore?: string;
  enterpriseSearch?: string;
}

/** The developer center: a team's identity, the applications that it shares, their review and their customers. */
export const developerTable = {
  listDeveloperSaasApplications: operation(
    'GET /api/enterprise/developer/saas-apps',
    ({ appId, page, pageSize, status, scope, search }: SharedApplicationQuery) => ({
      query: { appId, page, pageSize, status: unlessAll(status), scope: unlessAll(scope), search: trimmed(search) },
    }),
  ).returns<{ applications: DeveloperSaasApplication[]; pagination: Pagination; statusCounts: Record<SharedApplicationFilter, number> }>(),
  getDeveloperSaasAnalytics: operation(
    'GET /api/enterprise/developer/saas-analytics',
    ({ appId, startAt, endBefore, enterpriseSearch, page, pageSize }: AnalyticsQuery) => ({
      query: { appId, startAt, endBefore, enterpriseSearch: trimmed(enterpriseSearch), page, pageSize },
    }),
  ).returns<DeveloperSaasAnalytics>(),
  getDeveloperIdentity: operation('GET /api/enterprise/developer/identity').takes<undefined>().returns<DeveloperIdentity>(),
  submitDeveloperVerification: operation('POST /api/enterprise/developer/verification')
    .takes<DeveloperVerificationForm>()
    .keyed()
    .returns<DeveloperIdentity>(),
  publishSaasApplicationVersion: operation('POST /api/enterprise/developer/saas-apps/versions')
    .takes<{ projectId: string; sourceReleaseId: string; displayVersion?: string }>()
    .keyed()
    .returns<{ version: SharedVersion }>(),
  listDeveloperSaasMarketplaceCategories: operation('GET /api/enterprise/developer/marketplace-categories')
    .takes<undefined>()
    .returns<{ categories: DeveloperMarketplaceCategory[] }>(),
  submitSaasMarketplaceVersion: operation('POST /api/enterprise/developer/saas-apps/:applicationId/marketplace-versions')
    .takes<ListingMaterials & { appVersionId: string; categoryKey: string }>()
    .keyed()
    .returns<{ application: DeveloperSaasApplication }>(),
  listDeveloperCapabilities: operation('GET /api/enterprise/developer/capabilities')
    .takes<PageQuery>()
    .returns<{ groups: DeveloperCapabilityGroup[]; pagination: Pagination }>(),
};
