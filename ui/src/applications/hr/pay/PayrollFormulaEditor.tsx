/*
 * Creates or edits a payroll formula from a name, a note, a rule in plain language and a list of
 * employees. The outer component loads a stored formula, and the inner dialog holds the form. On
 * submit an edit is first merged with the stored version, then the merged form goes to the save,
 * which takes its fields from an existing draft or from the AI. The save ends with a stored
 * formula, which replaces the form by the finished dialog, or with questions, which appear below
 * the form for another attempt.
 */
import { useState } from 'react';
import type {
  HrPayrollFormula,
  HrPayrollFormulaDetail,
  PayrollAssignmentOption,
  PayrollFormulaDraftSnapshot,
} from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  DialogButtons,
  NoticeAlert,
  OverlayFrame,
  PickedChips,
  RecordBody,
  SparkIcon,
  TextField,
  Typography,
  toast,
  useChanges,
  useOverStored,
  useRecord,
  useSave,
} from '../../../kit';
import { type FormulaForm, keptDraft, payrollFormulas, questionsOf, toFormulaBody, toFormulaForm } from './formulaForm';
import { PayrollFormulaCreatingDialog } from './PayrollFormulaCreatingDialog';
import { PayrollFormulaEmployeePicker } from './PayrollFormulaEmployeePicker';

const ruleExample =
  '例如：\n应发工资 = 基本工资 + 绩效工资 × 绩效系数 + 加班小时 × 30\n社保 = 基本工资 × 10.5%\n实发工资 = 应发工资 - 社保';

/**
 * React calls a ref callback with null on removal, hence the optional call. As a module constant
 * it keeps its identity between renders; an inline function would be called again on each render
 * and could scroll while the user types.
 */
const bringIntoView = (element: HTMLElement | null) => void element?.scrollIntoView({ block: 'nearest' });

/** Waits for a stored formula's detail before showing the form: saving without it would unassign all its employees. */
export function PayrollFormulaEditor({ formula, onClose }: { formula?: HrPayrollFormula; onClose(): void }) {
  const detail = useRecord('hr-pay-formula', formula?.id, id => enterpriseApi.getHrPayrollFormula(id), { failureText: '公式加载失败' });
  // A new formula has nothing to load and opens at once. `FormulaDialog` reads `stored` into its
  // form only when it mounts, so the detail must be there first; a later reload does not overwrite
  // what was typed.
  if (!formula || detail.value) return <FormulaDialog stored={detail.value?.formula} onClose={onClose} />;
  return (
    <OverlayFrame title="编辑薪资公式" icon={<SparkIcon />} onClose={onClose}>
      <RecordBody record={detail} minHeight={420}>
        {() => null}
      </RecordBody>
    </OverlayFrame>
  );
}

/** Asks the AI for the fields and saves the formula, or returns the AI's questions. */
function useFormulaSave() {
  // The last complete AI draft and the trimmed rule it was made from. Changing the name, the note
  // or the employees keeps it usable; changing the rule does not.
  const [drafted, setDrafted] = useState<{ rule: string; snapshot: PayrollFormulaDraftSnapshot }>();
  return useSave(
    payrollFormulas,
    async (
      { form, stored }: { form: FormulaForm; stored?: HrPayrollFormulaDetail },
      call,
    ): Promise<{ saved?: HrPayrollFormulaDetail; questions?: string[] }> => {
      // Trimmed so that outer spaces alone do not cause a new draft. The stored fields come before
      // the drafted ones: if a stored rule is changed, fails to save and is then typed back, the
      // stored fields are used again.
      const rule = form.rule.trim();
      // A retry reuses the drafted fields, so that it sends the same request.
      let draft = keptDraft(form, stored) ?? (drafted?.rule === rule ? drafted.snapshot : undefined);
      if (!draft) {
        const { snapshot } = await enterpriseApi.assistHrPayrollFormulaDraft({ messages: [{ role: 'user', content: rule }] });
        // Questions are returned, not thrown, so `submit` receives them in `outcome.value`. This
        // snapshot is not kept, and confirming the same rule again asks the AI again.
        if (!snapshot.readyForConfirmation) return { questions: questionsOf(snapshot) };
        // Must come before the store call: if storing fails, the next attempt finds this draft and
        // skips the AI.
        setDrafted({ rule, snapshot });
        draft = snapshot;
      }
      const body = toFormulaBody(form, draft);
      const saved = await call.store(
        stored,
        async key => (await enterpriseApi.createHrPayrollFormula(body, key)).formula,
        async ({ id }) => (await enterpriseApi.updateHrPayrollFormula(id, body)).formula,
      );
      // Reached only after the formula is stored; the early return with questions skips this
      // message.
      toast.success(stored ? '薪资公式已更新' : '薪资公式已创建');
      return { saved };
    },
    { failure: 'AI 创建公式失败，请补充规则后重试' },
  );
}

/**
 * Names the form fields for `layOver`. It is keyed by the properties of `FormulaForm`, so a new
 * form field needs an entry here or `labelOf` returns undefined for it.
 */
const labels: Partial<Record<string, string>> = { name: '公式名称', note: '备注', rule: '计算规则', archiveIds: '适用员工' };

function FormulaDialog({ stored, onClose }: { stored?: HrPayrollFormulaDetail; onClose(): void }) {
  const [form, setForm] = useState(() => toFormulaForm(stored));
  const { changed } = useChanges(form);
  // How the last submit ended. It holds `saved`, `questions`, or neither while nothing has ended.
  const [{ saved, questions }, setEnd] = useState<{ saved?: HrPayrollFormulaDetail; questions?: string[] }>({});
  const [picking, setPicking] = useState(false);
  const options = useRecord('hr-pay-options', stored?.id ?? '', id => enterpriseApi.listHrPayrollFormulaAssignmentOptions(id), {
    failureText: '员工列表加载失败',
  });
  const employees = options.value?.employees ?? [];
  const save = useFormulaSave();
  const change = (patch: Partial<FormulaForm>) => setForm({ ...form, ...patch });

  // The version that the user's edits are measured against. It starts as the initial form and
  // moves to `merged.current` after each merge, so a second submit compares with the version last
  // read.
  const [opened, setOpened] = useState(form);
  const { layOver, busy: merging } = useOverStored();
  async function submit() {
    setEnd({});
    // Replaced by whatever `read` fetches, so the save works with the same version as the merge.
    // `keptDraft` then compares the rule with that version and reuses its fields, not those from
    // when the dialog opened.
    let latest = stored;
    const read = async (id: string) => {
      latest = (await enterpriseApi.getHrPayrollFormula(id)).formula;
      return toFormulaForm(latest);
    };
    // A new formula has no stored version to merge with, so its form passes through unchanged.
    const merged = stored
      ? await layOver(opened, form, { read: () => read(stored.id), labelOf: ([name]) => labels[name] })
      : { value: form, current: opened };
    // Without a merge result nothing is saved and the form stays as it was.
    if (!merged) return;
    // Updates the visible form before saving, so a failure or questions leave the merged values on
    // screen. The save gets `merged.value` directly, because `form` in this closure still holds
    // the values from before the merge.
    setForm(merged.value);
    setOpened(merged.current);
    const outcome = await save.run({ form: merged.value, stored: latest });
    if (outcome.ok) setEnd(outcome.value);
  }

  // The form frame stays mounted behind the picker and is only told to hide. The progress dialog
  // appears as soon as the save is busy and remains once `saved` is set; if the save fails or
  // brings questions, it disappears and the form is still there.
  return (
    <>
      {!saved && (
        <OverlayFrame
          title={stored ? '编辑薪资公式' : 'AI 创建薪资公式'}
          icon={<SparkIcon />}
          hidden={picking}
          busy={save.busy || merging}
          unsaved={changed}
          onClose={onClose}
          footer={
            <DialogButtons busy={save.busy || merging} disabled={!form.name.trim() || !form.rule.trim()} onConfirm={submit}>
              确定
            </DialogButtons>
          }
        >
          <FormulaFields
            form={form}
            employees={employees}
            disabled={save.busy || merging}
            onChange={change}
            onPick={() => setPicking(true)}
          />
          {questions && (
            <NoticeAlert ref={bringIntoView} severity="warning" colorMode="semantic" sx={{ mt: 2 }}>
              公式中缺失部分字段，请补充后重试：
              <Box component="ul" sx={{ m: 0, pl: 2.5 }}>
                {questions.map((question, index) => (
                  <li key={index}>{question}</li>
                ))}
              </Box>
            </NoticeAlert>
          )}
        </OverlayFrame>
      )}
      {picking && (
        <PayrollFormulaEmployeePicker
          employees={employees.filter(employee => employee.employmentStatus !== 'resigned')}
          selectedIds={form.archiveIds}
          onClose={() => setPicking(false)}
          onConfirm={archiveIds => {
            // Replaces the whole list. Resigned employees are missing from the picker's rows, but
            // their ids survive, because the picker starts from all selected ids and removes only
            // those toggled off.
            change({ archiveIds });
            setPicking(false);
          }}
        />
      )}
      {(save.busy || saved) && <PayrollFormulaCreatingDialog mode={stored ? 'edit' : 'create'} formula={saved} onClose={onClose} />}
    </>
  );
}

interface FormulaFieldsProps {
  form: FormulaForm;
  employees: PayrollAssignmentOption[];
  disabled: boolean;
  onChange(patch: Partial<FormulaForm>): void;
  onPick(): void;
}

function FormulaFields({ form, employees, disabled, onChange, onPick }: FormulaFieldsProps) {
  const text = (key: 'name' | 'note' | 'rule') => ({
    disabled,
    value: form[key],
    onChange: (event: { target: { value: string } }) => onChange({ [key]: event.target.value }),
  });
  const heading = (title: string) => (
    <Typography variant="subtitle2" component="h3">
      {title}
    </Typography>
  );
  // Gives the chips their names. An id without an entry, for instance while the options are still
  // loading, is shown as the id itself.
  const names = new Map(employees.map(({ id, realName }) => [id, realName]));
  return (
    <Box sx={{ display: 'grid', gap: 1.5 }}>
      {heading('基本信息')}
      <TextField label="公式名称" required {...text('name')} />
      <TextField label="公式描述" multiline minRows={2} {...text('note')} />
      {heading('计算规则描述')}
      <TextField
        multiline
        minRows={8}
        autoFocus
        placeholder={ruleExample}
        slotProps={{ htmlInput: { 'aria-label': '计算规则描述' } }}
        {...text('rule')}
      />
      {heading('适用员工')}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
        <Button variant="outlined" disabled={disabled} onClick={onPick}>
          选择员工
        </Button>
        <Typography variant="caption" color="textSecondary">
          已选择 {form.archiveIds.length} 人；可稍后在公式中调整
        </Typography>
      </Box>
      <PickedChips
        picked={form.archiveIds.map(id => ({ id, name: names.get(id) ?? id }))}
        disabled={disabled}
        onRemove={id => onChange({ archiveIds: form.archiveIds.filter(other => other !== id) })}
      />
    </Box>
  );
}
