/*
 * Answers the model's questions about the bound project from the platform's server, without
 * changing anything there. The tools share one path: check the server settings, tidy the input,
 * then let `askServer` make the request with a time limit and a failure text. The project comes
 * from the settings, never from the model's input.
 */
import { OPENAPI_AI_GUIDANCE, platformConfigurationGuidance } from './guidance';
import { type CodeTool, need, oneOf, serverSettings, text } from './tool';

/**
 * The order matters: `oneOf` falls back to the first entry, so an unknown or missing action means
 * 'list'.
 */
const openApiActions = ['list', 'get_documentation', 'get_integration'] as const;

export const platformTools: CodeTool[] = [
  {
    name: 'query_release_history',
    description: '查询当前应用的正式发布历史：版本、线上地址、失败原因和浏览器公开访问状态（publicAccess）。只读，不能申请或撤回公开访问。',
    properties: { limit: { type: 'integer', minimum: 1, maximum: 50 }, includeErrors: { type: 'boolean' } },
    enabled: { by: settings => settings.releaseHistoryEnabled, refusal: '当前编程助手未开启发布历史查询工具' },
    async run({ limit, includeErrors }, { settings, askServer }) {
      need(settings, serverSettings, '当前应用的发布查询能力未完成配置');
      const requested = limit === undefined ? Number.NaN : Number(limit);
      // Truncates first and then clamps to 1 through 50: 7.9 gives 7 and 0 gives 1. Anything that
      // is not a finite number gives 20.
      const count = Number.isFinite(requested) ? Math.min(50, Math.max(1, Math.trunc(requested))) : 20;
      // Errors are left out only for a literal `false`; a missing value or the text 'false' keeps
      // them.
      const history = await askServer('releases', {
        query: { limit: String(count), includeErrors: String(includeErrors !== false) },
        limitMs: 15_000,
        failure: '查询发布历史失败',
      });
      // Searching the serialized history finds the setting's name at any depth, including inside a
      // failure message.
      return JSON.stringify(history).includes('CODE_RUNTIME_PUBLIC_BASE_URL') ? { ...history, platformConfigurationGuidance } : history;
    },
  },
  {
    name: 'query_template_submissions',
    description: '查询当前应用的模板投稿历史、审核进度和驳回原因。',
    enabled: { by: settings => settings.templateHistoryEnabled, refusal: '当前企业未开通模板投稿能力' },
    run(_input, { settings, askServer }) {
      need(settings, serverSettings, '当前应用的模板审核查询能力未完成配置');
      return askServer('template-submissions', { limitMs: 10_000, failure: '查询模板审核结果失败' });
    },
  },
  {
    name: 'query_project_openapi',
    description:
      '查询平台向当前应用开放的能力和实时授权（list）、一项能力的完整接口文档（get_documentation，需要 specId）或接入配置（get_integration）。',
    properties: { action: { type: 'string', enum: [...openApiActions] }, specId: { type: 'string' } },
    async run(input, { settings, askServer }) {
      need(settings, serverSettings, '当前应用的 OpenAPI 查询能力未完成配置');
      const action = oneOf(openApiActions, input.action);
      const specId = text(input.specId).trim();
      const wantsDocument = action === 'get_documentation';
      if (wantsDocument && !specId) throw new Error('查询完整文档时必须提供 specId');
      // An empty `specId` spreads to nothing, so the query then has no such parameter.
      const context = await askServer('openapi-context', {
        query: { ...(specId && { specId }), ...(wantsDocument && { includeDocument: '1' }) },
        limitMs: 15_000,
        failure: '查询应用 OpenAPI 失败',
      });
      const { project, application, integration } = context;
      // The integration answer omits the other fields of the context. The guidance comes last and
      // would replace a field of the same name.
      return { ...(action === 'get_integration' ? { project, application, integration } : context), aiGuidance: OPENAPI_AI_GUIDANCE };
    },
  },
];
