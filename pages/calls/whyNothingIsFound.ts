import { failureTitle } from '../../common/browser/address';
import signInSigns from './signInSigns';

/**
 * The obvious reason why a page has none of the expected elements, with the site's error status if that is it; null for an ordinary page. A page
 * with a longer text than `maxSignInLength` is no sign-in page: many sites invite their visitors to sign in at the top.
 */
export default function whyNothingIsFound(
  maxSignInLength?: number | null,
): { sentence: string; status?: number; signIn?: ReturnType<typeof signInSigns> } | null {
  if (document.title === failureTitle) return { sentence: `网页没有打开，${document.querySelector('p')?.textContent}` };
  const [navigation] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[];
  const status = navigation?.responseStatus ?? 0;
  if (status >= 400) return { sentence: `网站返回了错误 ${status}`, status };
  const isShort = !maxSignInLength || (document.body?.innerText ?? '').length <= maxSignInLength;
  const signIn = isShort ? signInSigns() : null;
  return signIn && { sentence: '当前网页需要登录', signIn };
}
