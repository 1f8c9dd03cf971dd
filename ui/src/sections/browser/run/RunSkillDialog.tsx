/*
 * Asks for what a skill needs before it starts and hands the caller a request with a mode and its
 * rows. A skill without fields to ask for gets a plain repeat count; any other gets a form whose
 * state lives in the store from `useRunForm`. The plan bar, the batch table and the single task
 * share that store and the `filling` object that writes into it. On start, incomplete rows are
 * left out, fixed values are applied and files are checked; then the plan is remembered if wanted,
 * and only after that is `onStart` called.
 */
import { useMemo, useState } from 'react';
import { fieldLabel, isAsked, type RunParamField } from '../../../../../common/skill/parameters';
import type { RunRow } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import {
  Button,
  Checkbox,
  DialogButtons,
  errorMessageOf,
  FormControlLabel,
  NoticeAlert,
  OverlayFrame,
  RegionalLoading,
  Stack,
  Tab,
  Tabs,
  Typography,
  toast,
  useRecord,
} from '../../../kit';
import { KnowledgeMediaPicker } from '../../../shared/libraryPicker';
import { scheduleSummaryText } from '../automation/skillTexts';
import { ChoiceInput, TextInput } from '../editor/fields';
import { FieldRow, Note } from '../editor/panels';
import { BatchTasks } from './BatchTasks';
import { createRowFilling, type RowFilling, type Target } from './fillRows';
import { storePlan, uploadPlan } from './planStorage';
import { applyFixedValues, filePathsOf, isPathField, type RunRequest, textFieldsOf } from './runRows';
import { unusedColumns } from './sheetRows';
import { defaultPlanName, type RunFormStore, useRunForm } from './useRunForm';
import { ValueInput } from './ValueInput';

/**
 * The error and helper texts of the repeats dialog spell this number out, so they have to change
 * with it.
 */
const maxRepeats = 100;

interface RunSkillDialogProps {
  skillId: string;
  skillName: string;
  fields: RunParamField[];
  defaults: RunRow;
  /** The rows to start with, instead of those of the current plan. */
  rows?: RunRow[];
  /** What the user should know before the run; empty ones are left out. */
  notices?: (string | undefined)[];
  onCancel(): void;
  /**
   * Called with at least one row, and with exactly one in 'single' mode. Fixed values are already
   * part of the rows.
   */
  onStart(request: RunRequest): void;
}

/** Collects the input for one start of a skill: a number of repeats, or one or many rows of values. */
export function RunSkillDialog(props: RunSkillDialogProps) {
  // These are two components because the hooks of the form can't be called conditionally. If the
  // fields changed so that the other one is chosen, it would mount afresh and the input typed so
  // far would be lost.
  return props.fields.some(isAsked) ? <ValuesDialog {...props} /> : <RepeatsDialog {...props} />;
}

/**
 * The text is also the key, so the notices passed in must differ from each other.
 */
const Notices = ({ notices = [] }: Pick<RunSkillDialogProps, 'notices'>) =>
  notices.filter(Boolean).map(text => (
    <NoticeAlert key={text} severity="warning" sx={{ whiteSpace: 'pre-line' }}>
      {text}
    </NoticeAlert>
  ));

function RepeatsDialog({ skillName, notices, onCancel, onStart }: RunSkillDialogProps) {
  // Kept as text, so that the field can be empty or half typed.
  const [typed, setTyped] = useState('1');
  const [error, setError] = useState('');
  // NFKC turns full-width digits into plain ones, so "１２" is read as 12. An empty field gives 0
  // and "abc" gives NaN; like "2.5", both end as a count of 0 below.
  const number = Number(typed.normalize('NFKC'));
  const count = Number.isInteger(number) && number > 0 ? number : 0;
  function start() {
    // The limit is checked on the click, not while typing, so the button may read 0 or 150 until
    // then. Nothing is started in that case.
    if (count < 1 || count > maxRepeats) return setError('执行次数请输入 1–100 之间的整数');
    // The rows are empty because the skill asks for nothing; only their number counts. Three
    // repeats make a batch of three, one repeat a single run.
    onStart({ mode: count > 1 ? 'batch' : 'single', rows: Array.from({ length: count }, () => ({})) });
  }
  const footer = <DialogButtons onCancel={onCancel} onConfirm={start}>{`开始执行 ${count} 次`}</DialogButtons>;
  return (
    <OverlayFrame
      title={`执行《${skillName}》`}
      subtitle="设置完整流程要连续执行的次数。"
      width="small"
      closeLabel="关闭"
      onClose={onCancel}
      footer={footer}
    >
      <Stack spacing={2}>
        <Notices notices={notices} />
        {error && <NoticeAlert severity="error">{error}</NoticeAlert>}
        <TextInput
          label="执行次数"
          required
          helperText="每次都会从头执行完整流程；最多连续执行 100 次。"
          value={typed}
          onValueChange={text => {
            setTyped(text);
            setError('');
          }}
        />
      </Stack>
    </OverlayFrame>
  );
}

const maxColumns = 6;
/**
 * Names at most six columns and then gives the number of all of them, not of the rest: for eight
 * columns, six names are followed by "等 8 列".
 */
const nameColumns = (names: string[]) =>
  names
    .slice(0, maxColumns)
    .map(name => `“${name}”`)
    .join('') + (names.length > maxColumns ? ` 等 ${names.length} 列` : '');

/**
 * Returns 0 without the desktop bridge, since nothing can be looked up then and the start goes on.
 * Only paths in `checked` can be missing: of a, b and c, with a and b checked and a existing, one
 * is missing. Without that list, all paths count as checked.
 */
async function countMissingFiles(paths: string[]): Promise<number> {
  if (paths.length === 0 || !qiwu) return 0;
  const { existing, checked = paths } = await qiwu.localArtifactStatus(paths);
  const found = new Set(existing);
  return checked.filter(path => !found.has(path)).length;
}

function ValuesDialog({ skillId, skillName, fields, defaults, rows, notices, onCancel, onStart }: RunSkillDialogProps) {
  const store = useRunForm(skillId, fields, defaults, rows);
  const { form, update, preview, messagesOf } = store;
  // Built again only when one of these three changes. A caller that passes a new `fields` array on
  // every render would also get a new object on every render.
  const filling = useMemo(() => createRowFilling(fields, { update, preview }), [fields, update, preview]);
  // Null stands for no schedule, also where there is no desktop bridge to ask.
  const { value: schedule } = useRecord('browser-schedule', skillId, async id => (await qiwu?.browser.scheduleGet(id)) ?? null);
  // Undefined until the user touches the check box. Up to then the default below applies and may
  // still change when the schedule arrives; afterwards the user's choice holds.
  const [remembers, setRemember] = useState<boolean>();
  // A few rows of an earlier run must not replace the plan that they came from, and what is done now must not be done again on schedule.
  const remember = remembers ?? (!rows && !schedule?.enabled);
  const [starting, setStarting] = useState(false);
  // What the library picker was opened for; it is shown as long as this is set. The target is
  // either 'column', for the value shared by all tasks, or the key of one task.
  const [library, setLibrary] = useState<{ target: Target; field: RunParamField }>();
  const isBatch = form.mode === 'batch';
  // A single run takes only the first task, even if the form holds more.
  const candidates = isBatch ? form.tasks : form.tasks.slice(0, 1);
  // A task is ready when nothing is left to say about it. Of five batch rows with two incomplete
  // ones, three are started and two are reported as skipped in the footer.
  const ready = candidates.filter(task => messagesOf(task).length === 0);
  const skipped = candidates.length - ready.length;

  // Remembering is a side matter of the start: a plan that can't be stored leads to a warning, and
  // the run goes on. A rejection is turned into text, so it is handled like a problem that
  // `storePlan` returns.
  async function rememberPlan() {
    const plan = store.toPlan('default', defaultPlanName);
    const problem = await storePlan(skillId, plan, fields).catch(error => errorMessageOf(error, '方案没有保存'));
    if (problem) toast.warning(problem);
    uploadPlan(skillId, plan, fields).catch(() => {}); // the run doesn't need the server's copy
  }
  // The order of the steps matters. The files are checked before the plan is stored, so a start
  // refused for missing files leaves the remembered plan as it was, and `onStart` comes last.
  const start = filling.attempt(async () => {
    // A batch without ready rows already has its button disabled. A single run keeps the button
    // enabled, so that the click can tell the first thing that is missing.
    if (ready.length === 0)
      throw new Error(
        isBatch ? '当前没有可以执行的数据，请先补充至少一条完整任务' : (messagesOf(candidates[0])[0] ?? '请填写本次执行内容'),
      );
    // Fixed values go in before the file check, so a file set for the whole column is checked too.
    const readyRows = ready.map(({ values }) => applyFixedValues(values, form.fixedValues));
    setStarting(true);
    try {
      const missing = await countMissingFiles(filePathsOf(readyRows, fields));
      if (missing > 0) throw new Error(`有 ${missing} 个文件已被移动或删除，请重新选择后再执行`);
      if (remember) await rememberPlan();
      onStart({ mode: form.mode, rows: readyRows });
    } finally {
      // Also reached when files are missing, so the dialog can be used again after the refusal.
      setStarting(false);
    }
  });

  // Selecting or saving a plan makes it the one that the schedule takes.
  const plan = store.plans.find(({ id }) => id === form.planId);
  const repeated = schedule?.enabled && `定时任务（${scheduleSummaryText(schedule)}）`;
  // Nothing is said unless a schedule is enabled. If the input will be remembered, the note says
  // that the schedule will run it too; if not, it names the selected plan, and without one it
  // stays away.
  const scheduleNote =
    repeated && (remember ? `记住后，${repeated}也会执行这些内容` : plan && `${repeated}会执行已保存的方案“${plan.name}”`);
  // Only a batch with a sheet can have columns that no field uses; in single mode the warning
  // disappears.
  const unused = isBatch && form.sheet ? unusedColumns(form.sheet, textFieldsOf(fields), form.headerByField) : [];
  const footer = (
    <>
      {unused.length > 0 && (
        <Typography color="warning" sx={{ flexBasis: '100%' }}>
          {`表格中的${nameColumns(unused)}没有用到，每条都会使用录制时的内容`}
        </Typography>
      )}
      {scheduleNote && (
        <Typography color="warning" sx={{ flexBasis: '100%' }}>
          {scheduleNote}
        </Typography>
      )}
      <FormControlLabel
        label="记住本次执行设置，下次可以修改"
        control={<Checkbox size="small" checked={remember} onChange={event => setRemember(event.target.checked)} />}
        sx={{ mr: 'auto' }}
      />
      {isBatch && skipped > 0 && <Typography color="warning">{`将跳过 ${skipped} 条待补充数据`}</Typography>}
      <DialogButtons busy={starting} disabled={store.opening || (isBatch && ready.length === 0)} onConfirm={start}>
        {isBatch ? `开始执行 ${ready.length} 条` : '开始执行'}
      </DialogButtons>
    </>
  );
  const openLibrary = (target: Target, field: RunParamField) => setLibrary({ target, field });
  // While the store is opening, a loading sign replaces the form and the start button is disabled,
  // so nothing can be started from a form that isn't filled yet.
  return (
    <OverlayFrame
      title={`执行《${skillName}》`}
      subtitle="填写这次任务要使用的内容，录制的网页步骤不会改变。"
      width={isBatch ? 1100 : 720}
      closeLabel="关闭"
      busy={starting}
      unsaved={store.changed}
      onClose={onCancel}
      footer={footer}
    >
      {store.opening ? (
        <RegionalLoading />
      ) : (
        <Stack spacing={2}>
          <Notices notices={notices} />
          {form.error && <NoticeAlert severity="error">{form.error}</NoticeAlert>}
          <Tabs value={form.mode} onChange={(_, mode) => update({ mode })}>
            <Tab value="single" label="执行一次" />
            <Tab value="batch" label="批量执行" />
          </Tabs>
          <PlanBar store={store} filling={filling} onLeavePlan={() => setRemember(false)} />
          {isBatch ? (
            <BatchTasks
              {...{ store, filling }}
              sheetFields={textFieldsOf(fields)}
              readyCount={ready.length}
              onLibrary={field => openLibrary('column', field)}
            />
          ) : (
            <SingleTask {...{ store, filling }} onLibrary={openLibrary} />
          )}
        </Stack>
      )}
      {library && (
        <KnowledgeMediaPicker
          title={`从资料库选择${library.field.type === 'file' ? '文件' : '内容'}`}
          mediaType={library.field.type === 'file' ? 'file' : 'content'}
          maxSelections={library.field.multiple ? 50 : 1}
          onConfirmSources={sources => filling.takeFromLibrary(library.target, library.field, sources)}
          onClose={() => setLibrary(undefined)}
        />
      )}
    </OverlayFrame>
  );
}

function PlanBar({ store, filling, onLeavePlan }: { store: RunFormStore; filling: RowFilling; onLeavePlan(): void }) {
  const { form, plans, update } = store;
  // The success message depends on the result of `savePlan`; with a falsy one there is no toast.
  const save = filling.attempt(async () => (await store.savePlan()) && toast.success('方案已保存'));
  const select = filling.attempt(async (planId: string) => {
    // The empty id is the option for a one-off configuration. Leaving the plan also unticks
    // remembering, because the start would otherwise store these values as the default plan.
    // Selecting a plan later doesn't tick it again.
    if (!planId) onLeavePlan();
    await store.selectPlan(planId);
  });
  return (
    <Stack spacing={0.75}>
      <FieldRow>
        <ChoiceInput
          label="执行方案"
          value={form.planId}
          options={[{ value: '', label: '本次临时配置' }, ...plans.map(({ id, name }) => ({ value: id, label: name }))]}
          onValueChange={select}
        />
        <TextInput label="方案名称" value={form.planName} onValueChange={planName => update({ planName })} />
        <Button variant="outlined" sx={{ height: 37 }} onClick={save}>
          保存方案
        </Button>
        {form.planId && (
          <Button color="error" sx={{ height: 37 }} onClick={filling.attempt(store.removePlan)}>
            删除方案
          </Button>
        )}
      </FieldRow>
      <Note>文字与字段对应关系会跨设备同步；本机文件需在新设备重新选择</Note>
    </Stack>
  );
}

interface SingleTaskProps {
  store: RunFormStore;
  filling: RowFilling;
  onLibrary(target: Target, field: RunParamField): void;
}

/**
 * Draws one row of controls per field for the first task, and relies on the form having at least
 * one. Changes go through `filling`, not directly into the store.
 */
function SingleTask({ store: { form, fields }, filling, onLibrary }: SingleTaskProps) {
  const [task] = form.tasks;
  // The inputs show the values that the run will really use, with the fixed ones laid over the
  // task's own.
  const values = applyFixedValues(task.values, form.fixedValues);
  return fields.map(field => {
    // A uniform value overrides the row's value, so it is the one shown and edited.
    const target = Object.hasOwn(form.fixedValues, field.name) ? 'column' : task.key;
    const button = (text: string, onClick: () => void) => (
      <Button variant="outlined" color="inherit" sx={{ height: 37 }} onClick={onClick}>
        {text}
      </Button>
    );
    // For a uniform value the helper text warns that an edit reaches all tasks. Files and ordinary
    // strings can also come from the library, but a secret string can't.
    return (
      <Stack key={field.name} direction="row" spacing={1} sx={{ alignItems: 'flex-start' }}>
        <ValueInput
          field={field}
          label={fieldLabel(field)}
          helperText={target === 'column' ? '方案中整列统一的内容，修改后对所有任务生效' : undefined}
          value={values[field.name]}
          onChange={value => filling.setValue(target, field, value)}
        />
        {isPathField(field) && button(field.type === 'file' ? '选择文件' : '选择文件夹', () => filling.pickPaths(target, field))}
        {(field.type === 'file' || field.type === 'string') && !field.secret && button('资料库', () => onLibrary(target, field))}
      </Stack>
    );
  });
}
