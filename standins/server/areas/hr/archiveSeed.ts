/*
 * Builds a full HR archive for each employee of the first seeded team. seedArchives works out
 * department, supervisor, linked account and tag, while archiveOf fills in the personal, work and
 * contract data. Those details are derived from the employee's own fields and position in the
 * list, so reordering the staff changes addresses, birthdays and numbers. The graduation year is
 * the pivot: birth, schooling, first job and career start are all counted from it.
 */
import { cloneArchivePayload, type HrEmployeeArchivePayload } from '../../../../common/api/hr';
import type { Company, Employee } from '../../company';
import { teamSeeds } from '../../companySeed';
import { daysFromToday, workdayTime } from './seedDays';

/** The same day of the month, or the last one of a shorter month. */
export function addMonths(day: string, months: number): string {
  // The month stays 1-based here, which the next two lines rely on.
  const [year, month, date] = day.split('-').map(Number);
  // Day 0 of the following month is the last day of the target month. For 2024-01-31 plus 1 this
  // is Date.UTC(2024, 2, 0), so 29, and the result is 2024-02-29.
  const lastDate = new Date(Date.UTC(year, month + months, 0)).getUTCDate();
  // Date.UTC carries months across the year, so negative counts work: 2024-01-15 minus 1 gives
  // 2023-12-15. Staying in UTC keeps toISOString from moving the day.
  return new Date(Date.UTC(year, month - 1 + months, Math.min(date, lastDate))).toISOString().slice(0, 10);
}

/**
 * These ids are the ones that tagOf returns, so both must change together.
 */
export const tagSeeds = () =>
  [
    ['tag-management', '管理层', '部门负责人及以上'],
    ['tag-office', '总部职员', '在杭州总部办公的员工'],
    ['tag-frontline', '一线员工', '门店、仓储与客服岗位'],
    ['tag-intern', '实习生', '在校实习，按实习协议管理'],
  ].map(([id, name, description], index) => ({
    id,
    name,
    description,
    sortOrder: (index + 1) * 10,
    updatedAt: workdayTime(40, `10:${12 + index * 3}`),
  }));

/**
 * Decides gender by name. Anyone not listed is seeded as female, so a new male employee has to be
 * added here.
 */
const men = '周远 许文博 顾清扬 韩东升 陆建明 邓志强 何大勇 魏晨 郭子航 马小军 梁宇 高翔 程立 冯子墨 汪海 田野'.split(' ');
const schools = ['浙江大学', '浙江农林大学', '浙江工商大学', '安徽农业大学', '杭州师范大学'];
/**
 * The first pattern found in the position name wins, so a title that fits two rows takes the upper
 * one. With no match the major is 工商管理.
 */
const majors: [position: RegExp, major: string][] = [
  [/研发|品控|顾问/, '茶学'],
  [/采购|仓|供应链/, '物流管理'],
  [/设计/, '视觉传达设计'],
  [/人力|人事/, '人力资源管理'],
  [/财务|会计/, '会计学'],
  [/法务/, '法学'],
  [/信息/, '计算机科学与技术'],
  [/运营|投放|客服/, '电子商务'],
];
const hometowns = ['浙江杭州', '浙江绍兴', '安徽黄山', '福建南平', '浙江湖州', '江西上饶', '江苏苏州'];
const streets = ['西湖区文三路', '滨江区江南大道', '拱墅区莫干山路', '余杭区文一西路', '上城区秋涛路'];
const formerEmployers = ['杭州云栖食品有限公司', '绍兴越香茶业有限公司', '浙江溪山商贸有限公司'];

/** Complete archives for the employees that the company starts with. */
export function seedArchives(people: Company): (HrEmployeeArchivePayload & { id: string })[] {
  const staff = people.employees.filter(employee => employee.teamId === teamSeeds[0].id);
  // The first employee listed in a department counts as its leader, so the order of the employees
  // sets the reporting lines.
  const leaderOf = (departmentId: string | null) => (departmentId ? staff.find(entry => entry.departmentId === departmentId) : undefined);

  return staff.map((employee, index) => {
    const department = people.departments.find(entry => entry.id === employee.departmentId);
    const leads = leaderOf(employee.departmentId) === employee;
    // A leader reports to the leader of the parent department, everyone else to the leader of
    // their own. If none is found, the first employee on the staff list takes the role.
    const supervisor = leaderOf((leads ? department?.parentId : department?.id) ?? null) ?? staff[0];
    const member = people.members.find(entry => entry.enterpriseId === employee.teamId && entry.userId === employee.userId);
    // An account is linked only when the membership is active and its mini program is bound.
    const isBound = member?.status === 'active' && people.toMember(member).miniProgramBound;
    const archive = archiveOf(employee, index);
    // Assigning into the existing object keeps the employment fields that archiveOf has already
    // set. Someone who comes out as their own supervisor, such as the first employee when no
    // parent leader exists, gets an empty id.
    Object.assign(archive.employment, {
      departmentPaths: department ? [[{ id: department.id, name: department.name }]] : [],
      managedDepartmentIds: leads && department ? [department.id] : [],
      directSupervisorArchiveId: supervisor === employee ? '' : supervisor.id,
    });
    // The archive takes the employee's id, which is why a supervisor's employee id can serve as
    // directSupervisorArchiveId above.
    return {
      ...archive,
      id: employee.id,
      ...(isBound && { linkedAccounts: [{ userId: member.userId }], primaryLinkedAccountUserId: member.userId }),
      tagIds: [tagOf(employee, department?.name ?? '')],
    };
  });
}

function tagOf({ employmentStatus, jobLevel }: Employee, departmentName: string): string {
  // Status is tested before level and department, so an intern in a store is tagged as an intern.
  // Likewise, a manager of level M3 to M5 in a store is tagged as management.
  if (employmentStatus === 'intern') return 'tag-intern';
  if (/^M[3-5]/.test(jobLevel)) return 'tag-management';
  return /门店|仓储|客户服务/.test(departmentName) ? 'tag-frontline' : 'tag-office';
}

function archiveOf(employee: Employee, index: number): HrEmployeeArchivePayload {
  const { aliasName, employeeNo, positionName, jobLevel, employmentStatus, hiredAt } = employee;
  const isIntern = employmentStatus === 'intern';
  // M levels rank four steps higher: M3 gives 3 + 4 = 7. Any other letter keeps its plain number.
  const grade = Number(jobLevel.slice(1)) + (jobLevel.startsWith('M') ? 4 : 0);
  // The grade doubles as years of work before hiring. Grade 7 hired in 2021 means graduation in
  // 2014 and, at 22, birth in 1992. An intern graduates next year.
  const graduationYear = isIntern ? new Date().getFullYear() + 1 : Number(hiredAt.slice(0, 4)) - grade;
  // Grade 7 earns 14000, and performance pay adds a quarter of that, 3500. Interns get a flat 3000
  // and no performance pay.
  const baseSalary = isIntern ? 3000 : 2000 * grade;
  const resignationDate = daysFromToday(-70);
  // The identity and history parts fill different sections, so the spreads do not overwrite each
  // other. Interns get no career start or probation. Their fixed-term contracts end 60 days from
  // now at odd positions and ended yesterday at even ones, so both running and expired contracts
  // can occur.
  return cloneArchivePayload({
    schemaVersion: 2,
    ...identityOf(employee, index, graduationYear - 22),
    ...historyOf(employee, index, graduationYear),
    employment: {
      employeeNo,
      aliasName,
      positionName,
      jobLevel,
      employmentStatus,
      hireDate: hiredAt,
      ...(!isIntern && { careerStartDate: `${graduationYear}-07-01`, ...probationOf(hiredAt) }),
      ...(employmentStatus === 'resigned' && { resignationDate, finalPayrollDate: resignationDate, resignationReason: '个人发展' }),
    },
    compensation: { baseSalary: String(baseSalary), performanceSalary: String(isIntern ? 0 : baseSalary / 4) },
    bankAccount: {
      bankName: '杭州银行',
      bankBranchName: '西湖支行',
      cardProvince: '浙江省',
      cardCity: '杭州市',
      cardDistrict: '西湖区',
      bankCardNumber: `62000000000000${serialOf(index)}`,
    },
    contracts: [
      {
        contractCompany: teamSeeds[0].name,
        startDate: hiredAt,
        ...(isIntern
          ? { agreementType: 'internship', termType: 'fixed', endDate: daysFromToday(index % 2 ? 60 : -1) }
          : { agreementType: 'labor', termType: 'open_ended' }),
      },
    ],
  });
}

/**
 * Position 0 gives 01. The numbers built from this keep their length only up to 99 employees; the
 * hundredth would add a digit to the card, document and phone numbers.
 */
const serialOf = (index: number) => String(index + 1).padStart(2, '0');
/**
 * Wraps around the list, so position 7 of five choices takes the one at index 2.
 */
const pick = (choices: string[], index: number) => choices[index % choices.length];

function identityOf({ realName, phone, employeeNo }: Employee, index: number, birthYear: number): Partial<HrEmployeeArchivePayload> {
  const isMan = men.includes(realName);
  // The month runs from 01 to 09 and the day from 10 to 19, so the date is valid without further
  // padding. Position 12 gives 04-12.
  const birthDate = `${birthYear}-0${(index % 9) + 1}-1${index % 10}`;
  const thisYear = new Date().getFullYear();
  // The card was issued one to five years ago and lasts ten, so it has at least about five years
  // left.
  const cardYear = thisYear - 1 - (index % 5);
  // The document number has 18 digits: area, birth date, serial, one digit for gender and a final
  // 0. The gender digit is odd for men and even for women, as in real resident numbers.
  return {
    base: {
      realName,
      gender: isMan ? 'male' : 'female',
      birthDate,
      nationality: '中国',
      ethnicity: '汉族',
      politicalStatus: '群众',
      maritalStatus: thisYear - birthYear > 30 ? 'married' : 'unmarried',
      mobile: phone,
      email: `${employeeNo.toLowerCase()}@qinglan.example`,
      contactAddress: `杭州市${pick(streets, index)} ${101 + index * 7} 号`,
      householdType: index % 3 ? 'urban' : 'rural',
      nativePlace: pick(hometowns, index),
    },
    document: {
      documentType: 'resident_id',
      // No district has the code 339900, so these numbers belong to no real person.
      documentNumber: `339900${birthDate.replaceAll('-', '')}${serialOf(index)}${isMan ? 1 : 2}0`,
      validFrom: `${cardYear}-03-15`,
      validUntil: `${cardYear + 10}-03-15`,
    },
    emergencyContacts: [
      { name: realName[0] + pick(['建国', '国华', '永平', '振华'], index), relationship: 'parent', mobile: `137000000${serialOf(index)}` },
    ],
  };
}

function historyOf(employee: Employee, index: number, graduationYear: number): Partial<HrEmployeeArchivePayload> {
  const major = majors.find(([position]) => position.test(employee.positionName))?.[1] ?? '工商管理';
  const isIntern = employee.employmentStatus === 'intern';
  // The job starts in the July after graduation and ends a month before hiring. A grade of at
  // least 1 keeps the start before the end. It is built for interns too, but left out of their
  // archive below.
  const formerJob = {
    id: `work-${serialOf(index)}`,
    companyName: pick(formerEmployers, index),
    positionName: employee.positionName.replace(/^.*店长$/, '店长'),
    hasNonCompete: '0',
    startDate: `${graduationYear}-07-01`,
    endDate: addMonths(employee.hiredAt, -1),
    resignationReason: '个人发展',
  };
  // Tea science is placed only at the two agricultural universities, while other majors rotate
  // through all schools. Enrolment four years before graduation makes the student 18 by year.
  // Interns have no degree yet.
  return {
    educations: [
      {
        id: `education-${serialOf(index)}`,
        schoolName: major === '茶学' ? pick(['浙江农林大学', '安徽农业大学'], index) : pick(schools, index),
        majorName: major,
        educationLevel: '本科',
        enrollmentDate: `${graduationYear - 4}-09-01`,
        graduationDate: `${graduationYear}-06-30`,
        degreeObtained: isIntern ? '0' : '1',
        isFirstEducation: '1',
        teachingMode: 'full_time',
        sequenceNo: '1',
      },
    ],
    workExperiences: isIntern ? [] : [formerJob],
  };
}

/** A probation that ended within the last two weeks has not been confirmed yet. */
function probationOf(hiredAt: string) {
  // Hired on 2024-11-30, the probation ends on 2025-02-28. On 2025-03-10 the limit is 2025-02-24,
  // so no regularization date is set yet. An end exactly 14 days ago also counts as unconfirmed.
  const probationEndDate = addMonths(hiredAt, 3);
  return { probationMonths: '3', probationEndDate, ...(probationEndDate < daysFromToday(-14) && { regularizationDate: probationEndDate }) };
}
