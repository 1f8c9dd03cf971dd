import { failureTitle } from '../../common/browser/address';
import asksForSignIn from './asksForSignIn';

/** The obvious reason why a page has none of the expected elements; empty for an ordinary page. */
export default function whyNothingIsFound(): string {
  if (document.title === failureTitle) return `网页没有打开，${document.querySelector('p')?.textContent}`;
  return asksForSignIn() ? '当前网页需要登录' : '';
}
