/*
 * Edits the basic data of a candidate in a small form dialog. The form holds strings throughout:
 * toProfileForm turns a candidate into them, both for the start and for the stored state read from
 * the server, and saving turns an empty job back into null. A caller can replace the save call and
 * hide the source.
 */
import type { HrCandidateProfile, HrRecruitmentCandidate, HrRecruitmentJob } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { type FieldDefinition, FormDialog, useSave } from '../../../kit';
import { ChoiceField, jobChoices } from './ChoiceField';
import { candidateSources } from './recruitmentCodes';

type ProfileForm = Record<keyof HrCandidateProfile, string>;

/**
 * Both the start and the stored state pass through here, so that the same candidate gives the same
 * text in a comparison. A null job becomes '' and an empty source becomes other.
 */
const toProfileForm = ({ candidateName, email, phone, jobId, source }: HrRecruitmentCandidate): ProfileForm => ({
  candidateName,
  email,
  phone,
  jobId: jobId ?? '',
  source: source || 'other',
});
const readProfile = async (id: string) => toProfileForm((await enterpriseApi.getHrRecruitmentCandidate(id)).candidate);

export function CandidateProfileDialog({
  candidate,
  jobs,
  title = '编辑简历数据',
  showSource = true,
  saveProfile = enterpriseApi.updateHrRecruitmentCandidateProfile,
  onSaved,
  onClose,
}: {
  candidate: HrRecruitmentCandidate;
  jobs: HrRecruitmentJob[];
  title?: string;
  showSource?: boolean;
  /**
   * Gets the profile with jobId as null when no job is chosen. A rejection keeps onSaved from
   * being called.
   */
  saveProfile?(candidateId: string, profile: HrCandidateProfile): Promise<unknown>;
  onSaved(): void;
  onClose(): void;
}) {
  const save = useSave(
    'hr-candidates',
    (form: ProfileForm) => saveProfile(candidate.id, { ...form, jobId: form.jobId || null }).then(onSaved),
    {
      failure: '简历数据保存失败',
    },
  );
  const fields: FieldDefinition<ProfileForm>[] = [
    { key: 'candidateName', label: '姓名', required: true },
    { key: 'email', label: '邮箱' },
    { key: 'phone', label: '电话' },
    { key: 'jobId', label: '应聘岗位（选填）', control: field => <ChoiceField {...field} options={jobChoices(jobs, '暂不关联岗位')} /> },
    {
      key: 'source',
      label: '来源',
      shown: () => showSource,
      control: field => <ChoiceField {...field} options={candidateSources.options} />,
    },
  ];
  return (
    <FormDialog
      title={title}
      width="small"
      start={toProfileForm(candidate)}
      stored={{
        read: () => readProfile(candidate.id),
        // Turns a stored value into the label that the select shows: '' for jobId gives 暂不关联岗位. A
        // job that is not in jobs has no label and gives undefined.
        textOf: (value, [name]) =>
          (name === 'jobId' ? jobChoices(jobs, '暂不关联岗位') : candidateSources.options).find(option => option.value === value)?.label,
      }}
      fields={fields}
      ready={form => !!form.candidateName.trim()}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
