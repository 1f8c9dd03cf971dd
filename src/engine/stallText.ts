export interface Stall {
  budgetMs: number;
  /** The engine's last activity before its output stopped. */
  activity: string;
}

export const seconds = (ms: number) => Math.round(ms / 1000);

/** The message shown to the user after the silence watchdog has ended a run. */
export function stallText({ budgetMs, activity }: Stall, run: { isCode: boolean; sawEngineOutput: boolean; done: string }) {
  const causes = run.isCode
    ? '常见原因：依赖安装或构建命令挂起、开发服务未退出、或子进程等待交互输入。'
    : '常见原因：等待某个系统权限（屏幕录制 / 辅助功能）、某个命令挂起、或目标窗口无响应。';
  return [
    `【执行失败：疑似卡住】${run.isCode ? 'AI 编程任务' : '电脑端'}连续约 ${seconds(budgetMs)} 秒无任何输出，已自动中止本次操作。`,
    `超时前最后活动：${activity}。`,
    run.sawEngineOutput
      ? causes
      : '本次执行从启动到中止没有产生任何输出，常见原因：执行引擎没能启动，或恢复上一轮会话时卡住。重试一般可以恢复。',
    ...(run.done ? [`已完成的部分：\n${run.done}`] : []),
    run.isCode ? '可以继续执行，或让 AI 检查并终止挂起的命令后重试。' : '可以换个说法重试，或让用户检查电脑助手的系统权限与安全区设置。',
  ].join('\n');
}
