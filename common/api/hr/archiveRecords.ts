import type { EmploymentStatus } from './employees';

/** Form fields hold strings, including numbers, dates (YYYY-MM-DD) and booleans ("1", "0"). */
type Texts<Key extends string> = { [Name in Key]?: string };

export type HrArchiveBase = Texts<
  | 'realName'
  | 'avatarUrl'
  | 'gender'
  | 'birthDate'
  | 'nationality'
  | 'ethnicity'
  | 'politicalStatus'
  | 'mobile'
  | 'email'
  | 'maritalStatus'
  | 'contactAddress'
  | 'householdType'
  | 'nativePlace'
  | 'householdAddress'
>;

export type HrArchiveDocument = Texts<'documentType' | 'documentNumber' | 'validFrom' | 'validUntil'> & { isLongTermValid?: boolean };

/** The departments from a root down to one department of the employee. */
export type HrDepartmentPath = { id: string; name: string }[];

export type HrEmployeeArchiveEmployment = Texts<
  | 'employeeNo'
  | 'aliasName'
  | 'positionName'
  | 'jobLevel'
  | 'careerStartDate'
  | 'hireDate'
  | 'probationMonths'
  | 'probationEndDate'
  | 'regularizationDate'
  | 'compTimeBalanceDays'
  | 'annualLeaveBalanceDays'
  | 'resignationDate'
  | 'resignationReason'
  | 'finalPayrollDate'
  | 'departmentId'
  | 'departmentName'
  | 'directSupervisorArchiveId'
  // Only in older records; the editor drops it.
  | 'enterpriseName'
> & {
  employmentStatus?: EmploymentStatus;
  departmentPaths?: HrDepartmentPath[];
  /** The departments that the employee leads. */
  managedDepartmentIds?: string[];
  /** Added by the server; read-only. */
  attendanceRule?: { ruleName: string };
};

export type HrArchiveBankAccount = Texts<'bankName' | 'bankBranchName' | 'cardProvince' | 'cardCity' | 'cardDistrict' | 'bankCardNumber'>;
export type HrArchiveContact = Texts<'name' | 'mobile' | 'relationship' | 'workAddress'>;
export type HrArchiveContract = Texts<'agreementType' | 'termType' | 'contractCompany' | 'startDate' | 'endDate' | 'contractUrl'>;

/** Stored entries have an `id`, new ones a `clientKey`; attachments point to it. */
type EntryKey = 'id' | 'clientKey';
export type HrArchiveEducation = Texts<
  | EntryKey
  | 'schoolName'
  | 'majorName'
  | 'educationLevel'
  | 'enrollmentDate'
  | 'graduationDate'
  | 'degreeObtained'
  | 'isFirstEducation'
  | 'teachingMode'
  | 'sequenceNo'
>;
export type HrArchiveWorkExperience = Texts<
  | EntryKey
  | 'companyName'
  | 'positionName'
  | 'hasNonCompete'
  | 'startDate'
  | 'endDate'
  | 'resignationReason'
  | 'referenceName'
  | 'referenceMobile'
  | 'referencePosition'
  | 'remark'
>;

export type HrAttachmentOwnerType = 'archive' | 'education' | 'work';
export type HrAttachmentCategory =
  | 'identity_front'
  | 'identity_back'
  | 'bank_card'
  | 'resignation_certificate'
  | 'medical_report'
  | 'other'
  | 'contract_file'
  | 'resume_file'
  | 'education_certificate'
  | 'work_evidence';

export interface HrArchiveFile {
  fileName: string;
  fileUrl: string;
  mimeType?: string;
  fileSizeBytes?: number;
  sortOrder?: number;
}

export interface HrEmployeeArchiveAttachment extends HrArchiveFile {
  /** Absent: `archive`. */
  ownerType?: HrAttachmentOwnerType;
  ownerId?: string;
  category: HrAttachmentCategory;
}

export interface HrLinkedAccount {
  userId: string;
  displayName?: string;
  loginPhone?: string;
  avatarUrl?: string;
  miniProgramBound?: boolean;
  departmentNames?: string[];
}

/** One employee archive as it is edited, kept in a draft and sent. */
export interface HrEmployeeArchivePayload {
  /** 2; absent or 1 in drafts of the older seven-step editor. */
  schemaVersion?: number;
  base: HrArchiveBase;
  document: HrArchiveDocument;
  employment: HrEmployeeArchiveEmployment;
  compensation: Texts<'baseSalary' | 'performanceSalary'>;
  bankAccount: HrArchiveBankAccount;
  emergencyContacts: HrArchiveContact[];
  contracts: HrArchiveContract[];
  educations: HrArchiveEducation[];
  workExperiences: HrArchiveWorkExperience[];
  attachments: HrEmployeeArchiveAttachment[];
  linkedAccounts: HrLinkedAccount[];
  primaryLinkedAccountUserId?: string;
  tagIds: string[];
}

/** An employee category. */
export interface HrEmployeeTag {
  id: string;
  name: string;
  description: string;
  sortOrder: number;
  employeeCount: number;
  updatedAt: string;
}

export interface HrEmployeeArchive extends HrEmployeeArchivePayload {
  id: string;
  /** Different after every change. A server that has it refuses an update which names an older one. */
  version?: string;
  tags: Pick<HrEmployeeTag, 'id' | 'name' | 'description'>[];
}

/** A deep copy with every group and list present; without an argument, the start of a new archive. */
export function cloneArchivePayload(payload: Partial<HrEmployeeArchivePayload> = { schemaVersion: 2 }): HrEmployeeArchivePayload {
  const copy: Partial<HrEmployeeArchivePayload> = JSON.parse(JSON.stringify(payload));
  return {
    schemaVersion: copy.schemaVersion,
    base: copy.base ?? {},
    document: copy.document ?? {},
    employment: copy.employment ?? {},
    compensation: copy.compensation ?? {},
    bankAccount: copy.bankAccount ?? {},
    emergencyContacts: copy.emergencyContacts ?? [],
    contracts: copy.contracts ?? [],
    educations: copy.educations ?? [],
    workExperiences: copy.workExperiences ?? [],
    attachments: copy.attachments ?? [],
    linkedAccounts: copy.linkedAccounts ?? [],
    ...(copy.primaryLinkedAccountUserId && { primaryLinkedAccountUserId: copy.primaryLinkedAccountUserId }),
    tagIds: copy.tagIds ?? [],
  };
}

/** A blank string counts as no value; 0 and false are values. */
export const hasArchiveValue = (value: unknown): boolean =>
  value !== undefined && value !== null && (typeof value !== 'string' || value.trim() !== '');

/** Linked accounts need a primary one that is bound to the mini program. */
export const lacksPrimaryAccount = ({
  linkedAccounts,
  primaryLinkedAccountUserId,
}: Pick<HrEmployeeArchivePayload, 'linkedAccounts' | 'primaryLinkedAccountUserId'>): boolean =>
  linkedAccounts.length > 0 && !linkedAccounts.some(account => account.userId === primaryLinkedAccountUserId && account.miniProgramBound);

/** The message of each field that keeps the archive from being submitted. */
export function validateArchivePayload(payload: HrEmployeeArchivePayload): Record<string, string> {
  const { base, employment } = payload;
  const isResigned = employment.employmentStatus === 'resigned';
  return {
    ...(!hasArchiveValue(base.realName) && { realName: '请输入真实姓名' }),
    ...(!hasArchiveValue(employment.employeeNo) && { employeeNo: '请输入工号' }),
    ...(!hasArchiveValue(employment.hireDate) && { hireDate: '请选择入职日期' }),
    ...(isResigned && !employment.resignationDate && { resignationDate: '离职员工必须填写离职日期' }),
    ...(lacksPrimaryAccount(payload) && { primaryLinkedAccountUserId: '请设置一个已绑定小程序的主账号' }),
  };
}
