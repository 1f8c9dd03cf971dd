import asksForSignIn from './asksForSignIn';
import { failureTitle } from './showLoadFailure';

/** What a person sees at once when a page lacks everything that was expected on it; empty for an ordinary page. */
export default function whyNothingIsFound(): string {
  if (document.title === failureTitle) return `网页没有打开，${document.querySelector('p')?.textContent}`;
  return asksForSignIn() ? '当前网页需要登录' : '';
}
