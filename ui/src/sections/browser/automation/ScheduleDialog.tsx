/*
 * Edits the schedule on which one skill runs by itself, read from and saved to the desktop host.
 * The dialog loads the stored schedule, fills gaps with defaults and checks the form before
 * saving. The fields shown depend on the chosen cadence, but values of hidden fields stay in the
 * form and are saved along. Notes between the fields tell which content a scheduled run will use
 * and whether a password is needed first.
 */
import type { BrowserSkillSchedule } from '../../../../../common/bridge/browser';
import type { BrowserSkill } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import {
  Box,
  FormDialog,
  type FormStore,
  NoticeAlert,
  OverlayFrame,
  type Problems,
  RegionalLoading,
  Stack,
  TimePicker,
  ToggleButton,
  ToggleButtonGroup,
  Typography,
  useRecord,
  useSave,
} from '../../../kit';
import { ChoiceInput, NumberInput, Toggle } from '../editor/fields';
import { Caution, Note } from '../editor/panels';
import { prepareRun } from '../run/runController';
import { getLocalRunPlan } from '../run/runPlans';
import { formatSkillTime, isRunnableSkill, scheduleSummaryText, scheduleWeekdays } from './skillTexts';

const title = '定时自动执行';
const cadences = { daily: '按天', weekly: '按周', monthly: '按月', interval: '每隔几个小时' };
const concurrencies = { 'queue-site': '同网站排队（推荐）', parallel: '允许同时执行' };
/**
 * Needs the same keys as concurrencies, since the hint is looked up by the chosen mode.
 */
const concurrencyHints = {
  'queue-site': '同一网站的任务依次执行，其他网站仍可同时执行',
  parallel: '立即打开独立窗口并行执行；同一账号写操作可能互相影响',
};

/**
 * With null the form opens as enabled, daily at 09:00, though nothing is stored until the user
 * saves. The ?? operator keeps stored values such as false or an empty list of days;
 * concurrencyMode uses ||, so any falsy mode becomes 'queue-site'.
 */
const toSettings = (stored: BrowserSkillSchedule | null) => ({
  enabled: stored?.enabled ?? true,
  cadence: stored?.cadence ?? 'daily',
  time: stored?.time ?? '09:00',
  daysOfWeek: stored?.daysOfWeek ?? [1],
  dayOfMonth: stored?.dayOfMonth ?? 1,
  intervalHours: stored?.intervalHours ?? 4,
  limitToTimeRange: stored?.limitToTimeRange ?? false,
  windowStart: stored?.windowStart ?? '09:00',
  windowEnd: stored?.windowEnd ?? '18:00',
  concurrencyMode: stored?.concurrencyMode || 'queue-site',
});
/**
 * Derived from the defaults, so a setting added there also reaches the form and its checks.
 */
type BrowserScheduleSettings = ReturnType<typeof toSettings>;

/**
 * Each rule looks at a field just when it matters, so an empty list of days doesn't block a daily
 * schedule. The window times are compared as text, which works for zero-padded 24-hour values:
 * '09:00' to '18:00' passes, while equal times or '22:00' to '06:00' are refused, so a window
 * can't cross midnight. A skill whose isEnabled is missing counts as allowed.
 */
const problemsOf = (form: BrowserScheduleSettings, skill: BrowserSkill): Problems<BrowserScheduleSettings> => [
  form.cadence === 'weekly' && form.daysOfWeek.length === 0 && ['daysOfWeek', '请至少选择一个星期'],
  form.enabled && skill.isEnabled === false && ['enabled', '请先开启“允许梧宝使用”，再启用定时自动执行'],
  form.cadence === 'interval' && form.limitToTimeRange && form.windowStart >= form.windowEnd && ['windowEnd', '结束时间必须晚于开始时间'],
];

/** Edits the schedule of a skill on this computer. */
export function ScheduleDialog({ skill, onClose }: { skill: BrowserSkill; onClose(): void }) {
  // Turns a missing schedule or a missing desktop host into null, because undefined has to keep
  // meaning that nothing has loaded yet.
  const { value: stored, error } = useRecord('browser-schedule', skill.id, async id => (await qiwu?.browser.scheduleGet(id)) ?? null);
  // A save can succeed and still bring a warning from the host. That warning becomes the success
  // text, which is why the success tone is 'error'.
  const save = useSave(
    'browser-schedules',
    async (form: BrowserScheduleSettings) => {
      // Reading does without the desktop host, but saving must fail there, or the dialog would
      // report a schedule that nobody stored.
      if (!qiwu) throw new Error('定时执行需要在桌面端设置');
      // The skill's own fields follow the spread, so they win over anything of the same name in
      // the form.
      return qiwu.browser.scheduleSave({ ...form, skillId: skill.id, skillName: skill.name, siteOrigin: skill.siteOrigin ?? '' });
    },
    { success: ({ warning = '' }) => warning, successTone: 'error', failure: '保存定时设置失败', report: 'caller' },
  );
  // FormDialog is mounted after loading, so its start values come from the stored schedule. Null
  // passes this check and leads to the defaults.
  if (stored === undefined)
    return (
      <OverlayFrame title={title} width={520} onClose={onClose}>
        {error ? <NoticeAlert severity="error">{`读取定时设置失败：${error}`}</NoticeAlert> : <RegionalLoading />}
      </OverlayFrame>
    );
  return (
    <FormDialog
      title={title}
      width={520}
      start={toSettings(stored)}
      problemsOf={form => problemsOf(form, skill)}
      problemsAs="line"
      submitText="保存设置"
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => <ScheduleFields skill={skill} stored={stored} form={form} />}
    </FormDialog>
  );
}

function ScheduleFields({
  skill,
  stored,
  form,
}: {
  skill: BrowserSkill;
  /**
   * The last saved schedule, or null. The summary below the toggle and the next run time read from
   * here, so they don't follow unsaved edits.
   */
  stored: BrowserSkillSchedule | null;
  form: FormStore<BrowserScheduleSettings>;
}) {
  const { values, set } = form;
  const { cadence, enabled } = values;
  const plan = getLocalRunPlan(skill.id);
  // Filled when a runnable skill has no saved plan. Any field leads to the note about recorded
  // content, and one secret field among them adds the password caution. With a plan the list is
  // empty and neither appears.
  const recorded = !plan && isRunnableSkill(skill) ? prepareRun(skill).fields : [];
  // One builder serves the three time settings; the field name picks both the value read and the
  // key written.
  const time = (field: 'time' | 'windowStart' | 'windowEnd', label: string) => (
    <TimePicker fullWidth label={label} value={values[field]} onChange={value => set({ [field]: value })} />
  );
  // Whole numbers start at 1 and end at max: 31 for the day of the month, 720 for the interval in
  // hours.
  const number = (field: 'dayOfMonth' | 'intervalHours', label: string, max: number, hint?: string) => (
    <NumberInput
      label={label}
      whole
      min={1}
      max={max}
      helperText={hint}
      value={values[field]}
      onValueChange={value => set({ [field]: Number(value) })}
    />
  );
  // Changing the cadence sets that value alone, so going from weekly to daily and back brings the
  // chosen days up again. The window pickers need both the interval cadence and the limit switched
  // on, the same condition under which problemsOf compares them.
  return (
    <Stack spacing={2}>
      <Box>
        <Typography variant="subtitle2" component="p">
          {skill.name}
        </Typography>
        <Note>按当前设备的本地时间执行。桌面端未运行时不会补跑错过的任务。</Note>
        {plan && <Note>{`执行内容：使用已保存方案“${plan.name}”。`}</Note>}
        {recorded.length > 0 && <Note>执行内容：没有已保存的方案，每次都使用录制时的内容。</Note>}
      </Box>
      {recorded.some(({ secret }) => secret) && (
        <Caution>这个技能需要密码。请先在这台电脑上执行一次并记住执行设置，定时任务才能登录。</Caution>
      )}
      <Box>
        <Toggle label="启用定时自动执行" checked={enabled} onValueChange={on => set({ enabled: on })} />
        <Note>{enabled ? scheduleSummaryText(stored) : '停用后不会再触发'}</Note>
      </Box>
      <ChoiceInput label="执行周期" value={cadence} options={cadences} onValueChange={next => set({ cadence: next })} />
      {cadence !== 'interval' && time('time', '执行时间')}
      {cadence === 'weekly' && (
        <Box>
          <Note>执行日期</Note>
          <ToggleButtonGroup
            fullWidth
            size="small"
            color="primary"
            aria-label="执行日期"
            value={values.daysOfWeek}
            onChange={(_, daysOfWeek) => set({ daysOfWeek })}
          >
            {scheduleWeekdays.map(([day, name]) => (
              <ToggleButton key={day} value={day}>
                {name}
              </ToggleButton>
            ))}
          </ToggleButtonGroup>
        </Box>
      )}
      {cadence === 'monthly' && number('dayOfMonth', '每月日期', 31, '短月份没有该日期时，按当月最后一天执行')}
      {cadence === 'interval' && number('intervalHours', '间隔小时数', 720)}
      {cadence === 'interval' && (
        <Toggle label="限制执行时间范围" checked={values.limitToTimeRange} onValueChange={limitToTimeRange => set({ limitToTimeRange })} />
      )}
      {cadence === 'interval' && values.limitToTimeRange && (
        <Stack direction="row" spacing={2}>
          {time('windowStart', '开始时间')}
          {time('windowEnd', '结束时间')}
        </Stack>
      )}
      <ChoiceInput
        label="同时到点时"
        value={values.concurrencyMode}
        options={concurrencies}
        helperText={concurrencyHints[values.concurrencyMode]}
        onValueChange={concurrencyMode => set({ concurrencyMode })}
      />
      {enabled && stored?.nextRunAt && <Note>{`当前计划下次执行：${formatSkillTime(stored.nextRunAt)}`}</Note>}
    </Stack>
  );
}
