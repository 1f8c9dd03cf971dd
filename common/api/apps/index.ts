import { operation, type PageQuery, trimmed, unlessAll } from '../contract';

export interface HideRegionSelection {
  selector: string;
  note: string;
}

/** An entry that a team adds to the menu of its desktops. */
export interface DesktopNavItem {
  id: string;
  name: string;
  iconKey: string;
  iconUrl: string;
  targetType?: 'url' | 'application';
  url: string;
  applicationKey: string;
  hideBrowserChrome: boolean;
  hideSiteNav: boolean;
  /** Without any, the regions are found automatically. */
  hideRules: HideRegionSelection[];
  ssoProvider: '' | 'dudarez' | 'qiwu';
  ssoClientId: string;
  enabled: boolean;
}

export interface DesktopNav {
  items: DesktopNavItem[];
  /** Menu keys: `builtin:` and a section's id, or `custom:` and an item's id. */
  order: string[];
  hiddenBuiltinKeys: string[];
}

export interface DesktopNavConfig extends DesktopNav {
  canEdit: boolean;
  ssoAvailable: boolean;
  qiwuSsoAvailable?: boolean;
  maxItems?: number;
}

/** Where a web entry leads, with the sign-on applied when there is one. */
export interface NavTarget {
  url: string;
  hideSiteNav: boolean;
  hideRules: HideRegionSelection[];
  ssoFallback?: { message: string; requestId: string };
}

/** The desktop menu, the team's application catalog, the marketplace and the developer center. */
export const applicationsTable = {
  getDesktopNav: operation('GET /api/enterprise/desktop-nav').takes<undefined>().returns<DesktopNavConfig>(),
  updateDesktopNav: operation(
    'PUT /api/enterprise/desktop-nav',
    (items: DesktopNavItem[], order: string[], hiddenBuiltinKeys: string[]) => ({
      body: { items, order, hiddenBuiltinKeys },
    }),
  ).returns<DesktopNav>(),
  resolveDesktopNavTarget: operation('POST /api/enterprise/desktop-nav/items/:itemId/target').takes<undefined>().returns<NavTarget>(),

  listApplications: operation('GET /api/enterprise/ai-apps'),
  recordApplicationUsage: operation('POST /api/enterprise/ai-apps/:appKey/usage'),
  getAiApplicationConfig: operation('GET /api/enterprise/ai-apps/config')
    .takes<undefined>()
    .returns<{ config: { applicationMarketplaceEnabled: boolean } }>(),
  getApplicationCatalog: operation('GET /api/enterprise/application-catalog'),
  getApplicationAudienceOptions: operation('GET /api/enterprise/application-catalog/audience-options'),
  updateCatalogApplication: operation('PATCH /api/enterprise/application-catalog/applications/:settingsKey'),
  createCatalogCustomApplication: operation('POST /api/enterprise/application-catalog/custom-applications'),
  updateCatalogCustomApplication: operation('PATCH /api/enterprise/application-catalog/custom-applications/:appKey'),
  deleteCatalogCustomApplication: operation('DELETE /api/enterprise/application-catalog/custom-applications/:appKey'),
  resolveCatalogCustomApplicationUrl: operation(
    'POST /api/enterprise/application-catalog/custom-applications/:appKey/url',
    (appKey: string, requestedUrl?: string) => ({ path: { appKey }, body: { requestedUrl } }),
  ),
  createApplicationCategory: operation('POST /api/enterprise/application-catalog/categories'),
  updateApplicationCategory: operation('PATCH /api/enterprise/application-catalog/categories/:categoryKey'),
  deleteApplicationCategory: operation('DELETE /api/enterprise/application-catalog/categories/:categoryKey'),

  listSaasMarketplaceApplications: operation(
    'GET /api/enterprise/ai-apps/marketplace',
    ({ search, category, appId, page, pageSize }: PageQuery & { search?: string; category?: string; appId?: string } = {}) => ({
      query: { search: trimmed(search), category: trimmed(category), appId: trimmed(appId), page, pageSize },
    }),
  ),
  installSaasMarketplaceApplication: operation(
    'POST /api/enterprise/ai-apps/marketplace/:listingId/install',
    (listingId: string, manifestHash: string) => ({ path: { listingId }, body: { manifestHash } }),
  ),
  resolveSaasShareCode: operation('POST /api/enterprise/saas-apps/share-codes/resolve', (code: string) => ({ body: { code } })),
  installSaasApplication: operation('POST /api/enterprise/saas-apps/install', (code: string, manifestHash: string) => ({
    body: { code, manifestHash },
  })),
  upgradeSaasApplication: operation(
    'POST /api/enterprise/saas-apps/:id/upgrade',
    (id: string, versionId: string, manifestHash: string) => ({ path: { id }, body: { versionId, manifestHash } }),
  ),
  updateSaasApplicationLifecycle: operation('POST /api/enterprise/saas-apps/:id/lifecycle', (id: string, action: string) => ({
    path: { id },
    body: { action },
  })),
  createSaasRuntimeSession: operation('POST /api/enterprise/saas-apps/:id/runtime-session', (id: string, url?: string) => ({
    path: { id },
    body: { url },
  })),
  startSaasDeployment: operation('POST /api/enterprise/saas-apps/:id/deployment'),
  getSaasDeploymentState: operation('GET /api/enterprise/saas-apps/:id/deployment'),

  listDeveloperSaasApplications: operation(
    'GET /api/enterprise/developer/saas-apps',
    ({
      appId,
      page,
      pageSize,
      status,
      scope,
      search,
    }: PageQuery & { appId?: string; status?: string; scope?: string; search?: string }) => ({
      query: { appId, page, pageSize, status: unlessAll(status), scope: unlessAll(scope), search: trimmed(search) },
    }),
  ),
  getDeveloperSaasAnalytics: operation(
    'GET /api/enterprise/developer/saas-analytics',
    ({
      appId,
      startAt,
      endBefore,
      enterpriseSearch,
      page,
      pageSize,
    }: PageQuery & { appId?: string; startAt?: string; endBefore?: string; enterpriseSearch?: string }) => ({
      query: { appId, startAt, endBefore, enterpriseSearch: trimmed(enterpriseSearch), page, pageSize },
    }),
  ),
  getDeveloperIdentity: operation('GET /api/enterprise/developer/identity'),
  submitDeveloperVerification: operation('POST /api/enterprise/developer/verification'),
  publishSaasApplicationVersion: operation('POST /api/enterprise/developer/saas-apps/versions'),
  listDeveloperSaasMarketplaceCategories: operation('GET /api/enterprise/developer/marketplace-categories'),
  submitSaasMarketplaceVersion: operation('POST /api/enterprise/developer/saas-apps/:applicationId/marketplace-versions'),
  listDeveloperCapabilities: operation('GET /api/enterprise/developer/capabilities'),

  listApiApplications: operation('GET /api/enterprise/api-applications'),
  listApiApplicationCapabilities: operation('GET /api/enterprise/api-applications/capabilities'),
  updateApiApplication: operation('PATCH /api/enterprise/api-applications/:id'),
};
