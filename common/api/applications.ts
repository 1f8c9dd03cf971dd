import { operation, type PageQuery, trimmed, unlessAll } from './contract';

/** The desktop menu, the team's application catalog, the marketplace and the developer center. */
export const applicationsTable = {
  getDesktopNav: operation('GET /api/enterprise/desktop-nav'),
  updateDesktopNav: operation('PUT /api/enterprise/desktop-nav', (items: unknown[], order: string[], hiddenBuiltinKeys: string[]) => ({
    body: { items, order, hiddenBuiltinKeys },
  })),
  resolveDesktopNavTarget: operation('POST /api/enterprise/desktop-nav/items/:itemId/target'),

  listApplications: operation('GET /api/enterprise/ai-apps'),
  recordApplicationUsage: operation('POST /api/enterprise/ai-apps/:appKey/usage'),
  getAiApplicationConfig: operation('GET /api/enterprise/ai-apps/config'),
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
