import { type Area, html } from '../../kit';

interface ReportedProblem {
  title: string;
  platform: string;
  occurredAt: number;
  diagnostics?: Record<string, unknown>;
}

const keptProblems = 200;

/** Problems that pages and the main process report about themselves. */
export const diagnostics: Area = kit => {
  const problems = kit.records.list<ReportedProblem>('problems');

  kit.on('POST /api/diagnostics/events', ({ body }) => {
    const events: unknown[] = Array.isArray(body?.events) ? body.events : [];
    problems.push(...(events.filter(event => event && typeof event === 'object') as ReportedProblem[]));
    problems.splice(0, problems.length - keptProblems);
    kit.records.save();
    return { accepted: events.length };
  });

  kit.operator.section(
    '问题报告',
    () => {
      if (problems.length === 0) return html`<p class="soft">还没有收到问题报告。</p>`;
      const rows = problems
        .slice(-12)
        .reverse()
        .map(
          ({ title, platform, occurredAt, diagnostics }) =>
            html`<tr><td>${new Date(Number(occurredAt) || 0).toLocaleTimeString('zh-CN')}</td><td>${platform}</td><td>${title}</td><td>${diagnostics?.kind}</td></tr>`,
        );
      return html`<table><tr><th>时间</th><th>来源</th><th>问题</th><th>种类</th></tr>${rows}</table>`;
    },
    { live: true },
  );
};
