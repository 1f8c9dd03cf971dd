/*
 * Resolves a step's value and writes it to the run's variables; a bad name, an undefined variable
 * or a failed resolution becomes a failed entry.
 */
import { hiddenValue, resolveAssignmentValue } from '../variables';
import { entryOf } from './entry';
import type { StepHandler } from './handler';

/** Gives an existing variable another value. */
export const assign: StepHandler = async (step, { vars, secretNames }) => {
  const entry = entryOf(step);
  const variable = String(step.variable ?? '').trim();
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(variable)) {
    return entry({ ok: false, error: '变量名只能包含字母、数字和下划线，且不能以数字开头' });
  }
  if (!Object.hasOwn(vars, variable)) {
    const error = `变量“${variable}”尚未定义；赋值节点只能修改已有变量，请先添加全局变量或使用前序节点的结果变量`;
    return entry({ ok: false, error });
  }
  try {
    vars[variable] = resolveAssignmentValue(step, vars);
  } catch (error) {
    return entry({ ok: false, error: (error as Error).message });
  }
  // `JSON.stringify` returns undefined for undefined, hence the fallback. Only the preview is
  // hidden or cut to 300 characters; the variable keeps its full value.
  const preview = secretNames.has(variable) ? hiddenValue : (JSON.stringify(vars[variable]) ?? '').slice(0, 300);
  return entry({ ok: true, variable, valuePreview: preview });
};
