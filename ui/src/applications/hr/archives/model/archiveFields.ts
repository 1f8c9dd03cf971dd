/*
 * Describes the archive's fields as data: key, label, input type and choices, in one table per
 * section. `archiveChanges.ts` looks up labels in these tables, and the intake takes some of its
 * task names from `attachmentLabels`. The helpers at the end read a record through such a table:
 * `textOf` makes a value a string, and `fieldText` turns that into an option's label. Only the
 * text of `key` links a table to the records, so the two must be renamed together.
 */
import type { HrAttachmentCategory } from '../../../../../../common/api/hr';
import { choicesOf } from '../../../../kit';

export type ArchiveGroup = 'base' | 'document' | 'employment' | 'compensation' | 'bankAccount';
export type ArchiveListName = 'emergencyContacts' | 'contracts' | 'educations' | 'workExperiences';

export interface HrArchiveFieldDefinition {
  /**
   * Name of the property on the record. It is unique only within its table: `mobile` occurs in the
   * base fields and again under emergency contacts.
   */
  key: string;
  label: string;
  type?: 'date' | 'email' | 'number';
  /**
   * Set on the name, employee number and hire date, the same three that the intake form's create
   * button waits for.
   */
  required?: boolean;
  options?: { value: string; label: string }[];
  multiline?: boolean;
}

/**
 * Options for a yes/no field stored as 1 or 0. In `fieldText` the number 1 and the text `1` both
 * match, because the value is made a string first; `true` would match neither option and be shown
 * as it is.
 */
const flag = (yes: string, no: string) => [
  { value: '1', label: yes },
  { value: '0', label: no },
];

export const HR_ARCHIVE_BASE_FIELDS: HrArchiveFieldDefinition[] = [
  { key: 'realName', label: '真实姓名', required: true },
  { key: 'gender', label: '性别', options: choicesOf({ male: '男', female: '女', other: '其他', unknown: '未知' }) },
  { key: 'birthDate', label: '出生年月日', type: 'date' },
  { key: 'nationality', label: '国籍' },
  { key: 'ethnicity', label: '民族' },
  { key: 'politicalStatus', label: '政治面貌' },
  { key: 'mobile', label: '手机号' },
  { key: 'email', label: '邮箱地址', type: 'email' },
  {
    key: 'maritalStatus',
    label: '婚姻状况',
    options: choicesOf({ unmarried: '未婚', married: '已婚', divorced: '离异', widowed: '丧偶', unknown: '未知' }),
  },
  { key: 'contactAddress', label: '联系地址' },
  { key: 'householdType', label: '户口类型', options: choicesOf({ urban: '城镇', rural: '农村', collective: '集体', other: '其他' }) },
  { key: 'nativePlace', label: '籍贯' },
  { key: 'householdAddress', label: '户口所在地' },
];

export const HR_ARCHIVE_DOCUMENT_FIELDS: HrArchiveFieldDefinition[] = [
  { key: 'documentType', label: '证件类型', options: choicesOf({ resident_id: '居民身份证', passport: '护照', other: '其他' }) },
  { key: 'documentNumber', label: '证件号码' },
  { key: 'validFrom', label: '有效期起', type: 'date' },
  { key: 'validUntil', label: '有效期止', type: 'date' },
];

/**
 * Used in the employment table and exported for use by itself. The intake form offers just
 * `active` and `intern`, while the resignation fields belong to `resigned`.
 */
export const employmentStatusOptions = choicesOf({ intern: '实习', active: '在职', resigned: '离职' });

export const HR_ARCHIVE_EMPLOYMENT_FIELDS: HrArchiveFieldDefinition[] = [
  { key: 'employeeNo', label: '工号', required: true },
  { key: 'aliasName', label: '别名' },
  { key: 'positionName', label: '职位' },
  { key: 'jobLevel', label: '职级' },
  { key: 'careerStartDate', label: '首次参加工作日期', type: 'date' },
  { key: 'hireDate', label: '入职时间', type: 'date', required: true },
  { key: 'employmentStatus', label: '在职状态', options: employmentStatusOptions },
  { key: 'probationMonths', label: '试用期（月）', type: 'number' },
  { key: 'probationEndDate', label: '试用期到期日', type: 'date' },
  { key: 'regularizationDate', label: '转正日期', type: 'date' },
  { key: 'compTimeBalanceDays', label: '调休假期（天）', type: 'number' },
  { key: 'annualLeaveBalanceDays', label: '年假（天）', type: 'number' },
];

/** Shown and kept only for an employee who has resigned. */
export const HR_ARCHIVE_RESIGNATION_FIELDS: HrArchiveFieldDefinition[] = [
  { key: 'resignationDate', label: '离职时间', type: 'date' },
  { key: 'resignationReason', label: '离职原因', multiline: true },
  { key: 'finalPayrollDate', label: '离职计薪时间', type: 'date' },
];

export const HR_ARCHIVE_SALARY_FIELDS: HrArchiveFieldDefinition[] = [
  { key: 'baseSalary', label: '基本工资（元/月）', type: 'number' },
  { key: 'performanceSalary', label: '绩效工资（元/月）', type: 'number' },
];

/**
 * `bankCardNumber` has no `number` type: as a JavaScript number, 19 digits would exceed the exact
 * range of about 16, and leading zeros would be lost.
 */
export const HR_ARCHIVE_BANK_FIELDS: HrArchiveFieldDefinition[] = [
  { key: 'bankName', label: '开户银行' },
  { key: 'bankBranchName', label: '银行支行' },
  { key: 'cardProvince', label: '开卡省份' },
  { key: 'cardCity', label: '开卡城市' },
  { key: 'cardDistrict', label: '开卡区县' },
  { key: 'bankCardNumber', label: '银行卡号' },
];

interface ArchiveListDefinition {
  title: string;
  /** The fields that summarise a collapsed entry. */
  summaryKeys: string[];
  fields: HrArchiveFieldDefinition[];
}

/**
 * The record type demands an entry for each `ArchiveListName`, so a new list doesn't compile until
 * it is described here. `archiveChanges.ts` takes both field tables and titles from these entries.
 */
export const HR_ARCHIVE_LIST_SECTIONS: Record<ArchiveListName, ArchiveListDefinition> = {
  emergencyContacts: {
    title: '紧急联系人',
    summaryKeys: ['name', 'mobile', 'relationship'],
    fields: [
      { key: 'name', label: '联系人姓名' },
      { key: 'mobile', label: '联系电话' },
      {
        key: 'relationship',
        label: '与员工关系',
        options: choicesOf({ parent: '父母', child: '子女', husband: '丈夫', wife: '妻子', other: '其他' }),
      },
      { key: 'workAddress', label: '工作地址' },
    ],
  },
  contracts: {
    title: '合同信息',
    summaryKeys: ['agreementType', 'contractCompany', 'startDate'],
    fields: [
      { key: 'agreementType', label: '协议类型', options: choicesOf({ labor: '劳动合同', internship: '实习协议', other: '其他' }) },
      { key: 'termType', label: '期限类型', options: choicesOf({ fixed: '固定期限', open_ended: '无固定期限', other: '其他' }) },
      { key: 'contractCompany', label: '合同公司' },
      { key: 'startDate', label: '开始时间', type: 'date' },
      { key: 'endDate', label: '结束时间', type: 'date' },
      { key: 'contractUrl', label: '合同链接' },
    ],
  },
  educations: {
    title: '教育经历',
    summaryKeys: ['schoolName', 'majorName', 'educationLevel'],
    fields: [
      { key: 'schoolName', label: '学校' },
      { key: 'majorName', label: '专业' },
      { key: 'educationLevel', label: '学历' },
      { key: 'enrollmentDate', label: '入学时间', type: 'date' },
      { key: 'graduationDate', label: '毕业时间', type: 'date' },
      { key: 'degreeObtained', label: '是否取得学位', options: flag('是', '否') },
      { key: 'isFirstEducation', label: '是否第一学历', options: flag('是', '否') },
      {
        key: 'teachingMode',
        label: '教学方式',
        options: choicesOf({
          full_time: '全日制',
          part_time: '非全日制',
          self_taught: '自考',
          adult: '成教',
          online: '网络教育',
          other: '其他',
        }),
      },
      { key: 'sequenceNo', label: '教育序号', type: 'number' },
    ],
  },
  workExperiences: {
    title: '工作经历',
    summaryKeys: ['companyName', 'positionName', 'startDate'],
    fields: [
      { key: 'companyName', label: '公司名称' },
      { key: 'positionName', label: '担任职位' },
      { key: 'hasNonCompete', label: '有无竞业禁止', options: flag('有', '无') },
      { key: 'startDate', label: '入职时间', type: 'date' },
      { key: 'endDate', label: '离职时间', type: 'date' },
      { key: 'resignationReason', label: '离职原因' },
      { key: 'referenceName', label: '证明人' },
      { key: 'referenceMobile', label: '证明人电话' },
      { key: 'referencePosition', label: '证明人职位' },
      { key: 'remark', label: '备注' },
    ],
  },
};

/**
 * A category added to the shared type needs a label here to compile. `other` also serves
 * `archiveChanges.ts` as the fallback for an attachment without a category.
 */
export const attachmentLabels: Record<HrAttachmentCategory, string> = {
  identity_front: '身份证正面',
  identity_back: '身份证反面',
  bank_card: '银行卡照片',
  resignation_certificate: '离职证明',
  medical_report: '体检报告',
  other: '其他材料',
  contract_file: '劳动合同',
  resume_file: '简历文件',
  education_certificate: '教育证书',
  work_evidence: '工作证明',
};

/** The upload category of every archive image but the avatar. */
export const archivePhotosCategory = 'employee-archive-photos';

/**
 * The result follows the order of `keys`, not of the table. An unknown key is dropped, because
 * `flatMap` flattens the empty array to nothing.
 */
export const pickArchiveFields = (table: HrArchiveFieldDefinition[], keys: string[]) =>
  keys.flatMap(key => table.find(field => field.key === key) ?? []);

/**
 * Missing and null values become an empty string, while 0 and false keep their text, `0` and
 * `false`; `||` in place of `??` would lose them.
 */
export const textOf = (record: object, key: string): string => String((record as Record<string, unknown>)[key] ?? '');

/** A field's display text: the option's label if it has options, otherwise its value. */
export function fieldText(record: object, table: HrArchiveFieldDefinition[], key: string): string {
  const value = textOf(record, key).trim();
  // A value that matches no option is shown unchanged: for the gender field `male` gives 男, but an
  // unlisted `M` stays `M`. Fields without options end the same way.
  return table.find(field => field.key === key)?.options?.find(option => option.value === value)?.label ?? value;
}
