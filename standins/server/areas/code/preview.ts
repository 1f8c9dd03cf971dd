import { type Area, Refusal } from '../../kit';

/** What the preview of an application asks while it is developed, with the token of its development session. */
export const preview: Area = kit => {
  const development = '/api/code-runtime/development';
  const check = (token: string) => {
    if (!token) throw new Refusal(401, '开发会话已失效');
  };
  kit.on(`POST ${development}/heartbeat`, ({ token }) => {
    check(token);
    return { ok: true };
  });
  // Applications have no sign-in of the platform here: the page itself is the address that needs none.
  kit.on(`POST ${development}/preview-login-url`, ({ token, body }) => {
    check(token);
    return { url: body?.targetUrl };
  });
};
