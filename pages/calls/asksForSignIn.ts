import hasPasswordField from './hasPasswordField';

const phrases = ['请先登录', '登录已过期', '登录已失效', '重新登录', '扫码登录', '未登录'];

/** Whether a page wants its visitor to sign in. */
export default function asksForSignIn(): boolean {
  if (hasPasswordField()) return true;
  const text = (document.body?.innerText ?? '').slice(0, 2000);
  return phrases.some(phrase => text.includes(phrase));
}
