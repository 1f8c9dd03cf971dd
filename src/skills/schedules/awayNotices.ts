// What the user is told about work that didn't run, or not to its end, while nobody was there.

const timeFormat = new Intl.DateTimeFormat('zh-CN', {
  month: 'long',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
});

export function interruptedNotice(runs: { name: string }[]) {
  const names = runs.map(({ name }) => `「${name || '网页任务'}」`).join('、');
  return { title: '上次有自动化没有执行完', body: `${names}因应用退出而中断，已完成的部分保存在执行记录里` };
}

export function missedNotice(schedules: { skillName?: string; missedAt?: string }[]) {
  const names = schedules
    .map(({ skillName, missedAt = '' }) => `「${skillName || '自动化'}」（${timeFormat.format(new Date(missedAt))}）`)
    .join('、');
  return {
    title: '有定时任务没有执行',
    body: `${names}到点时电脑在休眠、应用没有打开或没有登录，不会补跑。可在“自动化技能”里手动执行`,
  };
}
