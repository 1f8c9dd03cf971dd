/*
 * Provides the dialogs for inviting a candidate to an interview and for adding or editing an
 * interview round. Times pass through one normalising function on their way into the form and out
 * to the server, so they can be compared as text to the minute. The round dialog converts between
 * stored interviews and form values with a pair of functions, and uses the same conversion when it
 * reads a round again. Both dialogs call `onSaved` only after the request has succeeded.
 */
import type { HrInterviewFields, HrInterviewResult, HrRecruitmentInterview, HrRecruitmentProgress } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  BeijingDateTimePicker,
  Box,
  currentBeijingValue,
  DetailGrid,
  type FieldDefinition,
  type FieldProps,
  FormDialog,
  findInList,
  normalizeBeijingValue,
  type Picked,
  TextField,
  toBeijingValue,
  useSave,
} from '../../../../kit';
import { ChoiceField } from '../ChoiceField';
import { EmployeeField } from '../EmployeeField';
import { stack } from '../pieces';
import { interviewResults } from '../recruitmentCodes';

/** Converts a stored time to Beijing time, to the minute. Text that isn't a time is returned unchanged. */
export const normaliseInterviewTime = (text: string): string =>
  normalizeBeijingValue(toBeijingValue(text, 'datetime'), 'datetime', 'minute') || text;

/**
 * Cut to the minute like the picked time. With seconds left in, an invitation for the current
 * minute would count as being in the past.
 */
const currentMinute = () => normaliseInterviewTime(currentBeijingValue('datetime'));

/**
 * The field's own properties come first, so a caller can't turn off `required` or the minute
 * precision.
 */
function TimeField({ helperText = '北京时间，精确到分钟', ...field }: FieldProps<string> & { min?: string }) {
  return <BeijingDateTimePicker {...field} required alwaysShrinkLabel mode="datetime" timePrecision="minute" helperText={helperText} />;
}

interface DialogProps {
  row: HrRecruitmentProgress;
  /**
   * Runs after the server has accepted the change, not when the user submits.
   */
  onSaved(): void;
  onClose(): void;
}

export function InterviewInviteDialog({ row, onSaved, onClose }: DialogProps) {
  const invite = useSave(
    'hr-candidates',
    ({ time }: { time: string }, call) =>
      enterpriseApi.inviteHrRecruitmentProgressCandidate(row.id, normaliseInterviewTime(time), call.requestKey).then(onSaved),
    { success: '候选人邀约成功', failure: '候选人邀约失败' },
  );
  // An empty time fails both checks, since empty text sorts before any other, so the request to
  // choose a time is listed first. The current minute is computed again at each check and not
  // fixed when the dialog opens: a time that was valid then can be refused later.
  return (
    <FormDialog
      width="small"
      title="邀约面试"
      subtitle="确定候选人的面试时间"
      closeLabel="关闭邀约弹框"
      submitText="确认邀约"
      busyText="邀约中…"
      start={{ time: '' }}
      ready={({ time }) => !!time}
      problemsAs="field"
      problemsOf={({ time }) => [!time && ['time', '请选择邀约时间'], time < currentMinute() && ['time', '邀约时间不能早于当前时间']]}
      onSubmit={invite.run}
      onClose={onClose}
    >
      {form => (
        <Box sx={{ ...stack, gap: 2.5 }}>
          <DetailGrid values={[['候选人', row.candidateName || '未命名候选人']]} />
          <TimeField {...form.field('time')} label="邀约时间" min={currentMinute()} />
        </Box>
      )}
    </FormDialog>
  );
}

interface RoundForm {
  scheduledAt: string;
  /**
   * Undefined until someone is picked. The name is for display; only the id is sent.
   */
  interviewer: Picked | undefined;
  stageName: string;
  /**
   * Plain text, because the choice field works with text. The payload casts it to the result type,
   * which relies on the options being valid results.
   */
  resultStatus: string;
  conclusion: string;
}

/**
 * Serves both adding and editing. Unlike the invitation, the time has no lower limit, so an
 * interview that has already taken place can be recorded with its result.
 */
const roundFields: FieldDefinition<RoundForm>[] = [
  { key: 'scheduledAt', label: '面试时间', required: '请选择面试时间', control: field => <TimeField {...field} /> },
  {
    key: 'interviewer',
    label: '面试官',
    required: '请选择面试官',
    placeholder: '请选择面试官',
    hint: '从当前团队员工档案中选择',
    control: field => <EmployeeField {...field} title="选择面试官" />,
  },
  { key: 'stageName', label: '面试标题', required: '请输入面试标题', maxLength: 80 },
  {
    key: 'resultStatus',
    label: '面试结论',
    required: true,
    control: field => <ChoiceField {...field} options={interviewResults.options} />,
  },
  {
    key: 'conclusion',
    label: '文字评价（选填）',
    placeholder: '填写本轮面试评价、候选人表现或后续建议',
    wide: true,
    // `onChange` is taken out of the spread because the text field reports an event while the form
    // expects the text. The limit of 5000 appears in both the counter and the input, and the two
    // have to change together.
    control: ({ onChange, ...field }) => (
      <TextField
        {...field}
        fullWidth
        multiline
        minRows={4}
        maxRows={12}
        helperText={`${field.value.length}/5000`}
        onChange={event => onChange(event.target.value)}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { maxLength: 5000 } }}
      />
    ),
  },
];

/**
 * A conclusion of only spaces is sent as undefined. The empty interviewer id merely satisfies the
 * type, as the form requires an interviewer.
 */
const toRoundPayload = (form: RoundForm): HrInterviewFields => ({
  scheduledAt: normaliseInterviewTime(form.scheduledAt),
  interviewerId: form.interviewer?.id ?? '',
  stageName: form.stageName.trim(),
  resultStatus: form.resultStatus as HrInterviewResult,
  conclusion: form.conclusion.trim() || undefined,
});

/**
 * A new round starts at the current minute with a pending result, and its title counts on from the
 * existing rounds: with two present it is "3面". An edited round keeps its stored title unless that
 * is empty.
 */
const toRoundForm = ({ interviews }: HrRecruitmentProgress, interview?: HrRecruitmentInterview): RoundForm => ({
  scheduledAt: interview ? normaliseInterviewTime(interview.scheduledAt) : currentMinute(),
  interviewer: interview && { id: interview.interviewerId, name: interview.interviewerName },
  stageName: interview?.stageName || `${interviews.length + 1}面`,
  resultStatus: interview?.resultStatus ?? 'pending',
  conclusion: interview?.conclusion ?? '',
});

/**
 * Reads the round again through the candidate list, in pages of 100, with the name to narrow the
 * search and the id to identify the row. The answer has the same form as the dialog's start
 * values, so the two can be compared field by field.
 */
async function readRound({ id, candidateName }: HrRecruitmentProgress, interviewId: string): Promise<RoundForm> {
  const list = (page: number, keyword?: string) => enterpriseApi.listHrRecruitmentProgress({ keyword, page, pageSize: 100 });
  const row = await findInList(id, list, candidateName);
  const interview = row.interviews.find(interview => interview.id === interviewId);
  // Without this the conversion would get no interview and return the defaults of a new round, as
  // if they were the stored values.
  if (!interview) throw new Error('这轮面试已被删除');
  return toRoundForm(row, interview);
}

/** Adds a round, or edits the given one. */
export function InterviewRoundDialog({ row, interview, onSaved, onClose }: DialogProps & { interview?: HrRecruitmentInterview }) {
  // An existing round is wrapped in an object because the update takes its id from
  // `stored.interview.id`. A new round passes undefined and is created instead, with the key that
  // the create call takes.
  const save = useSave(
    'hr-candidates',
    (form: RoundForm, call) =>
      call
        .store(
          interview && { interview },
          key => enterpriseApi.createHrRecruitmentProgressInterview(row.id, toRoundPayload(form), key),
          stored => enterpriseApi.updateHrRecruitmentProgressInterview(row.id, stored.interview.id, toRoundPayload(form)),
        )
        .then(onSaved),
    { success: interview ? '面试轮次已更新' : '面试轮次已添加', failure: '面试轮次保存失败' },
  );
  // Only an edited round has a stored version to read again, so `stored` stays undefined when
  // adding.
  return (
    <FormDialog<RoundForm>
      title={interview ? '编辑面试轮次' : '添加面试轮次'}
      subtitle={`${row.candidateName || '未命名候选人'} · 面试安排与结论`}
      closeLabel="关闭面试轮次弹框"
      submitText={interview ? '保存修改' : '添加轮次'}
      start={toRoundForm(row, interview)}
      stored={interview && { read: () => readRound(row, interview.id) }}
      fields={roundFields}
      columns={2}
      problemsAs="field"
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
