import { type Area, Refusal } from '../../kit';

/** The requests that an application's preview makes during development, authorized by its development session token. */
export const preview: Area = kit => {
  const development = '/api/code-runtime/development';
  const check = (token: string) => {
    if (!token) throw new Refusal(401, '开发会话已失效');
  };
  kit.on(`POST ${development}/heartbeat`, ({ token }) => {
    check(token);
    return { ok: true };
  });
  // This server has no platform sign-in for applications, so the target address is returned unchanged.
  kit.on(`POST ${development}/preview-login-url`, ({ token, body }) => {
    check(token);
    return { url: body?.targetUrl };
  });
};
