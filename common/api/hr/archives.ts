/*
 * Declares the calls through which a client manages employee archives, and the shapes they send
 * and receive. An archive can be written directly, or kept as a draft that is saved and later
 * submitted, which answers with the resulting archive. The reading calls turn files or text into
 * partial pieces of an archive and answer with those pieces, not with an archive. Table entries
 * join a method and path with argument and answer types; where a function is given, it lays the
 * arguments out as path and body. Tags and lifecycle tasks have their own entries in the same
 * table.
 */
import { type ItemPage, operation, type PageQuery } from '../contract';
import type {
  HrArchiveBankAccount,
  HrArchiveBase,
  HrArchiveContract,
  HrArchiveDocument,
  HrArchiveEducation,
  HrArchiveFile,
  HrDepartmentPath,
  HrEmployeeArchive,
  HrEmployeeArchivePayload,
  HrEmployeeTag,
} from './archiveRecords';

/** One row of the archive list. */
export interface HrEmployeeArchiveSummary {
  id: string;
  avatarUrl: string;
  realName: string;
  aliasName: string;
  employeeNo: string;
  departmentPaths: HrDepartmentPath[];
  departmentName: string;
  positionName: string;
  /**
   * Typed by lookup on the full archive, so a change to the type of its tags carries over to the
   * list row.
   */
  tags: HrEmployeeArchive['tags'];
  jobLevel: string;
  mobile: string;
}

/**
 * The call that returns these counts takes no arguments, so they do not follow the keyword, status
 * or department filters of the list.
 */
export interface HrEmployeeArchiveOverview {
  total: number;
  employed: number;
  drafts: number;
}

/**
 * A stored draft as the server answers it. HrDraftFields is the part a client sends; the id, the
 * snapshots and the update stamps appear only in the answer.
 */
export interface HrEmployeeArchiveDraft {
  id: string;
  /**
   * Updating and submitting a draft both require a numeric version beside the payload, and the
   * draft answers carry this one. An archive's own version is a different thing: in the update
   * call for archives it is an optional string.
   */
  version: number;
  /** 1 to 7, the numbering of the older seven-step editor. */
  currentStep: number;
  /**
   * Comes back partial although HrDraftFields sends a complete payload, and under another name:
   * `payload` when sent, `formPayload` when received. Code that loads a draft into a form has to
   * supply the sections that are absent.
   */
  formPayload: Partial<HrEmployeeArchivePayload>;
  /** The archive that was being edited; submitting the draft updates it. */
  archiveId?: string;
  /** That archive when its editing began. */
  archivePayload?: Partial<HrEmployeeArchivePayload>;
  /**
   * The three snapshots are required strings, so a list of drafts can show them without looking
   * into `formPayload`, where the section that holds such data may be absent.
   */
  realNameSnapshot: string;
  avatarUrlSnapshot: string;
  employeeNoSnapshot: string;
  updatedByUserId: string;
  updatedAt: string;
}

/**
 * What creating and updating a draft have in common. Updating adds a required `version` to it.
 */
export interface HrDraftFields {
  payload: HrEmployeeArchivePayload;
  currentStep: number;
  archiveId?: string;
  /**
   * Optional independently of `archiveId`: the type does not force the two to come together, so a
   * caller that edits an existing archive must take care to pass both.
   */
  archivePayload?: Partial<HrEmployeeArchivePayload>;
}

/** One entry of the `conflicts` of the refusal `HR_DEPARTMENT_LEADER_CONFLICT`. */
export interface HrLeaderConflict {
  /**
   * Both fields are names for display; the entry holds no id by which to look up the department or
   * its leader.
   */
  departmentName: string;
  currentLeaderName: string;
}

/**
 * Spread into the body beside the payload fields when an archive is created, updated or submitted
 * from a draft. Leaving the options out adds no key to the body, because spreading undefined
 * yields nothing.
 */
interface LeaderOptions {
  departmentLeaderReplacementConfirmed: boolean;
}

/**
 * A reading request takes one of these with one file address, so the two sides of an identity card
 * need two requests.
 */
export type HrArchiveDocumentType = 'identity_front' | 'identity_back' | 'bank_card' | 'graduation_certificate';

/**
 * Each part is optional. A caller should merge just the parts that are present and leave the rest
 * of the form as it is.
 */
export interface HrArchiveDocumentParseResult {
  base?: HrArchiveBase;
  document?: HrArchiveDocument;
  bankAccount?: HrArchiveBankAccount;
  education?: HrArchiveEducation;
}

/** What was read from a résumé or an introduction. */
export type HrArchiveProfileParseResult = Partial<
  Pick<HrEmployeeArchivePayload, 'base' | 'employment' | 'emergencyContacts' | 'educations' | 'workExperiences'>
>;

/**
 * The outcome for one file of a batch. A file that could not be read is reported in its own entry,
 * so one answer can mix successes and failures; check `status` before using the `result` or
 * `contract` that the batch calls add to this.
 */
export interface HrFileReading {
  status: 'success' | 'failed';
  errorMessage?: string;
}

/**
 * Used for creating and for changing a tag alike, so `name` and `sortOrder` must be sent even when
 * just the description changes.
 */
export interface HrEmployeeTagFields {
  name: string;
  description?: string;
  sortOrder: number;
}

export interface HrEmployeeLifecycleTask {
  id: string;
  archiveId: string;
  employeeName: string;
  employeeNo: string;
  positionName: string;
  taskType: 'regularization_confirmation' | 'internship_expiry';
  /**
   * Of these states `ignored` has a call of its own in the table, which takes no reason; a client
   * sees the others by listing the tasks.
   */
  taskStatus: 'pending' | 'completed' | 'ignored' | 'invalidated';
  targetDate: string;
  handleReason: string;
}

/**
 * The envelope around one full archive, shared by reading, creating, updating and submitting a
 * draft. The list answers with summaries instead.
 */
type ArchiveAnswer = { archive: HrEmployeeArchive };
type DraftAnswer = { draft: HrEmployeeArchiveDraft };

/** Employee archives with their drafts, AI readings, categories and to-dos. */
export const employeeArchivesTable = {
  listHrEmployeeArchives: operation('GET /api/enterprise/hr/archives')
    .takes<PageQuery & { keyword?: string; employmentStatus?: string; departmentId?: string }>()
    .returns<ItemPage<HrEmployeeArchiveSummary>>(),
  getHrEmployeeArchiveOverview: operation('GET /api/enterprise/hr/archives/overview')
    .takes<undefined>()
    .returns<{ overview: HrEmployeeArchiveOverview }>(),
  getHrEmployeeArchive: operation('GET /api/enterprise/hr/archives/:id').takes<undefined>().returns<ArchiveAnswer>(),
  createHrEmployeeArchive: operation('POST /api/enterprise/hr/archives', (payload: HrEmployeeArchivePayload, options?: LeaderOptions) => ({
    body: { ...payload, ...options },
  }))
    .keyed()
    .returns<ArchiveAnswer>(),
  updateHrEmployeeArchive: operation(
    'PUT /api/enterprise/hr/archives/:id',
    (id: string, payload: HrEmployeeArchivePayload & { version?: string }, options?: LeaderOptions) => ({
      path: { id },
      body: { ...payload, ...options },
    }),
  ).returns<ArchiveAnswer>(),
  deleteHrEmployeeArchive: operation('DELETE /api/enterprise/hr/archives/:id').takes<undefined>().returns<object>(),

  listHrEmployeeArchiveDrafts: operation('GET /api/enterprise/hr/archive-drafts')
    .takes<undefined>()
    .returns<{ drafts: HrEmployeeArchiveDraft[] }>(),
  getHrEmployeeArchiveDraft: operation('GET /api/enterprise/hr/archive-drafts/:id').takes<undefined>().returns<DraftAnswer>(),
  createHrEmployeeArchiveDraft: operation('POST /api/enterprise/hr/archive-drafts').takes<HrDraftFields>().keyed().returns<DraftAnswer>(),
  updateHrEmployeeArchiveDraft: operation('PUT /api/enterprise/hr/archive-drafts/:id')
    .takes<HrDraftFields & { version: number }>()
    .keyed()
    .returns<DraftAnswer>(),
  submitHrEmployeeArchiveDraft: operation(
    'POST /api/enterprise/hr/archive-drafts/:id/submit',
    (id: string, payload: HrEmployeeArchivePayload & { version: number }, options?: LeaderOptions) => ({
      path: { id },
      body: { ...payload, ...options },
    }),
  )
    .keyed()
    .returns<ArchiveAnswer>(),
  deleteHrEmployeeArchiveDraft: operation('DELETE /api/enterprise/hr/archive-drafts/:id').takes<undefined>().returns<object>(),

  parseHrEmployeeArchiveDocument: operation('POST /api/enterprise/hr/archive-reading/document')
    .takes<{ documentType: HrArchiveDocumentType; fileUrl: string }>()
    .unkeyed()
    .returns<{ result: HrArchiveDocumentParseResult }>(),
  parseHrEmployeeArchiveText: operation('POST /api/enterprise/hr/archive-reading/text')
    .takes<{ text: string }>()
    .unkeyed()
    .returns<{ result: HrArchiveProfileParseResult }>(),
  parseHrEmployeeArchiveResumes: operation('POST /api/enterprise/hr/archive-reading/resumes')
    .takes<{ files: HrArchiveFile[] }>()
    .unkeyed()
    .returns<{ result: { results: (HrFileReading & { result?: HrArchiveProfileParseResult; error?: string })[] } }>(),
  parseHrEmployeeArchiveContracts: operation('POST /api/enterprise/hr/archive-reading/contracts')
    .takes<{ files: HrArchiveFile[] }>()
    .unkeyed()
    .returns<{ result: { results: (HrFileReading & { contract?: HrArchiveContract })[] } }>(),

  listHrEmployeeTags: operation('GET /api/enterprise/hr/tags').takes<PageQuery & { keyword?: string }>().returns<ItemPage<HrEmployeeTag>>(),
  createHrEmployeeTag: operation('POST /api/enterprise/hr/tags').takes<HrEmployeeTagFields>().keyed().returns<{ tag: HrEmployeeTag }>(),
  updateHrEmployeeTag: operation('PUT /api/enterprise/hr/tags/:id').takes<HrEmployeeTagFields>().returns<{ tag: HrEmployeeTag }>(),
  deleteHrEmployeeTag: operation('DELETE /api/enterprise/hr/tags/:id').takes<undefined>().returns<object>(),

  listHrEmployeeLifecycleTasks: operation('GET /api/enterprise/hr/lifecycle-tasks')
    .takes<PageQuery & { keyword?: string; taskType?: string; taskStatus?: string }>()
    .returns<ItemPage<HrEmployeeLifecycleTask>>(),
  ignoreHrEmployeeLifecycleTask: operation('POST /api/enterprise/hr/lifecycle-tasks/:id/ignore')
    .takes<undefined>()
    .unkeyed()
    .returns<object>(),
  getHrEmployeeLifecyclePendingCount: operation('GET /api/enterprise/hr/lifecycle-tasks/pending-count')
    .takes<undefined>()
    .returns<{ count: number }>(),
};
