/*
 * Turns a failed start into one sentence for the user. Known causes are searched in the end of the
 * output first. Otherwise the failure itself is shown with the last line printed.
 */
import { publicText } from '../engine';

/**
 * The first match wins, and the third entry is also used by its position, so keep the order.
 */
const causes = [
  {
    pattern: /EADDRINUSE|address already in use|端口.*占用/i,
    sentence:
      '预览已自动尝试避让占用端口，但应用的启动脚本仍固定使用了旧端口。请让 AI 将前端端口改为读取 VITE_PORT、后端端口改为读取 PORT。',
  },
  {
    pattern: /Cannot find (package|module)|command not found|not recognized|ENOENT/i,
    sentence: '应用依赖未安装或不完整，请先让 AI 修复依赖后再预览。',
  },
  {
    pattern: /Missing script:\s*["'`]?dev|缺少 npm run dev/i,
    sentence: '当前应用没有可用的 npm run dev 脚本，请先让 AI 补充开发启动脚本。',
  },
];

/** Explains why a development server did not start and what to do about it. */
export function previewStartupError(failure: string, output: string): string {
  const message = publicText(failure);
  const examined = publicText(output).slice(-1800);
  const known = causes.find(({ pattern }) => pattern.test(examined));
  if (known) return known.sentence;
  if (message.includes('缺少 npm run dev')) return causes[2].sentence;
  const lastLine = examined
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
    .pop();
  return lastLine ? `${message}：${lastLine}` : `${message}，请检查应用的 dev 脚本`;
}

/**
 * Thrown values without a message, including null, are passed on themselves.
 */
export const reasonOf = (error: unknown) => publicText((error as Error)?.message ?? error);
