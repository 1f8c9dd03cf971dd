/*
 * Turns an API application into flat form values, checks those values and turns them back into
 * changes. The budget is text while it is edited, so an empty field can mean "no budget": null
 * becomes an empty string and returns as null, while 0 survives as `0`.
 */
import type { ApiApplication, ApiApplicationChanges } from '../../../api';

export const toForm = ({ name, description, specIds, dailyCreditBudget, aiAssistantTool }: ApiApplication) => ({
  name,
  description,
  specIds,
  dailyCreditBudget: String(dailyCreditBudget ?? ''),
  aiAssistantToolEnabled: aiAssistantTool.enabled,
  aiAssistantToolPath: aiAssistantTool.path,
  aiAssistantToolRiskLevel: aiAssistantTool.riskLevel,
});
export type ApiApplicationForm = ReturnType<typeof toForm>;

/** Input methods also type full-width digits. */
const budgetOf = (typed: string) => Number(typed.normalize('NFKC'));

/**
 * Run `problemsOf` first: a budget such as `12a` would become NaN here.
 */
export const toChanges = (form: ApiApplicationForm): ApiApplicationChanges => ({
  ...form,
  name: form.name.trim(),
  description: form.description.trim(),
  dailyCreditBudget: form.dailyCreditBudget.trim() ? budgetOf(form.dailyCreditBudget) : null,
  aiAssistantToolPath: form.aiAssistantToolPath.trim(),
});

/**
 * Each entry is either false or a pair of field and message. A blank budget passes because
 * `Number` turns it into 0.
 */
export function problemsOf(form: ApiApplicationForm) {
  const budget = budgetOf(form.dailyCreditBudget);
  const path = form.aiAssistantToolPath;
  return [
    (!Number.isInteger(budget) || budget < 0) && (['dailyCreditBudget', '每日算力预算必须是大于等于 0 的整数'] as const),
    form.aiAssistantToolEnabled &&
      (!path.startsWith('/') || path.includes('..')) &&
      (['aiAssistantToolPath', 'Tool 服务路径必须以 / 开头，且不能包含 ..'] as const),
  ];
}
