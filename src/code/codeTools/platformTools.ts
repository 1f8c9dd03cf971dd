/*
 * Lets the model look up what the platform knows about the current application: its releases, its
 * template submissions and the capabilities open to it. The tools only read, and they share one
 * path: check the settings, ask the server within a time limit, and return the answer. Two of them
 * add instructions from guidance.ts, one when the history mentions a certain setting, the other in
 * every answer.
 */
import { z } from 'zod';
import { choice, codeTool, lenient, need, optionalText, serverSettings } from './codeTool';
import { OPENAPI_AI_GUIDANCE, platformConfigurationGuidance } from './guidance';

const [maxReleases, usualReleases] = [50, 20];

/**
 * Turns whatever the model sent as a limit into a usable one: "7.9" becomes 7, 0 becomes 1, 500
 * becomes 50 and "abc" becomes 20. A missing value or null is turned into NaN first, because
 * Number(null) is 0 and would end up as 1 instead of 20.
 */
function toReleaseCount(given: unknown) {
  const count = Number(given ?? Number.NaN);
  return Number.isFinite(count) ? Math.min(maxReleases, Math.max(1, Math.trunc(count))) : usualReleases;
}

export const platformTools = [
  codeTool({
    name: 'query_release_history',
    description: '查询当前应用的正式发布历史：版本、线上地址、失败原因和浏览器公开访问状态（publicAccess）。只读，不能申请或撤回公开访问。',
    input: {
      limit: lenient(z.number().int().min(1).max(maxReleases).optional(), toReleaseCount),
      includeErrors: lenient(z.boolean().optional(), () => true),
    },
    enabled: { by: settings => settings.releaseHistoryEnabled, refusal: '当前编程助手未开启发布历史查询工具' },
    async run({ limit = usualReleases, includeErrors = true }, { settings, askServer }) {
      need(settings, serverSettings, '当前应用的发布查询能力未完成配置');
      const history = await askServer('releases', {
        query: { limit: String(limit), includeErrors: String(includeErrors) },
        limitMs: 15_000,
        failure: '查询发布历史失败',
      });
      // The whole history is searched as text because the setting's name may stand in any field at
      // any depth, for instance in a failure reason.
      return JSON.stringify(history).includes('CODE_RUNTIME_PUBLIC_BASE_URL') ? { ...history, platformConfigurationGuidance } : history;
    },
  }),
  codeTool({
    name: 'query_template_submissions',
    description: '查询当前应用的模板投稿历史、审核进度和驳回原因。',
    input: {},
    enabled: { by: settings => settings.templateHistoryEnabled, refusal: '当前企业未开通模板投稿能力' },
    run(_input, { settings, askServer }) {
      need(settings, serverSettings, '当前应用的模板审核查询能力未完成配置');
      return askServer('template-submissions', { limitMs: 10_000, failure: '查询模板审核结果失败' });
    },
  }),
  codeTool({
    name: 'query_project_openapi',
    description:
      '查询平台向当前应用开放的能力和实时授权（list）、一项能力的完整接口文档（get_documentation，需要 specId）或接入配置（get_integration）。',
    input: { action: choice(['list', 'get_documentation', 'get_integration']), specId: optionalText() },
    async run({ action, specId: given }, { settings, askServer }) {
      need(settings, serverSettings, '当前应用的 OpenAPI 查询能力未完成配置');
      const specId = given.trim();
      const wantsDocument = action === 'get_documentation';
      if (wantsDocument && !specId) throw new Error('查询完整文档时必须提供 specId');
      // Spreading an empty string or false adds no field, so the query names specId only if there
      // is one, and asks for the document only when it is wanted.
      const context = await askServer('openapi-context', {
        query: { ...(specId && { specId }), ...(wantsDocument && { includeDocument: '1' }) },
        limitMs: 15_000,
        failure: '查询应用 OpenAPI 失败',
      });
      const { project, application, integration } = context;
      // For the integration, the answer is cut down to three fields; the other actions return the
      // whole context.
      return { ...(action === 'get_integration' ? { project, application, integration } : context), aiGuidance: OPENAPI_AI_GUIDANCE };
    },
  }),
];
