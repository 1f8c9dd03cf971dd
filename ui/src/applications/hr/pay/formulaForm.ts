/*
 * Converts a stored formula into the editable form, and the form plus a set of fields into the
 * request body. In between, `keptDraft` decides whether the stored fields can serve again or a new
 * AI draft is needed.
 */
import {
  type HrPayrollField,
  type HrPayrollFormulaBody,
  type HrPayrollFormulaDetail,
  netPayField,
  type PayrollFormulaDraftSnapshot,
} from '../../../../../common/api/hr';

/** The cache name of the formula list. */
export const payrollFormulas = 'hr-pay-formulas';

export const toFormulaForm = (formula?: HrPayrollFormulaDetail) => ({
  name: formula?.name ?? '',
  note: formula?.note ?? '',
  rule: formula?.naturalLanguageDescription ?? '',
  archiveIds: formula?.archiveIds ?? [],
});
export type FormulaForm = ReturnType<typeof toFormulaForm>;

/**
 * Trims the questions and drops blank ones. If none remain, a general request for more detail is
 * returned, so the caller has at least one line to show.
 */
export function questionsOf({ questions = [] }: PayrollFormulaDraftSnapshot): string[] {
  const asked = questions.map(({ question }) => question?.trim()).filter(Boolean);
  return asked.length > 0 ? asked : ['AI 暂时无法从描述中识别完整的字段，请补充更多细节后重试'];
}

type Draft = Pick<PayrollFormulaDraftSnapshot, 'inputFields' | 'resultFields' | 'naturalLanguageDescription' | 'note'>;

/** Reuses the stored fields if the rule is unchanged: a new AI draft could rename the columns of templates already in use. */
export function keptDraft(form: FormulaForm, stored: HrPayrollFormulaDetail | undefined): Draft | undefined {
  if (!stored || form.rule.trim() !== toFormulaForm(stored).rule.trim()) return undefined;
  // Leaves out note and description on purpose of the fallbacks in `toFormulaBody`: both then come
  // from the form, and a note that was cleared is stored as null.
  return { inputFields: stored.inputFields, resultFields: stored.resultFields };
}

export function toFormulaBody(form: FormulaForm, draft: Draft): HrPayrollFormulaBody {
  // Numbers the fields by position from 0 and overwrites any `kind` or `sortOrder` they already
  // have.
  const numbered = (kind: HrPayrollField['kind'], fields: Pick<HrPayrollField, 'key' | 'name'>[]) =>
    fields.map((field, sortOrder) => ({ ...field, kind, sortOrder }));
  // Ensures that a net pay field is among the results. If it is missing it goes first: two drafted
  // results then get the orders 1 and 2 behind net pay at 0. For inputs, `excelVisible` is only a
  // default, as the field's own value is spread after it.
  const hasNetPay = draft.resultFields.some(field => field.key === netPayField.key);
  return {
    name: form.name.trim(),
    note: form.note.trim() || draft.note || null,
    inputFields: numbered('input', draft.inputFields).map(field => ({ excelVisible: true, ...field })),
    resultFields: numbered('result', hasNetPay ? draft.resultFields : [netPayField, ...draft.resultFields]),
    naturalLanguageDescription: draft.naturalLanguageDescription?.trim() || form.rule.trim(),
    archiveIds: form.archiveIds,
  };
}
