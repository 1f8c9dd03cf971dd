/*
 * Supplies labels and display texts for changes to an archive, found by the path of the changed
 * value. The first path part picks a section's field table and the last one the field in it. What
 * no table describes falls back to `otherLabels`.
 */
import type { HrDepartmentPath } from '../../../../../../common/api/hr';
import type { StoredRecord } from '../../../../kit';
import {
  attachmentLabels,
  HR_ARCHIVE_BANK_FIELDS,
  HR_ARCHIVE_BASE_FIELDS,
  HR_ARCHIVE_DOCUMENT_FIELDS,
  HR_ARCHIVE_EMPLOYMENT_FIELDS,
  HR_ARCHIVE_LIST_SECTIONS,
  HR_ARCHIVE_RESIGNATION_FIELDS,
  HR_ARCHIVE_SALARY_FIELDS,
  type HrArchiveFieldDefinition,
} from './archiveFields';
import { departmentPathsText } from './archiveTexts';

const tables: Partial<Record<string, HrArchiveFieldDefinition[]>> = {
  base: HR_ARCHIVE_BASE_FIELDS,
  document: HR_ARCHIVE_DOCUMENT_FIELDS,
  employment: [...HR_ARCHIVE_EMPLOYMENT_FIELDS, ...HR_ARCHIVE_RESIGNATION_FIELDS],
  compensation: HR_ARCHIVE_SALARY_FIELDS,
  bankAccount: HR_ARCHIVE_BANK_FIELDS,
  ...Object.fromEntries(Object.entries(HR_ARCHIVE_LIST_SECTIONS).map(([name, { fields }]) => [name, fields])),
};

const otherLabels: Partial<Record<string, string>> = {
  avatarUrl: '头像',
  departmentPaths: '部门',
  managedDepartmentIds: '负责部门',
  directSupervisorArchiveId: '直属上级',
  attachments: '附件',
  linkedAccounts: '关联账号',
  primaryLinkedAccountUserId: '主账号',
  tagIds: '员工分类',
  ...Object.fromEntries(Object.entries(HR_ARCHIVE_LIST_SECTIONS).map(([name, { title }]) => [name, title])),
};

/**
 * Parts between the first and last are ignored. The section matters because keys repeat:
 * `startDate` is 开始时间 in `contracts` but 入职时间 in `workExperiences`.
 */
const fieldAt = (path: string[]) => tables[path[0]]?.find(({ key }) => key === path.at(-1));

/** Names and shows what two people have changed in the same archive or draft. */
export const archiveChangeTexts: Pick<StoredRecord<unknown>, 'entryKeys' | 'keyless' | 'labelOf' | 'textOf'> = {
  entryKeys: ['userId', 'fileUrl'],
  keyless: ['emergencyContacts', 'contracts'],
  // Tries the field, then the last part's own name, then the section: a path from `attachments` to
  // `fileName` matches neither of the first two and becomes 附件.
  labelOf: path => fieldAt(path)?.label ?? otherLabels[path.at(-1) ?? ''] ?? otherLabels[path[0]],
  textOf(value, path) {
    const name = path.at(-1);
    if (name === 'departmentPaths') return departmentPathsText((value ?? []) as HrDepartmentPath[]);
    // A bare id would mean nothing to a reader, so the text says only that something is selected.
    if (name === 'directSupervisorArchiveId' || name === 'primaryLinkedAccountUserId') return value ? '已选择的员工或账号' : undefined;
    if (path[0] === 'attachments') return attachmentLabels[(value as { category?: keyof typeof attachmentLabels })?.category ?? 'other'];
    return fieldAt(path)?.options?.find(option => option.value === value)?.label;
  },
};
