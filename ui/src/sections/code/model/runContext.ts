/*
 * Prepares what a coding run is told about its surroundings: the assistant's settings, the
 * interfaces and domains it may use, and how the application calls the open API. The functions map
 * stored records to plain objects and leave out what is disabled or not granted. Where credentials
 * matter, the output has flags and names of environment variables instead of the secrets.
 */
import type { ApiApplication } from '../../../../../common/api/apps';
import type { CodeAllowedDomain, CodeApiGroup, CodeAssistantProfile } from '../../../../../common/api/code';

/**
 * The spec with this id gets a direct transport and a server-side credential mode in
 * toApiManifest; the others go through the runtime gateway.
 */
const directApiId = 'builtin-openapi-core-v1';

export const defaultProfile: CodeAssistantProfile = {
  id: 'system-code-assistant',
  name: '梧宝编程助手',
  avatarUrl: import.meta.env.VITE_CODE_ASSISTANT_AVATAR_URL ?? '',
  instructions: '',
  maxTurns: 40,
};

/**
 * A configured profile replaces the current one as a whole, and fields it lacks come from the
 * defaults. With a current maxTurns of 80 and a configuration of just a name, the result is 40.
 * The avatar alone falls back to the current profile first, also when it is empty.
 */
export const mergeProfile = (current: CodeAssistantProfile, configured?: Partial<CodeAssistantProfile>): CodeAssistantProfile => ({
  ...defaultProfile,
  ...(configured ?? current),
  avatarUrl: configured?.avatarUrl || current.avatarUrl || defaultProfile.avatarUrl,
});

/**
 * The three switches count as on unless they are explicitly false, so a profile saved without them
 * has them enabled.
 */
export const profileSettings = (profile: CodeAssistantProfile) => ({
  maxTurns: profile.maxTurns,
  instructions: profile.instructions,
  modelId: profile.modelId,
  mediaUnderstandingEnabled: profile.mediaUnderstandingEnabled !== false,
  releaseHistoryToolEnabled: profile.releaseHistoryToolEnabled !== false,
  publishProjectToolEnabled: profile.publishProjectToolEnabled !== false,
});

/** The interfaces that the assistant may build on. Of the platform's own, only those granted to the application. */
export function toApiManifest(groups: CodeApiGroup[], application?: ApiApplication) {
  // Without an application, the optional chain gives undefined and the platform's specs are all
  // left out. Platform entries are identified by specId, while the others carry their baseUrl and
  // are marked as documentation only.
  return groups.flatMap(({ name, scope, dataClassification, egressPolicy, specs }) =>
    specs
      .filter(spec => spec.isEnabled && (scope !== 'platform' || application?.specIds.includes(spec.id)))
      .map(spec => ({
        group: name,
        scope,
        dataClassification,
        egressPolicy,
        api: spec.name,
        ...(scope === 'platform' ? { specId: spec.id } : { baseUrl: spec.baseUrl, documentationOnly: true }),
        transport: spec.id === directApiId ? 'direct_openapi' : 'platform_runtime_gateway',
        credentialMode: spec.id === directApiId ? 'platform_managed_server_secret' : 'platform_runtime_session',
        billable: spec.isBillable,
        operations: spec.operations.map(({ operationId, method, path, summary }) => ({ operationId, method, path, summary })),
      })),
  );
}

/**
 * Passes on whether a credential exists, under a name that says who manages it.
 */
export const toAllowedDomains = (domains: CodeAllowedDomain[]) =>
  domains
    .filter(({ isEnabled }) => isEnabled)
    .map(({ hostname, includeSubdomains, allowEnterpriseData, hasCredential }) => ({
      hostname,
      includeSubdomains,
      allowEnterpriseData,
      credentialManagedByPlatform: hasCredential,
    }));

/**
 * One key must be both active and managed; an active unmanaged key beside a revoked managed one
 * gives false.
 */
export const hasManagedKey = (application?: ApiApplication) =>
  application?.keys.some(({ status, managed }) => status === 'active' && managed) ?? false;

/** How the application calls the platform's open API. It never carries a key. */
export const toExternalApiApplication = (application: ApiApplication) => ({
  appId: application.appId,
  gatewayPath: '/openapi/v1',
  appIdHeader: 'X-QIWU-App-Id',
  authorizationScheme: 'Bearer',
  apiKeyEnvironmentVariable: 'QIWU_API_KEY',
  keyConfigured: hasManagedKey(application),
  managedCredentialConfigured: true,
  managedCredentialScope: 'hosted_service_runtime',
  specIds: application.specIds,
  aiAssistantToolEnabled: application.aiAssistantTool.enabled,
  aiAssistantToolPath: application.aiAssistantTool.path,
  toolProtocol: 'mcp-streamable-http',
  toolSecretEnvironmentVariable: 'QIWU_TOOL_SECRET',
});
