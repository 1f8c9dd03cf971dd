import { randomBytes } from 'node:crypto';
import { type Area, html, Refusal } from '../../kit';
import { perServer } from '../../perServer';

/** The development sessions, shared by the areas that create and check them. */
export const developmentSessions = perServer(() => {
  const tokens = new Map<string, string>();
  const ended = new Set<string>();
  return {
    /** A member keeps one session for each project until it ends. */
    of(projectId: string, userId: string) {
      const key = `${userId}/${projectId}`;
      const token = tokens.get(key) ?? randomBytes(24).toString('base64url');
      tokens.set(key, token);
      return { token, appId: `app-${projectId}` };
    },
    hasEnded: (token: string) => ended.has(token),
    endAll() {
      const count = tokens.size;
      for (const token of tokens.values()) ended.add(token);
      tokens.clear();
      return count;
    },
  };
});

/** The requests that an application's preview makes during development, authorized by its development session token. */
export const preview: Area = kit => {
  const sessions = developmentSessions(kit);
  let hasApiKey = true;
  const development = '/api/code-runtime/development';
  const check = (token: string) => {
    if (!token || sessions.hasEnded(token)) throw new Refusal(401, '开发会话已失效');
  };
  kit.on(`POST ${development}/heartbeat`, ({ token }) => {
    check(token);
    return { ok: true };
  });
  // This server has no platform sign-in for applications, so the target address is returned unchanged.
  kit.on(`POST ${development}/preview-login-url`, ({ token, body }) => {
    check(token);
    if (!hasApiKey) throw new Refusal(403, '当前应用尚未签发有效 API Key，请联系企业管理员开通', 'APPLICATION_API_KEY_REQUIRED');
    return { url: body?.targetUrl };
  });

  kit.operator.section(
    '应用预览',
    () => html`<form method="post" action="/operator/preview/end-sessions"><button class="quiet">结束所有开发会话</button></form>
<form method="post" action="/operator/preview/api-key"><button class="quiet">${hasApiKey ? '收回应用的 API Key' : '签发应用的 API Key'}</button></form>`,
  );
  kit.operator.action('preview/end-sessions', () => `已结束 ${sessions.endAll()} 个开发会话`);
  kit.operator.action('preview/api-key', () => {
    hasApiKey = !hasApiKey;
    return hasApiKey ? '预览可以自动登录' : '预览不能自动登录：应用没有 API Key';
  });
};
