/*
 * Replaces the current document's title and body with a heading, a sentence chosen by the error
 * code, and the address beside the raw code.
 */
import { failureTitle } from '../../common/browser/address';

const reasons: Record<string, string> = {
  ERR_NAME_NOT_RESOLVED: '找不到这个网站，请检查网址',
  ERR_INTERNET_DISCONNECTED: '电脑没有连接网络',
  ERR_CONNECTION_REFUSED: '网站拒绝了连接',
  ERR_CONNECTION_TIMED_OUT: '网站没有响应',
  ERR_TIMED_OUT: '网站没有响应',
  CRASHED: '应用页面反复崩溃，已停止打开。刷新后会再试一次',
};
const font = '"PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif';

/** Shows the reason for a failed load, or for a page that keeps crashing, in the blank page. */
export default function showLoadFailure({ url, reason }: { url: string; reason: string }) {
  // Matters only for codes missing from `reasons`: ERR_CERT_DATE_INVALID gets the certificate
  // sentence, other unknown codes the general one.
  const isUnsafe = /CERT|SSL/.test(reason);
  // The reason must stay the first `p`: `whyNothingIsFound` recognises this page by its title and
  // quotes that paragraph.
  const lines = [
    ['h1', failureTitle, 'font-size: 22px; margin: 0 0 8px'],
    ['p', reasons[reason] ?? (isUnsafe ? '网站的安全证书有问题，连接不安全' : '网页加载失败'), 'margin: 0'],
    ['p', `${url} · ${reason}`, 'margin: 16px 0 0; color: #6b7280; font-size: 13px; overflow-wrap: anywhere'],
  ];
  document.title = failureTitle;
  document.body.style.cssText = `font: 15px/1.7 ${font}; color: #1f2328; background: #fff; max-width: 560px; margin: 18vh auto 0; padding: 0 24px`;
  document.body.replaceChildren(
    ...lines.map(([tag, text, style]) => {
      const line = document.createElement(tag);
      // Set as text, so markup in the address is shown, not parsed.
      line.textContent = text;
      line.style.cssText = style;
      return line;
    }),
  );
}
