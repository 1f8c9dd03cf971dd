const minuteMs = 60_000;
const hourMs = 60 * minuteMs;
const dayMs = 24 * hourMs;

/** How long ago, or the date once a day has passed. */
export function relativeNoticeTime(at: number, now = Date.now()): string {
  const past = now - at;
  if (past < minuteMs) return '刚刚';
  if (past < hourMs) return `${Math.floor(past / minuteMs)} 分钟前`;
  if (past < dayMs) return `${Math.floor(past / hourMs)} 小时前`;
  return new Date(at).toLocaleString('zh-CN', { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' });
}
