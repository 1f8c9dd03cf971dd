/*
 * Uploads a chosen résumé file and creates a candidate from it, as two requests within one save.
 * Choosing a file only checks its extension and keeps it in state; the upload starts on submit,
 * and its reply supplies the file fields of the candidate. Job and source live in the form, the
 * file outside it, so submitting merges the two.
 */
import { useState } from 'react';
import type { HrRecruitmentJob } from '../../../../../../common/api/hr';
import { enterpriseApi, uploadResumeFile } from '../../../../api';
import { Box, chooseFiles, FileDrop, FormDialog, LinearProgress, Typography, toast, useSave } from '../../../../kit';
import { ChoiceField, jobChoices } from '../ChoiceField';
import { stack } from '../pieces';
import { candidateSources } from '../recruitmentCodes';

type ResumeForm = { jobId: string; source: string };

export function AddResumeDialog({ jobs, onClose }: { jobs: HrRecruitmentJob[]; onClose(): void }) {
  /** `number` identifies each chosen file, so that a retry doesn't upload it again; the server matches the candidate by the file's URL. */
  const [choice, setChoice] = useState<{ file: File; number: number }>();
  const [percent, setPercent] = useState(0);

  const save = useSave(
    'hr-candidates',
    async ({ jobId, source, file, number }: ResumeForm & { file: File; number: number }, call) => {
      const stored = await call.once(`upload ${number}`, () => uploadResumeFile(file, setPercent));
      const resume = { resumeFileName: stored.originalName || file.name, resumeFileUrl: stored.fileUrl, resumeMimeType: stored.mimeType };
      await enterpriseApi.createHrRecruitmentCandidate({ ...resume, jobId: jobId || null, source }, call.requestKey);
    },
    { failure: '添加简历失败' },
  );

  async function add([file]: File[]) {
    // An empty list keeps the earlier choice. Of several dropped files only the first is used.
    if (!file) return;
    // Dropped files don't pass through the picker's `accept`, so the ending is checked here:
    // `CV.PDF` passes, `cv.docx.zip` doesn't.
    if (!/\.(pdf|docx?)$/i.test(file.name)) return toast.warning('仅支持 PDF、DOC 或 DOCX');
    // The first file gets 1 and the next 2, even if the same file is chosen again, which therefore
    // counts as a new upload.
    setChoice(before => ({ file, number: (before?.number ?? 0) + 1 }));
    // Otherwise the bar would start at the previous file's figure, such as 100% when its upload
    // succeeded but creating the candidate failed.
    setPercent(0);
  }

  // The assertion `choice!` relies on `blocked` holding back submission until a file is chosen.
  return (
    <FormDialog<ResumeForm>
      title="添加简历"
      width={520}
      submitText="上传并解析"
      busyText="上传并解析"
      start={{ jobId: '', source: 'social' }}
      blocked={!choice}
      onSubmit={form => save.run({ ...form, ...choice! })}
      onClose={onClose}
    >
      {form => (
        <Box sx={{ ...stack, gap: 2.5 }}>
          <FileDrop
            intake={{ busy: save.busy, add, choose: async () => add(await chooseFiles({ accept: '.pdf,.doc,.docx' })) }}
            title={choice?.file.name ?? '选择或拖入简历文件'}
            hint="支持 PDF、DOC、DOCX，上传后自动执行本地规则解析。"
          />
          <ChoiceField {...form.field('jobId')} label="应聘岗位（选填）" options={jobChoices(jobs, '暂不关联岗位')} />
          <ChoiceField {...form.field('source')} label="来源" required options={candidateSources.options} />
          {save.busy && (
            <div>
              <Typography variant="caption">上传进度 {percent}%</Typography>
              <LinearProgress variant="determinate" value={percent} aria-label="上传进度" />
            </div>
          )}
        </Box>
      )}
    </FormDialog>
  );
}
