import { app } from 'electron';
import { type IssueTelemetry, reportConsoleErrors } from './issueTelemetry';
import type { Log } from './log';

/** Records whatever fails outside any module: a process of the runtime, a promise that nobody waits for. */
export function recordProcessFailures(log: Log, telemetry: Pick<IssueTelemetry, 'report'>) {
  const reportEnd = (type: string, { reason, exitCode }: { reason: string; exitCode: number }) => {
    if (reason !== 'clean-exit') telemetry.report(`Electron ${type} process ${reason}; exitCode=${exitCode}`, 'child_process');
  };
  app.on('child-process-gone', (_event, { type, ...end }) => reportEnd(type, end));
  app.on('render-process-gone', (_event, _page, end) => reportEnd('Renderer', end));
  reportConsoleErrors(console, failure => telemetry.report(failure));
  // The terminal that started the application may have been closed. Logging a failed write to it would fail again, in a loop.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('uncaughtException', error => log('error', `主进程未捕获异常：${error?.stack ?? error}`));
  process.on('unhandledRejection', reason => log('error', `主进程未处理的 Promise 拒绝：${(reason as Error)?.stack ?? reason}`));
}
