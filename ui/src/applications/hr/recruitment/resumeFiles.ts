/*
 * Gives candidate and mailbox résumés one common shape, so that preview and download code needn't
 * know which endpoints belong to which record. Both factories close over the record's id and send
 * no request until a method is called. The download hook accepts either kind and saves the content
 * under the stored file name.
 */
import type {
  HrRecruitmentCandidateDetail,
  HrRecruitmentEmailResume,
  PreviewTarget,
  ResumePreviewManifest,
} from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { saveContentAsFile, useSave } from '../../../kit';

/** A résumé file with its API calls, which differ between candidates and mailbox résumés. */
export interface ResumeFile {
  candidateName: string;
  /** Empty when there is no file. */
  fileName: string;
  manifest(): Promise<ResumePreviewManifest>;
  content(target: PreviewTarget): Promise<Blob>;
  download(): Promise<Blob>;
}

export const candidateResume = ({ id, candidateName, resumeFileName }: HrRecruitmentCandidateDetail): ResumeFile => ({
  candidateName,
  fileName: resumeFileName,
  manifest: () => enterpriseApi.getHrRecruitmentResumePreviewManifest(id),
  content: target => enterpriseApi.getHrRecruitmentResumePreviewBlob(id, target),
  download: () => enterpriseApi.downloadHrRecruitmentResume(id),
});

export const mailResume = ({ id, candidateName, attachmentName }: HrRecruitmentEmailResume): ResumeFile => ({
  candidateName,
  fileName: attachmentName,
  manifest: () => enterpriseApi.getHrRecruitmentEmailResumePreviewManifest(id),
  content: target => enterpriseApi.getHrRecruitmentEmailResumePreviewBlob(id, target),
  download: () => enterpriseApi.downloadHrRecruitmentEmailResume(id),
});

/**
 * An empty `fileName` must fall through too, hence `||`: '' is saved as `resume`, without an
 * extension. The empty list names no cached data, as a download changes none.
 */
export const useResumeDownload = () =>
  useSave([], async (file: ResumeFile) => saveContentAsFile(await file.download(), file.fileName || 'resume'), { failure: '简历下载失败' });
