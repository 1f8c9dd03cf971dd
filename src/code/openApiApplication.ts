/** The details of an application's platform API access that the model may see. It never includes a key. */
export type OpenApiApplication = NonNullable<ReturnType<typeof readOpenApiApplication>>;

/**
 * Turns null and undefined into an empty text and cuts longer values, so 90 characters with a
 * limit of 80 lose the last 10.
 */
const text = (value: unknown, length: number) => String(value ?? '').slice(0, length);

/**
 * Builds the result field by field, so an unexpected entry of the input, such as a key, is not
 * copied. Returns undefined for anything but a plain object.
 */
export function readOpenApiApplication(given: unknown) {
  if (!given || typeof given !== 'object' || Array.isArray(given)) return undefined;
  const { appId, keyConfigured, specIds, aiAssistantToolPath, ...rest } = given as Record<string, unknown>;
  // An empty path becomes '/mcp' here; below, one without a leading slash does too.
  const path = text(aiAssistantToolPath || '/mcp', 255);
  return {
    appId: text(appId, 80),
    gatewayPath: '/openapi/v1',
    appIdHeader: 'X-QIWU-App-Id',
    authorizationScheme: 'Bearer',
    apiKeyEnvironmentVariable: 'QIWU_API_KEY',
    keyConfigured: keyConfigured === true,
    managedCredentialConfigured: rest.managedCredentialConfigured === true,
    managedCredentialScope: rest.managedCredentialScope === 'hosted_service_runtime' ? 'hosted_service_runtime' : 'none',
    specIds: (Array.isArray(specIds) ? specIds : []).slice(0, 200).map(id => text(id, 80)),
    aiAssistantToolEnabled: rest.aiAssistantToolEnabled === true,
    aiAssistantToolPath: path.startsWith('/') ? path : '/mcp',
    toolProtocol: 'mcp-streamable-http',
    toolSecretEnvironmentVariable: 'QIWU_TOOL_SECRET',
  };
}
