/*
 * Runs the step's code in the Python runner and stores the result in the run's variables. Empty
 * code, oversized code, runner errors and oversized results all end in a failed entry rather than
 * an exception.
 */
import { entryOf } from './entry';
import type { HandlerOf } from './handler';

const maxCodeLength = 50_000;
const maxResultLength = 1_000_000;

/** Transforms data with Python. It never touches the page. */
export const script: HandlerOf<'script'> = async (step, run, _page, code) => {
  const entry = (result: Parameters<ReturnType<typeof entryOf>>[0]) => entryOf(step)({ path: 'python', ...result });
  if (!code.trim()) return entry({ ok: false, error: 'Python 脚本内容为空' });
  if (code.length > maxCodeLength) return entry({ ok: false, error: 'Python 脚本超过 50000 字符限制' });
  const { vars, signal } = run;
  const input = step.input && Object.hasOwn(vars, step.input) ? vars[step.input] : undefined;
  const fileName = String(step.script?.fileName || `${step.id}.py`);
  try {
    const { result, logs } = await run.services.steps.workflowPythonRunner.run(
      { code, input, vars, fileName },
      { timeoutMs: step.timeoutMs, signal },
    );
    // `JSON.stringify` returns undefined for an undefined result, which then becomes the text
    // "undefined".
    const text = JSON.stringify(result) ?? String(result);
    // Thrown before the assignment to `vars`, so an oversized result isn't stored, and the catch
    // below reports it.
    if (text.length > maxResultLength) throw new Error('脚本输出超过 1MB 限制');
    const { into = '' } = step;
    if (into) vars[into] = result;
    return entry({ ok: true, into, outputPreview: text.slice(0, 300), logs: String(logs ?? '').slice(-1000) });
  } catch (error) {
    return entry({ ok: false, error: `Python 脚本执行失败：${(error as Error).message}` });
  }
};
