type Instant = string | number | Date | null | undefined;

const shanghaiOptions = {
  timeZone: 'Asia/Shanghai',
  hourCycle: 'h23',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
} as const;
// Created on first use: loading the time zone data would delay the start of every window.
let shanghai: Intl.DateTimeFormat | undefined;

const dateOf = (value: Instant) => {
  const date = value ? new Date(value) : undefined;
  return date && !Number.isNaN(date.getTime()) ? date : undefined;
};

/** Short day and time in Beijing, the same on every computer: 03/05 09:07. */
export function formatShanghaiDateTime(value: Instant): string {
  const date = dateOf(value);
  shanghai ??= new Intl.DateTimeFormat('zh-CN', shanghaiOptions);
  return date ? shanghai.format(date) : '-';
}

/** Day and time on this computer's clock: 3月5日 09:07, with the year when it is another one. */
export function formatChineseDateTime(value: Instant): string {
  const date = dateOf(value);
  if (!date) return '';
  const year = date.getFullYear() === new Date().getFullYear() ? '' : `${date.getFullYear()}年`;
  const time = [date.getHours(), date.getMinutes()].map(part => String(part).padStart(2, '0')).join(':');
  return `${year}${date.getMonth() + 1}月${date.getDate()}日 ${time}`;
}

/** Full date and time in Beijing, the same on every computer. */
export function formatBeijingDateTime(value: Instant): string {
  return dateOf(value)?.toLocaleString('zh-CN', { hourCycle: 'h23', timeZone: 'Asia/Shanghai' }) ?? '-';
}

/** Full date and time on this computer's clock. */
export function formatLocalDateTime(value: Instant): string {
  return dateOf(value)?.toLocaleString('zh-CN', { hourCycle: 'h23' }) ?? '-';
}
