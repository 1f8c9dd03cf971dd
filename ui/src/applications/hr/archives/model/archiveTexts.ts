/*
 * Turns archive values into the short Chinese texts and image lists that the interface shows. The
 * functions are independent and hold no state; most of them return an empty string when there is
 * nothing to show. Ages and lengths of service share one count of whole months, taken against
 * today's Beijing date unless the caller passes another day.
 */
import type {
  EmployeePickerItem,
  HrArchiveEducation,
  HrArchiveFile,
  HrDepartmentPath,
  HrLinkedAccount,
} from '../../../../../../common/api/hr';
import { currentBeijingValue, isHrFeatureEnabled, type PreviewImage, uniqueIds } from '../../../../kit';

/** The parts that are not blank, trimmed and joined. */
export const joinFilled = (parts: (string | false | undefined)[], separator = ' · '): string =>
  parts
    .map(part => (part || '').trim())
    .filter(Boolean)
    .join(separator);

/**
 * A path reads from one department to the next with slashes, and several paths are separated by a
 * semicolon.
 */
export const departmentPathsText = (paths: HrDepartmentPath[]): string =>
  paths.map(path => path.map(department => department.name).join(' / ')).join('；');

export const departmentText = ({
  departmentPaths = [],
  departmentName = '',
}: {
  departmentPaths?: HrDepartmentPath[];
  departmentName?: string;
}) => departmentPathsText(departmentPaths) || departmentName;

/**
 * With the department feature off, the last part is false and joinFilled leaves it out together
 * with its separator.
 */
export const supervisorLabel = (employee?: EmployeePickerItem): string =>
  employee ? joinFilled([employee.realName, employee.employeeNo, isHrFeatureEnabled('department') && employee.departmentName]) : '';

/** Each account's own department names, or else the departments that list it as a member. */
export function accountDepartmentsText(accounts: HrLinkedAccount[], departments: { name: string; memberUserIds: string[] }[]): string {
  const namesOf = ({ userId, departmentNames }: HrLinkedAccount) =>
    departmentNames?.length ? departmentNames : departments.filter(entry => entry.memberUserIds.includes(userId)).map(entry => entry.name);
  return uniqueIds(accounts.flatMap(namesOf)).join('、');
}

/**
 * Accepts booleans, numbers and strings alike, since 1, '1', true and 'true' compare equal as
 * text. Anything else, such as undefined, gives '' and not a no.
 */
export function yesNoText(flag: unknown): string {
  if (['1', 'true'].includes(String(flag))) return '是';
  return ['0', 'false'].includes(String(flag)) ? '否' : '';
}

/** Whole months from a date until today; undefined for a missing or future date. */
function monthsSince(day: string | undefined, today: string): number | undefined {
  // A missing date splits into [0], so the month count becomes NaN, which fails the check below
  // and gives undefined.
  const [from, to] = [day ?? '', today].map(text => text.split('-').map(Number));
  const months = (to[0] - from[0]) * 12 + to[1] - from[1] - (to[2] < from[2] ? 1 : 0);
  return months >= 0 ? months : undefined;
}

/**
 * Born 2000-05-20 and seen on 2024-05-19, the count is 288 - 1 = 287 months, which gives 23.
 */
export function ageText(birthDate?: string, today = currentBeijingValue('date')): string {
  const months = monthsSince(birthDate, today);
  return months === undefined ? '' : `${Math.floor(months / 12)} 岁`;
}

export function serviceLengthText(since?: string, today = currentBeijingValue('date')): string {
  const months = monthsSince(since, today);
  if (months === undefined) return '';
  // Zero parts are left out: 24 months show only years, 13 show one year and one month, and 0
  // falls through to the text for less than a month.
  return joinFilled([months >= 12 && `${Math.floor(months / 12)} 年`, months % 12 > 0 && `${months % 12} 个月`], ' ') || '不足 1 个月';
}

/**
 * The position is the rank, so the order must stay ascending. A text that matches several patterns
 * takes the highest.
 */
const levelsAscending = [/初中/, /高中|中专/, /大专|专科/, /本科|学士/, /硕士|研究生/, /博士/];

/** The highest level among the educations. */
export function educationLevelText(educations: HrArchiveEducation[]): string {
  // An unknown level ranks -1 and sorts last, so it is shown only if no known level is present.
  const rank = (level: string) => levelsAscending.findLastIndex(pattern => pattern.test(level));
  return uniqueIds(educations.map(entry => entry.educationLevel)).sort((a, b) => rank(b) - rank(a))[0] ?? '';
}

/** The image viewer's input for these files, starting at the given one. */
export function attachmentPreview(files: HrArchiveFile[], shown: HrArchiveFile, namePrefix: string) {
  const viewable = files.filter(file => file.fileUrl.trim());
  const images = viewable.map((file): PreviewImage => {
    // The number comes from the full list: if the first of two files has no URL, the second is
    // still named with 2.
    const index = files.indexOf(file);
    const name = file.fileName.trim() || `${namePrefix}${index + 1}`;
    return { id: `${file.fileUrl.trim()}:${index}`, src: file.fileUrl, name, alt: name };
  });
  // The file is found by reference, so `shown` must be an element of `files`; one without a URL
  // gives -1.
  return { images, initialIndex: viewable.indexOf(shown) };
}
