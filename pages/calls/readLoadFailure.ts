/** The reason that the error page of a failed load shows; null in any other page. */
export default function readLoadFailure(): string | null {
  if (location.protocol !== 'chrome-error:') return null;
  const [reason, address] = Array.from(document.querySelectorAll('p'), ({ textContent }) => textContent);
  return reason ? `${reason}（${address}）` : '网页加载失败';
}
