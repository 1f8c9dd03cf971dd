/*
 * Creates or edits a job in a drawer and can have AI write its description. The drawer owns two
 * calls: one saves the form, the other generates text from an outline of it. Generation writes its
 * result into the form and does not save the job, so the user still has to submit. While it runs,
 * the drawer is told to wait and the description is read-only.
 */
import type { ReactNode } from 'react';
import { type HrJobOutline, type HrRecruitmentJob, hrEducationLabels, hrExperienceLabels } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  Box,
  Button,
  choicesOf,
  confirm,
  currentBeijingValue,
  DateField,
  DepartmentTreeSelect,
  FormDialog,
  type FormStore,
  isHrFeatureEnabled,
  NumberTextField,
  type Save,
  SparkIcon,
  Spinner,
  TextField,
  toast,
  useSave,
  useStoredRow,
} from '../../../../kit';
import { ChoiceField } from '../ChoiceField';
import { EmployeeField } from '../EmployeeField';
import { EditorSection, twoColumns } from '../pieces';
import { type JobForm, jobLabels, jobProblems, outlineOf, toJobForm, toJobPayload } from './jobForm';

type Generation = Save<HrJobOutline, { jobDescription: string }>;

/**
 * Reads the job again by its id, for useStoredRow to compare with what the form started from.
 */
const readJob = async ({ id }: HrRecruitmentJob) => (await enterpriseApi.getHrRecruitmentJob(id)).job;

export function JobEditorDrawer({ job, onClose }: { job?: HrRecruitmentJob; onClose(): void }) {
  // latest is handed on when an existing job is saved, where toJobPayload takes its current value
  // beside the form. For a new job there is no row to follow.
  const { latest, stored } = useStoredRow(job, readJob, toJobForm);
  // An existing job goes in as the stored value and is updated; a new one gives undefined and is
  // created with the key of the call. The update takes its id from the parameter stored, not from
  // the prop, and that parameter hides the outer stored of useStoredRow.
  const save = useSave(
    'hr-jobs',
    (form: JobForm, call) =>
      call.store(
        job && { job },
        key => enterpriseApi.createHrRecruitmentJob(toJobPayload(form), key),
        stored => enterpriseApi.updateHrRecruitmentJob(stored.job.id, toJobPayload(form, latest.current)),
      ),
    { failure: '岗位保存失败' },
  );
  // The empty list names no data to refresh, because a generated description changes nothing but
  // the open form.
  const generation = useSave([], (outline: HrJobOutline) => enterpriseApi.generateHrRecruitmentJobDescription(outline), {
    success: '岗位描述已生成',
    failure: 'AI 生成岗位描述失败，请稍后重试',
  });
  return (
    <FormDialog
      as="drawer"
      width={920}
      title={job ? '编辑岗位' : '发布新岗位'}
      subtitle="填写岗位信息并发布招聘"
      closeLabel="关闭"
      submitText={job ? '保存修改' : '发布岗位'}
      start={toJobForm(job)}
      stored={stored && { ...stored, labelOf: ([name]) => jobLabels[name] }}
      problemsOf={form => jobProblems(form, currentBeijingValue('date'), isHrFeatureEnabled('department'))}
      problemsAs="warning"
      waiting={generation.busy}
      askBeforeDiscard={{
        title: '关闭岗位编辑',
        message: '岗位信息尚未保存，关闭后本次修改将不会保留。',
        confirmText: '确认关闭',
        cancelText: '继续编辑',
      }}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => <JobFields form={form} job={job} generation={generation} />}
    </FormDialog>
  );
}

/**
 * Puts a choice with the value '' first, so that a requirement once chosen can be taken back.
 */
const optionalChoices = (labels: Record<string, string>, none: string) => [{ value: '', label: none }, ...choicesOf(labels)];

function JobFields({ form, job, generation }: { form: FormStore<JobForm>; job?: HrRecruitmentJob; generation: Generation }) {
  // Gives the shared props of a field whose value is text. The recruiter is left out because its
  // value is an object with id and name; it is bound through form.field directly.
  const text = (key: Exclude<keyof JobForm, 'recruiter'>, label?: string) => ({ ...form.field(key), label, fullWidth: true });
  return (
    <>
      <EditorSection title="基本信息">
        <Box sx={twoColumns}>
          {isHrFeatureEnabled('department') && (
            <DepartmentTreeSelect
              {...text('hiringDepartmentId', '用人部门')}
              required
              placeholder="请选择用人部门"
              valueLabel={job?.hiringDepartmentName}
            />
          )}
          <TextField {...text('title', '岗位名称')} required placeholder="例如：高级前端工程师" />
          <NumberTextField {...text('headcount', '招聘人数')} required />
          <TextField {...text('workLocation', '工作地点')} placeholder="例如：杭州·滨江" />
          <DateField {...text('deadline', '截止日期')} minDate={currentBeijingValue('date')} />
          <EmployeeField
            {...form.field('recruiter')}
            label="招聘负责人（选填）"
            placeholder="请选择招聘负责人"
            title="选择招聘负责人"
            clearLabel="清除招聘负责人"
          />
        </Box>
      </EditorSection>
      <EditorSection title="任职要求">
        <Box sx={twoColumns}>
          <Range name="薪资范围">
            <NumberTextField {...text('salaryMinK', '最低薪资（K）')} />—
            <NumberTextField {...text('salaryMaxK', '最高薪资（K）')} />
          </Range>
          <ChoiceField {...text('experienceRequirement', '经验要求')} options={optionalChoices(hrExperienceLabels, '请选择经验要求')} />
          <Range name="年龄要求">
            <NumberTextField {...text('ageMin', '最低年龄')} />—<NumberTextField {...text('ageMax', '最高年龄')} />
          </Range>
          <ChoiceField {...text('educationRequirement', '最低学历')} options={optionalChoices(hrEducationLabels, '请选择最低学历')} />
        </Box>
      </EditorSection>
      <EditorSection title="岗位描述" action={<GenerateButton form={form} generation={generation} />}>
        {/* Read-only during generation, because the result replaces the text. */}
        <TextField
          {...text('jobDescription')}
          required
          multiline
          minRows={9}
          placeholder="请输入岗位职责、任职要求等内容…"
          slotProps={{ htmlInput: { 'aria-label': '岗位描述', readOnly: generation.busy } }}
        />
      </EditorSection>
      <EditorSection title="其他信息">
        <TextField
          {...text('specialRequirements', '特殊要求（选填）')}
          multiline
          minRows={3}
          placeholder="例如：需要出差、持有特定证书等…"
        />
      </EditorSection>
    </>
  );
}

/**
 * Joins two number fields under one spoken name, since a minimum and a maximum belong together for
 * a screen reader.
 */
const Range = ({ name, children }: { name: string; children: ReactNode }) => (
  <Box role="group" aria-label={name} sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
    {children}
  </Box>
);

/**
 * Works in three steps: check that the outline is complete, ask before overwriting, then generate.
 * The text in the form stays as it was until a result has arrived.
 */
function GenerateButton({ form, generation }: { form: FormStore<JobForm>; generation: Generation }) {
  async function press() {
    const { outline, missing } = outlineOf(form.values);
    // The names of what is missing are joined into one warning and no request is sent.
    if (missing.length > 0) return toast.warning(`请先完善以下信息：${missing.join('、')}`);
    // Kept as a function because it runs either at once or after the confirmation.
    const generate = async () => {
      const outcome = await generation.run(outline);
      // After a failure the old description remains. After a success jobDescription is the one
      // field set, so values entered elsewhere in the meantime are not replaced by the outline's.
      if (outcome.ok) form.set({ jobDescription: outcome.value.jobDescription });
    };
    // A description of blanks alone counts as empty and is replaced without a question.
    if (!form.values.jobDescription.trim()) return generate();
    await confirm(
      { title: '重新生成岗位描述', message: '当前岗位描述将被 AI 生成内容覆盖，是否继续？', confirmText: '确认生成' },
      generate,
    );
  }
  return (
    <Button
      disabled={generation.busy}
      startIcon={generation.busy ? <Spinner placement="inline" aria-hidden /> : <SparkIcon />}
      onClick={press}
    >
      {generation.busy ? '生成中…' : 'AI 智能生成'}
    </Button>
  );
}
