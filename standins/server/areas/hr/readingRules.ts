// Rule-based recognition of an employee's documents, used when no model is configured.

import type {
  HrArchiveContract,
  HrArchiveDocumentParseResult,
  HrArchiveDocumentType,
  HrArchiveEducation,
  HrArchiveProfileParseResult,
  HrArchiveWorkExperience,
} from '../../../../common/api/hr';

/**
 * The day must not be followed by another digit. In "2018.09-2022.06" this stops "-20" from being
 * taken as a day, so the text yields two months. The pattern is global and therefore suits
 * matchAll and replace; calling test or exec on it would carry a position over between calls.
 */
const date = /(\d{4})\s*[-年/.]\s*(\d{1,2})(?:\s*[-月/.]\s*(\d{1,2})(?!\d))?\s*[月日]?/g;
/**
 * Not global, unlike date, so repeated test calls on different lines start afresh.
 */
const school = /[\p{Script=Han}]{2,20}(?:大学|学院|学校)/u;
const employer = /[\p{Script=Han}\w（）]{2,30}(?:公司|集团|茶厂|事务所|工作室)/u;
const educationLevel = /博士|硕士|本科|大专|专科|中专|高中/;

const first = (pattern: RegExp, text: string) => pattern.exec(text)?.[0];

/** The text after one of the names, up to the next space or the end of the phrase. */
export const after = (text: string, ...names: string[]) =>
  new RegExp(`(?:${names.join('|')})(?:[（(][^）)]*[）)])?[ \\t]*[：: \\t][ \\t]*([^\\s，。；;|]+)`).exec(text)?.[1];

/** A date without a day is the first of its month. */
const datesIn = (text = '') =>
  [...text.matchAll(date)].map(([, year, month, day = '1']) => `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`);

/**
 * Skips a matching line without a date, such as a heading that merely mentions the term.
 */
const lineWith = (pattern: RegExp, text: string) => text.split('\n').find(line => pattern.test(line) && datesIn(line).length > 0);

/**
 * An empty object means that nothing was recognised; readPaper turns it into a refusal. Each case
 * therefore insists on one key finding before it returns anything.
 */
export function readDocumentByRules(type: HrArchiveDocumentType, text: string): HrArchiveDocumentParseResult {
  switch (type) {
    case 'identity_front':
      return readIdentityFront(text);
    case 'identity_back': {
      // With "长期" in place of an end date there is a single date, so validUntil stays undefined
      // and the flag carries the meaning.
      const [validFrom, validUntil] = datesIn(lineWith(/有效期/, text));
      return validFrom ? { document: { validFrom, validUntil, isLongTermValid: text.includes('长期') } } : {};
    }
    case 'bank_card': {
      // Matches 16 to 19 digits, written together or in groups of four with single spaces, and
      // returns them without the spaces.
      const bankCardNumber = first(/\d{4}(?: ?\d{4}){3}(?: ?\d{1,3})?/, text)?.replaceAll(' ', '');
      return bankCardNumber ? { bankAccount: { bankCardNumber, bankName: first(/\p{Script=Han}{2,8}银行/u, text) } } : {};
    }
    case 'graduation_certificate':
      // majorName is overridden because readEducation is made for a single résumé line; over a
      // whole certificate its first leftover word could be anything.
      return school.test(text) ? { education: { ...readEducation(text), majorName: readMajor(text) } } : {};
  }
}

/** "专业：茶学" or "茶学专业 本科". */
function readMajor(text: string): string | undefined {
  // In "茶学专业 本科" the word after "专业" is the level, not the major. It is rejected here, and the
  // second pattern takes "茶学" from in front.
  const named = after(text, '专业');
  return named && !educationLevel.test(named) ? named : /(\p{Script=Han}{2,10})专业/u.exec(text)?.[1];
}

function readIdentityFront(text: string): HrArchiveDocumentParseResult {
  // The lookbehind keeps the match from starting in the middle of a longer run of digits.
  const documentNumber = first(/(?<!\d)\d{17}[\dX]/i, text)?.toUpperCase();
  if (!documentNumber) return {};
  const ethnicity = after(text, '民族');
  // Gender and birth date come from the number, not from the printed fields. An odd 17th digit
  // means male, and digits 7 to 14 are the date: 19900307 becomes 1990-03-07. The ethnicity ends
  // in "族" exactly once, whether or not the text had it.
  return {
    base: {
      realName: after(text, '姓名'),
      gender: Number(documentNumber[16]) % 2 ? 'male' : 'female',
      birthDate: documentNumber.replace(/^\d{6}(\d{4})(\d\d)(\d\d).*/, '$1-$2-$3'),
      nationality: '中国',
      ethnicity: ethnicity?.replace(/族?$/, '族'),
      householdAddress: after(text, '住址'),
    },
    document: { documentType: 'resident_id', documentNumber },
  };
}

/** The words of a line other than its dates and the parts already extracted. */
const otherWords = (line: string, ...taken: (string | undefined)[]) =>
  taken
    .reduce<string>((rest, word) => rest.replace(word ?? '', ' '), line.replace(date, ' ').replace(/至今|至/g, ' '))
    .match(/[\p{L}\d]{2,}/gu) ?? [];

/**
 * The first date is the start and the second the end, so a lone date counts as enrolment. The
 * major is what remains: "2016.09-2020.06 某某大学 茶学 本科" without dates, school and level leaves "茶学".
 */
function readEducation(line: string): HrArchiveEducation {
  const [enrollmentDate, graduationDate] = datesIn(line);
  const schoolName = first(school, line);
  const level = first(educationLevel, line);
  return { schoolName, educationLevel: level, majorName: otherWords(line, schoolName, level)[0], enrollmentDate, graduationDate };
}

function readWork(line: string): HrArchiveWorkExperience {
  const [startDate, endDate] = datesIn(line);
  // The dates go first because the employer pattern accepts digits and would pull a date written
  // directly before the name into it.
  const companyName = first(employer, line.replace(date, ' '));
  return { companyName, positionName: otherWords(line, companyName)[0], startDate, endDate };
}

/** A résumé names each school and each job on a line of its own, with its dates. */
export function readProfileByRules(text: string): HrArchiveProfileParseResult {
  const lines = text.split('\n').map(line => line.trim());
  const dated = lines.filter(line => datesIn(line).length > 0);
  // The first non-empty line serves as the name if no label gives one, provided it consists of two
  // to four Han characters and does not contain "简历".
  const heading = lines.find(Boolean) ?? '';
  const gender = after(text, '性别');
  // A line that names both a school and an employer is listed as work, not as education. Lines
  // without a date appear in neither list.
  return {
    base: {
      realName: after(text, '姓名') ?? (heading.includes('简历') ? undefined : first(/^\p{Script=Han}{2,4}$/u, heading)),
      gender: gender && (gender === '男' ? 'male' : 'female'),
      birthDate: datesIn(after(text, '出生日期', '出生年月'))[0],
      mobile: first(/(?<!\d)1[3-9]\d(?:[ -]?\d{4}){2}(?!\d)/, text)?.replace(/\D/g, ''),
      email: first(/[\w.+-]{1,64}@[\w-]+(?:\.[\w-]+)+/, text),
      nativePlace: after(text, '籍贯'),
      contactAddress: after(text, '现居地', '现居', '联系地址'),
    },
    employment: { positionName: after(text, '求职意向', '应聘职位', '应聘岗位') },
    educations: dated.filter(line => school.test(line) && !employer.test(line)).map(readEducation),
    workExperiences: dated.filter(line => employer.test(line)).map(readWork),
  };
}

export function readContractByRules(text: string): HrArchiveContract {
  const contractCompany = after(text, '甲方', '用人单位');
  const [startDate, endDate] = datesIn(lineWith(/期限|自.*起/, text));
  // Without this exit the "other" defaults below would count as a finding, and an unrelated text
  // would pass as a contract.
  if (!contractCompany && !startDate) return {};
  // "实习协议" is tested first, so it decides when both terms occur. An end date makes the term fixed
  // even if the text also mentions "无固定期限".
  return {
    agreementType: text.includes('实习协议') ? 'internship' : text.includes('劳动合同') ? 'labor' : 'other',
    termType: endDate ? 'fixed' : text.includes('无固定期限') ? 'open_ended' : 'other',
    contractCompany,
    startDate,
    endDate,
  };
}
