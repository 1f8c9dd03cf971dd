/*
 * Gives the interface its calls for browser skills, their sharing, run plans and run history, all
 * on one client built from the shared endpoint table. Each request goes through withFallbackError,
 * so a failure arrives as an error with a readable text and, if the server answered, its status.
 * On success the methods unwrap the answer and fill in missing lists, which spares callers these
 * checks. Input and answers that the code refuses by itself raise plain errors outside that
 * wrapper and keep their own text.
 */
import { type BrowserSkillChanges, type BrowserSkillShares, browserAgentTable } from '../../../common/api/browser';
import type { RequestKey } from '../../../common/api/requestKey';
import type { Recording } from '../../../common/recording';
import type { PackagedSkill } from '../../../common/skill/skillPackage';
import { createClient } from './client';
import { standard } from './clients';
import { ApiError, failureText } from './request';

export * from '../../../common/api/browser';

/** A failed request of the automation service. `status` is missing when the server was not reached. */
class BrowserAgentHttpError extends Error {
  constructor(
    message: string,
    readonly status?: number,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** Wraps an operation so that it fails with the server's message or, if there is none, with `fallback`. */
function withFallbackError<Args extends unknown[], Answer>(fallback: string, request: (...args: Args) => Promise<Answer>) {
  // Whatever the wrapped function does with the answer is covered too: if reading `.skill` throws,
  // the caller gets `fallback` instead of a TypeError.
  return async (...args: Args): Promise<Answer> => {
    try {
      // The await is needed; a promise returned without it would reject outside this try block.
      return await request(...args);
    } catch (error) {
      // Anything but an ApiError carries no server message, so the user sees `fallback` and the
      // original is kept as the cause.
      if (!(error instanceof ApiError)) throw new BrowserAgentHttpError(fallback, undefined, { cause: error });
      // `failureText({}, status)` is the text for an answer without a message. If the error has
      // just that text, the server explained nothing and `fallback` says more.
      throw new BrowserAgentHttpError(error.message === failureText({}, error.status) ? fallback : error.message, error.status);
    }
  };
}

const client = createClient(browserAgentTable, standard);
type ArgsOf<Name extends keyof typeof client> = Parameters<(typeof client)[Name]>;

/** Completes a site address typed by the user; throws a user-facing error if it is invalid. */
export function normalizeSiteUrl(typed: string): string {
  const text = typed.trim();
  if (!text) throw new Error('请输入要打开的网站地址');
  const url = URL.parse(/^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`);
  if (!url) throw new Error('请输入有效的网站地址');
  if (!/^https?:$/.test(url.protocol) || !url.host) throw new Error('网站地址仅支持 HTTP 或 HTTPS');
  return url.href;
}

/** Skills, their sharing, their plans and their runs. */
export const automationApi = {
  listBrowserSkills: withFallbackError('获取技能列表失败', async (...args: ArgsOf<'listBrowserSkills'>) => {
    // The defaults replace only undefined fields; everything else in the answer is passed on as it
    // came.
    const { skills = [], page = 1, ...rest } = await client.listBrowserSkills(...args);
    return { ...rest, skills, page };
  }),
  getBrowserSkill: withFallbackError(
    '获取技能失败',
    async (...args: ArgsOf<'getBrowserSkill'>) => (await client.getBrowserSkill(...args)).skill,
  ),
  getBrowserSkillByName: withFallbackError('获取技能失败', async (name: string) => (await client.getBrowserSkillByName(name)).skill),
  updateBrowserSkill: withFallbackError(
    '保存技能失败',
    async (id: string, changes: BrowserSkillChanges) => (await client.updateBrowserSkill(id, changes)).skill,
  ),
  deleteBrowserSkill: withFallbackError('删除技能失败', client.deleteBrowserSkill),
  importBrowserSkill: withFallbackError(
    '导入技能失败',
    async (skill: PackagedSkill, requestKey: RequestKey) => (await client.importBrowserSkill(skill, requestKey)).skill,
  ),
  listBrowserSkillVersions: withFallbackError('获取版本历史失败', async (...args: ArgsOf<'listBrowserSkillVersions'>) => {
    const { versions = [], page = 1, hasMore } = await client.listBrowserSkillVersions(...args);
    return { versions, page, hasMore };
  }),

  /** Only a response that identifies the stored skill counts as success. */
  async saveBrowserRecording(content: Recording, requestKey: RequestKey) {
    const answer = await withFallbackError('保存网页录制失败', client.saveBrowserRecording)({ content }, requestKey);
    // Both the recording's key and the skill's id must be present; an answer without either of
    // them is treated as a failure even though the request succeeded.
    if (answer.recordingKey && answer.skill?.id) return answer;
    throw new Error('保存网页录制失败：服务端未返回已保存技能');
  },

  /** A skill that only opens a site, to be built in the editor. */
  async createManualBrowserSkill(typedName: string, siteText: string, requestKey: RequestKey) {
    // Runs before anything is sent, so an invalid address fails with the message of
    // normalizeSiteUrl and creates nothing.
    const [name, url] = [typedName.trim(), normalizeSiteUrl(siteText)];
    const step = { id: `step-${Date.now()}-1`, action: 'navigate', intent: '打开网页', enabled: true, failurePolicy: 'stop', url };
    // The skill's definition travels as a JSON string inside the request, with the single
    // navigation step as its whole content.
    const spec = JSON.stringify({ meta: { name, source: 'manual' }, params: {}, steps: [step] });
    // `siteOrigin` keeps scheme, host and port only, while the step above opens the full address
    // with its path.
    const about = { name, description: '手动创建的网页自动化技能', triggers: name, siteOrigin: new URL(url).origin, spec };
    const create = withFallbackError('创建技能失败', client.createBrowserSkill);
    return (await create({ ...about, createOnly: true, allowDuplicateName: true }, requestKey)).skill;
  },

  getBrowserSkillShares: withFallbackError('获取共享状态失败', async (id: string): Promise<BrowserSkillShares> => {
    const { mode, departmentIds = [], memberIds = [], departments = [], members = [] } = await client.getBrowserSkillShares(id);
    // A missing or unknown mode is read as private, the narrowest of the four; the lists are
    // passed on in either case.
    const isKnown = mode === 'enterprise' || mode === 'department' || mode === 'member';
    return { mode: isKnown ? mode : 'private', departmentIds, memberIds, departments, members };
  }),
  saveBrowserSkillShares: withFallbackError('保存共享范围失败', client.saveBrowserSkillShares),

  listServerRunPlans: withFallbackError('获取执行方案失败', async (id: string) => (await client.listServerRunPlans(id)).plans ?? []),
  saveServerRunPlan: withFallbackError('暂时无法连接服务器', client.saveServerRunPlan),
  deleteServerRunPlan: withFallbackError('暂时无法连接服务器', client.deleteServerRunPlan),

  reportBrowserSkillRun: withFallbackError('上报执行结果失败', client.reportBrowserSkillRun),
  listBrowserSkillRuns: withFallbackError('获取执行历史失败', async (query: { page?: number; pageSize?: number } = {}) => {
    const { runs = [], running = [], hasMore, page } = await client.listBrowserSkillRuns(query);
    // The server's page may be a number or a numeric string. If it is missing, the requested page
    // counts: a query for page 3 answered without a page gives 3, and an empty query gives 1.
    return { runs, running, hasMore, page: Number(page) || query.page || 1 };
  }),
};
export type AutomationApi = typeof automationApi;
