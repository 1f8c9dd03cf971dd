/*
 * Turns the collected sources into an archive payload. `planTasks` makes one task for each
 * document, and the runner goes through them in order, handing each the payload left by the one
 * before. A task has two stages: the first uploads and attaches the file, and the second, run only
 * in `ai` mode, has the server parse it and merges the result. Typed fields are laid over the
 * payload last. Progress goes out through `onTasks` as fresh arrays, and a task's failure is
 * recorded on it instead of being thrown.
 */
import {
  cloneArchivePayload,
  type HrArchiveFile,
  type HrAttachmentCategory,
  type HrEmployeeArchivePayload as Payload,
} from '../../../../../../common/api/hr';
import { enterpriseApi, uploadDocumentFile } from '../../../../api';
import { sentenceOf } from '../../../../kit';
import { archivePhotosCategory, attachmentLabels } from '../model/archiveFields';
import { addEducationCertificate, appendArchiveAttachment, archiveGroup, compactArchiveValues } from '../model/archivePayload';
import { appendParsedContract, foldRepeatedEducation, mergeDocumentParseResult, mergeProfileParseResult } from '../model/mergeReadings';
import { uploadArchiveImage } from '../uploadArchiveImage';
import type { EmployeeArchiveIntakeSources, EmployeeArchiveQuickCreate } from './intakeSources';

export interface EmployeeArchiveIntakeTask {
  id: string;
  label: string;
  status: 'queued' | 'uploading' | 'recognizing' | 'completed' | 'failed';
  /**
   * Percentage from 0 to 100, shown while uploading. A failed task keeps the value it had reached.
   */
  progress: number;
  errorMessage?: string;
}

/** `manual` uploads and attaches the files without parsing them. */
export type IntakeMode = 'ai' | 'manual';

/** The context of one task. Changes to `payload` are kept even if the task fails afterwards. */
interface Run {
  /**
   * The work functions reassign this, so read it from `run` at the moment of use, not from an
   * earlier copy.
   */
  payload: Payload;
  label: string;
  report(change: Partial<EmployeeArchiveIntakeTask>): void;
}

/** Uploads and attaches a file; returns the function that parses it. */
type Work = (run: Run) => Promise<() => Promise<void>>;

/** Builds an archive from the documents, one task at a time. A failed task doesn't stop the others. */
export async function runEmployeeArchiveIntake(
  sources: EmployeeArchiveIntakeSources,
  mode: IntakeMode,
  onTasks?: (tasks: EmployeeArchiveIntakeTask[]) => void,
) {
  const plan = planTasks(sources);
  let tasks = plan.map(({ id, label }): EmployeeArchiveIntakeTask => ({ id, label, status: 'queued', progress: 0 }));
  let payload = cloneArchivePayload();
  onTasks?.(tasks);
  for (const [index, { label, work }] of plan.entries()) {
    const run: Run = {
      payload,
      label,
      report(change) {
        // Copying the array and the task gives React new references, which it needs to render the
        // change.
        tasks = tasks.with(index, { ...tasks[index], ...change });
        onTasks?.(tasks);
      },
    };
    try {
      // Uploading and attaching happen here in both modes; what comes back is the parse step, not
      // yet started.
      const read = await work(run);
      if (mode === 'ai') {
        run.report({ status: 'recognizing', progress: 100 });
        await read();
      }
      run.report({ status: 'completed', progress: 100 });
    } catch (error) {
      run.report({ status: 'failed', errorMessage: sentenceOf(error, '处理失败') });
    }
    // Taken after success and failure alike, so an attachment made before a parse error still
    // reaches the next task.
    payload = run.payload;
  }
  return { payload: withQuickFields(payload, sources.quick), tasks, failedCount: tasks.filter(task => task.status === 'failed').length };
}

function planTasks(sources: EmployeeArchiveIntakeSources): { id: string; label: string; work: Work }[] {
  const card = (id: string, type: CardType, file?: File) =>
    file ? [{ id, label: attachmentLabels[type], work: cardWork(type, file) }] : [];
  // Ids count from 0 and labels from 1: the second contract is `contract-1`, shown as `劳动合同 2`.
  const each = (id: string, label: string, files: File[], workOf: (file: File) => Work) =>
    files.map((file, index) => ({ id: `${id}-${index}`, label: `${label} ${index + 1}`, work: workOf(file) }));
  const introduction = sources.introduction.trim();
  return [
    ...card('identity-front', 'identity_front', sources.identityFront),
    ...card('identity-back', 'identity_back', sources.identityBack),
    ...each('graduation', '毕业证书', sources.graduationCertificates, diplomaWork),
    ...card('bank-card', 'bank_card', sources.bankCard),
    ...each('contract', '劳动合同', sources.contracts, contractWork),
    ...each('resume', '简历文件', sources.resumes, resumeWork),
    ...(introduction ? [{ id: 'introduction', label: '员工简介', work: introductionWork(introduction) }] : []),
  ];
}

/**
 * Reports no percentages, so the task stays at 0% until its next status.
 */
function uploadImage(run: Run, file: File): Promise<HrArchiveFile> {
  run.report({ status: 'uploading' });
  return uploadArchiveImage(file, archivePhotosCategory, run.label);
}

async function attachDocument(run: Run, file: File, uploadCategory: string, category: HrAttachmentCategory): Promise<HrArchiveFile> {
  run.report({ status: 'uploading' });
  const { fileUrl, originalName, mimeType, fileSize } = await uploadDocumentFile(file, uploadCategory, progress =>
    run.report({ progress }),
  );
  const stored = { fileUrl, fileName: originalName, mimeType, fileSizeBytes: fileSize };
  // Reached only when the upload succeeded, so a failed upload adds no attachment to the payload.
  run.payload = appendArchiveAttachment(run.payload, archiveGroup(category), stored);
  return stored;
}

type CardType = 'identity_front' | 'identity_back' | 'bank_card';

function cardWork(documentType: CardType, file: File): Work {
  return async run => {
    const photo = await uploadImage(run, file);
    run.payload = appendArchiveAttachment(run.payload, archiveGroup(documentType), photo);
    return async () => {
      const { result } = await enterpriseApi.parseHrEmployeeArchiveDocument({ documentType, fileUrl: photo.fileUrl });
      run.payload = mergeDocumentParseResult(run.payload, documentType, result);
    };
  };
}

function diplomaWork(file: File): Work {
  return async run => {
    const photo = await uploadImage(run, file);
    // `educationKey` is carried from the upload to the parse step, where both the merge and the
    // fold are told which entry belongs to this certificate.
    const { payload, educationKey } = addEducationCertificate(run.payload, photo);
    run.payload = payload;
    return async () => {
      const documentType = 'graduation_certificate';
      const { result } = await enterpriseApi.parseHrEmployeeArchiveDocument({ documentType, fileUrl: photo.fileUrl });
      run.payload = foldRepeatedEducation(mergeDocumentParseResult(run.payload, documentType, result, educationKey), educationKey);
    };
  };
}

function contractWork(file: File): Work {
  return async run => {
    const stored = await attachDocument(run, file, 'employee-archive-contracts', 'contract_file');
    return async () => {
      // One file is sent, so only the first result counts. An empty list leaves `read` undefined
      // and fails the task just as a reported error does.
      const [read] = (await enterpriseApi.parseHrEmployeeArchiveContracts({ files: [stored] })).result.results;
      if (read?.status !== 'success' || !read.contract) throw new Error(read?.errorMessage || '合同识别失败');
      run.payload = appendParsedContract(run.payload, read.contract);
    };
  };
}

function resumeWork(file: File): Work {
  return async run => {
    const stored = await attachDocument(run, file, 'employee-archive-resumes', 'resume_file');
    return async () => {
      const [read] = (await enterpriseApi.parseHrEmployeeArchiveResumes({ files: [stored] })).result.results;
      // Uses `||` so that an empty message falls through to the next one. The resume stays
      // attached although the task fails.
      if (read?.status !== 'success' || !read.result) throw new Error(read?.errorMessage || read?.error || '简历识别失败');
      run.payload = mergeProfileParseResult(run.payload, read.result);
    };
  };
}

/**
 * There is nothing to upload or attach, so in `ai` mode the task goes from queued straight to
 * recognizing.
 */
function introductionWork(text: string): Work {
  return async run => async () => {
    run.payload = mergeProfileParseResult(run.payload, (await enterpriseApi.parseHrEmployeeArchiveText({ text })).result);
  };
}

/** Typed values override parsed ones. */
function withQuickFields(payload: Payload, quick: EmployeeArchiveQuickCreate): Payload {
  const { hireDate, employmentStatus } = quick;
  const base = compactArchiveValues({ realName: quick.realName.trim(), mobile: quick.mobile.trim() });
  const employment = compactArchiveValues({ employeeNo: quick.employeeNo.trim(), positionName: quick.positionName.trim(), hireDate });
  // The status has no empty choice in the form, so it always replaces a parsed one; with the
  // form's default, the result is `active`.
  return { ...payload, base: { ...payload.base, ...base }, employment: { ...payload.employment, ...employment, employmentStatus } };
}
