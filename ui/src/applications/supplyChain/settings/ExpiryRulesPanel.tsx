/*
 * Edits the company-wide thresholds that sort batches into near expiry and warning, either by days
 * left or by percentage of shelf life left. The panel loads the rules and passes them to the form,
 * which shows the two thresholds of the chosen mode but carries all four. On saving, the edits are
 * first laid over the rules as they are stored by then, next checked, and then sent. `toRules`
 * builds the complete set of rules both after reading and before sending, with a different filler
 * for missing numbers.
 */
import { type MouseEvent, useRef } from 'react';
import { defaultExpiryRules, type ExpiryRuleSettings, expiryRulesProblem, supplyChainApi } from '../../../api/supplyChain';
import {
  Box,
  Button,
  DefinedFields,
  type FieldDefinition,
  failingWith,
  followEnter,
  NoticeAlert,
  RegionalLoading,
  SearchSelect,
  stopAtUnsettled,
  TextField,
  toast,
  useForm,
  useOverStored,
  useRecord,
  useSave,
  useUnsavedEdits,
} from '../../../kit';

type Mode = ExpiryRuleSettings['expiryRuleMode'];
type Threshold = Exclude<keyof ExpiryRuleSettings, 'expiryRuleMode'>;
/**
 * A threshold may be null here, because a number field can be emptied; `ExpiryRuleSettings` takes
 * the form's place once `toRules` has filled the gaps.
 */
type Form = { expiryRuleMode: Mode } & Record<Threshold, number | null>;

const modes: Record<Mode, { label: string; hint: string; fields: FieldDefinition<Form>[] }> = {
  DAYS: {
    label: '按剩余天数',
    hint: '按剩余天数判定，适合各商品保质期差不多的企业。',
    fields: [
      { key: 'nearExpiryDays', label: '临期天数', type: 'number', hint: '剩余天数 ≤ 该值判为临期' },
      { key: 'expiryWarningDays', label: '预警天数', type: 'number', hint: '剩余天数 ≤ 该值判为预警，必须大于临期天数' },
    ],
  },
  PERCENT: {
    label: '按剩余保质期百分比',
    hint: '按剩余保质期占总保质期的百分比判定。总保质期优先取批次的「到期日期－生产日期」，批次没登记生产日期时取商品档案的保质期天数；两者都拿不到的批次自动回退到天数口径。',
    fields: [
      { key: 'nearExpiryPercent', label: '临期阈值（%）', type: 'number', required: true, hint: '剩余保质期占比 ≤ 该值判为临期' },
      {
        key: 'expiryWarningPercent',
        label: '预警阈值（%）',
        type: 'number',
        required: true,
        hint: '剩余保质期占比 ≤ 该值判为预警，必须大于临期阈值',
      },
    ],
  },
};

/** All five values; a missing number is taken from `otherwise`. */
function toRules(values: Partial<Form>, otherwise: (key: Threshold) => number): ExpiryRuleSettings {
  // `??` keeps a 0 that was entered; just null and undefined are filled.
  const number = (key: Threshold) => values[key] ?? otherwise(key);
  return {
    expiryRuleMode: values.expiryRuleMode === 'PERCENT' ? 'PERCENT' : 'DAYS',
    expiryWarningDays: number('expiryWarningDays'),
    nearExpiryDays: number('nearExpiryDays'),
    nearExpiryPercent: number('nearExpiryPercent'),
    expiryWarningPercent: number('expiryWarningPercent'),
  };
}

/**
 * Covers both modes, so a label is also found for a threshold that the present mode does not show.
 */
const thresholds = Object.values(modes).flatMap(({ fields }) => fields);
const readRules = async () => toRules((await supplyChainApi.getExpiryRules()).item, key => defaultExpiryRules[key]);

/** The thresholds by which all batches of the team count as close to their expiry. */
export function ExpiryRulesPanel() {
  // The form is not drawn until loading has ended, so it does not start from the defaults and then
  // change. If loading fails, the error stands above a form with the defaults.
  const { value, error, loading } = useRecord('expiry-rules', 'rules', () => readRules().catch(failingWith('效期规则加载失败')));
  if (loading) return <RegionalLoading minHeight={240} />;
  return (
    <Box sx={{ display: 'grid', gap: 2.5, maxWidth: 560 }}>
      {error && <NoticeAlert severity="error">{error}</NoticeAlert>}
      <NoticeAlert severity="info">
        这套阈值对全公司所有仓库生效。过期 = 到期日已经早于今天，固定不可调；临期和预警的阈值在下面设置，
        剩余量比预警阈值还宽裕的批次算正常。
      </NoticeAlert>
      <RulesForm start={value ?? defaultExpiryRules} />
    </Box>
  );
}

function RulesForm({ start }: { start: Form }) {
  const form = useForm(start);
  useUnsavedEdits(form.changed);
  const save = useSave('expiry-rule-changes', (rules: ExpiryRuleSettings) => supplyChainApi.saveExpiryRules(rules), {
    success: '效期规则已保存，看板与异常中心即时生效',
    failure: '效期规则保存失败',
  });
  const mode = modes[form.values.expiryRuleMode];
  // Marks off the threshold fields alone. Changing the mode swaps these fields, so it is refused
  // while `stopAtUnsettled` holds one of them back.
  const thresholdFields = useRef<HTMLDivElement>(null);

  const { layOver, busy: merging } = useOverStored();
  async function submit(event: MouseEvent) {
    // Checks the whole form, as the button's parent is the outer box. The event must be read
    // before the first await, because `currentTarget` is cleared once the handler has returned.
    if (stopAtUnsettled(event.currentTarget.parentElement)) return;
    const merged = await layOver<Form>(form.start, form.values, {
      read: readRules,
      // Names a setting by its field label. `textOf` finds a text for a mode such as DAYS; for a
      // number such as 30 it gives undefined.
      labelOf: ([name]) => (name === 'expiryRuleMode' ? '效期分档口径' : thresholds.find(({ key }) => key === name)?.label),
      textOf: value => modes[value as Mode]?.label,
    });
    if (!merged) return;
    // Starts the form again from the rules just read, with the merged values as its contents, so
    // the edits survive a failed check or save. After a successful save the merged values become
    // the new start.
    form.reset(merged.current, merged.value);
    // An emptied threshold becomes 0 here, not the default, so the check judges what the user left
    // and no number slips in unseen.
    const rules = toRules(merged.value, () => 0);
    const problem = expiryRulesProblem(rules);
    if (problem) toast.error(problem);
    else if ((await save.run(rules)).ok) form.reset(merged.value);
  }

  return (
    <Box ref={followEnter} inert={save.busy || merging} sx={{ display: 'contents' }}>
      <SearchSelect
        label="效期分档口径"
        required
        helperText={mode.hint}
        value={form.values.expiryRuleMode}
        options={Object.entries(modes).map(([value, { label }]) => ({ value, label }))}
        onChange={next => stopAtUnsettled(thresholdFields.current) || form.set({ expiryRuleMode: next as Mode })}
      />
      <TextField label="过期" value="到期日 < 今天" helperText="过期按到期日直接判定，不需要也不允许配置阈值" disabled />
      <Box ref={thresholdFields} sx={{ display: 'contents' }}>
        <DefinedFields form={form} fields={mode.fields} />
      </Box>
      <Button variant="contained" disabled={save.busy || merging} onClick={submit} sx={{ justifySelf: 'start' }}>
        保存效期规则
      </Button>
    </Box>
  );
}
