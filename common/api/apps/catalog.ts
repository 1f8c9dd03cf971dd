import { operation, type PageQuery, type Pagination } from '../contract';
import type { ApplicationAudience, ApplicationAudienceOptions } from './audience';
import type { SaasDeploymentStatus, SaasInstallationStatus, SaasVersion } from './marketplace';
import type { HideRegionSelection, NavTarget, SsoProvider } from './menu';

/** The keys of a team's own code applications begin with this. */
export const codeAppPrefix = 'code-app:';

/** An application that a team has: part of the product, built by the team, added from the marketplace, or a web address. */
export interface AiApplication {
  /** The installation id for a marketplace application, the project id for a code application. */
  id: string;
  appKey: string;
  name: string;
  description: string;
  iconKey?: string;
  iconUrl?: string;
  /** `desktop`: defined by this client. */
  source: 'platform' | 'desktop' | 'code' | 'saas' | 'custom';
  enabled: boolean;
  /** False when the team has the application but the member is outside its audience. */
  memberAccessible?: boolean;
  categoryKey: string;
  categoryName: string;
  /** Higher values come first, here and in `sortOrder`. */
  categorySortOrder: number;
  sortOrder: number;
  usageCount?: number;
  entryPage: string;

  deploymentStatus?: SaasDeploymentStatus;
  installationStatus?: SaasInstallationStatus;
  deploymentError?: string;
  displayVersion?: string;
  updateAvailable?: boolean;
  updateRequired?: boolean;
  upgradeInProgress?: boolean;
  availableVersion?: SaasVersion;
}

/** The sign-in and display settings of a web application's page. */
export interface WebPageSettings {
  ssoProvider: SsoProvider;
  ssoClientId: string;
  hideSiteNav: boolean;
  hideRules: HideRegionSelection[];
}

/** An application as administrators see it. */
export interface CatalogApplication extends AiApplication, Partial<ApplicationAudience>, Partial<WebPageSettings> {
  /** The key of the team's settings for it, where that isn't `appKey`. */
  catalogConfigKey?: string;
}

export interface ApplicationCategoryFields {
  /** Sent back only for the team's own categories. */
  id?: string;
  categoryKey: string;
  name: string;
  sortOrder: number;
  enabled: boolean;
}

export interface ApplicationCategory extends ApplicationCategoryFields {
  id: string;
  source: 'enterprise' | 'platform';
  isPlatformDefault: boolean;
  applications: CatalogApplication[];
}

export interface ApplicationCatalog {
  canEdit: boolean;
  categories: ApplicationCategory[];
  applications: CatalogApplication[];
}

/** What a team sets for any application; the display fields only for its own code applications. */
export interface CatalogApplicationSettings extends Partial<ApplicationAudience> {
  categoryKey: string;
  sortOrder: number;
  enabled: boolean;
  displayName?: string;
  displayDescription?: string;
  displayIconUrl?: string;
}

/** A web application that the team defines itself. */
export interface CatalogCustomApplication extends ApplicationAudience, WebPageSettings {
  name: string;
  description: string;
  iconUrl: string;
  entryPage: string;
  categoryKey: string;
  sortOrder: number;
  enabled: boolean;
}

/** The applications of a team, and the catalog in which administrators arrange them. */
export const applicationsTable = {
  /** With `appKey`, that application is also returned as `requestedApplication`, whichever page it is on. */
  listApplications: operation('GET /api/enterprise/ai-apps')
    .takes<PageQuery & { appKey?: string }>()
    .returns<{ applications: AiApplication[]; requestedApplication?: AiApplication; pagination: Pagination }>(),
  recordApplicationUsage: operation('POST /api/enterprise/ai-apps/:appKey/usage')
    .takes<undefined>()
    .unkeyed()
    .returns<{ usage: { useCount: number } }>(),
  getAiApplicationConfig: operation('GET /api/enterprise/ai-apps/config')
    .takes<undefined>()
    .returns<{ config: { applicationMarketplaceEnabled: boolean } }>(),

  getApplicationCatalog: operation('GET /api/enterprise/application-catalog').takes<undefined>().returns<ApplicationCatalog>(),
  getApplicationAudienceOptions: operation('GET /api/enterprise/application-catalog/audience-options')
    .takes<undefined>()
    .returns<ApplicationAudienceOptions>(),
  updateCatalogApplication: operation('PATCH /api/enterprise/application-catalog/applications/:settingsKey')
    .takes<CatalogApplicationSettings>()
    .returns<{ application: CatalogApplication }>(),
  createCatalogCustomApplication: operation('POST /api/enterprise/application-catalog/custom-applications')
    .takes<CatalogCustomApplication>()
    .keyed()
    .returns<{ application: CatalogApplication }>(),
  updateCatalogCustomApplication: operation('PATCH /api/enterprise/application-catalog/custom-applications/:appKey')
    .takes<CatalogCustomApplication>()
    .returns<{ application: CatalogApplication }>(),
  deleteCatalogCustomApplication: operation('DELETE /api/enterprise/application-catalog/custom-applications/:appKey')
    .takes<undefined>()
    .returns<object>(),
  resolveCatalogCustomApplicationUrl: operation(
    'POST /api/enterprise/application-catalog/custom-applications/:appKey/url',
    (appKey: string, requestedUrl?: string) => ({ path: { appKey }, body: { requestedUrl } }),
  )
    .unkeyed()
    .returns<NavTarget>(),
  createApplicationCategory: operation('POST /api/enterprise/application-catalog/categories')
    .takes<ApplicationCategoryFields>()
    .keyed()
    .returns<{ category: ApplicationCategory }>(),
  updateApplicationCategory: operation('PATCH /api/enterprise/application-catalog/categories/:categoryKey')
    .takes<ApplicationCategoryFields>()
    .returns<{ category: ApplicationCategory }>(),
  deleteApplicationCategory: operation('DELETE /api/enterprise/application-catalog/categories/:categoryKey')
    .takes<undefined>()
    .returns<object>(),
};
