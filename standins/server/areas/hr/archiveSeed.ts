import { cloneArchivePayload, type HrEmployeeArchivePayload } from '../../../../common/api/hr';
import { beijingDay } from '../../beijingDay';
import type { Company, Employee } from '../../company';
import { teamSeeds } from '../../companySeed';

export const daysFromToday = (days: number) => beijingDay(Date.now() + days * 86_400_000);

/** The same day of the month, or the last one of a shorter month. */
export function addMonths(day: string, months: number): string {
  const [year, month, date] = day.split('-').map(Number);
  const lastDate = new Date(Date.UTC(year, month + months, 0)).getUTCDate();
  return new Date(Date.UTC(year, month - 1 + months, Math.min(date, lastDate))).toISOString().slice(0, 10);
}

export const tagSeeds = () =>
  [
    ['tag-management', '管理层', '部门负责人及以上'],
    ['tag-office', '总部职员', '在杭州总部办公的员工'],
    ['tag-frontline', '一线员工', '门店、仓储与客服岗位'],
    ['tag-intern', '实习生', '在校实习，按实习协议管理'],
  ].map(([id, name, description], index) => ({ id, name, description, sortOrder: (index + 1) * 10, updatedAt: new Date().toISOString() }));

const men = '周远 许文博 顾清扬 韩东升 陆建明 邓志强 何大勇 魏晨 郭子航 马小军 梁宇 高翔 程立 冯子墨 汪海 田野'.split(' ');
const schools = ['浙江大学', '浙江农林大学', '浙江工商大学', '安徽农业大学', '杭州师范大学'];
const majors = ['茶学', '工商管理', '市场营销', '食品科学与工程'];
/** Their probation has just ended and nobody has confirmed it yet. */
const awaitingRegularization = ['郭子航', '彭丽'];

/** Complete archives for the employees that the company starts with. */
export function seedArchives(people: Company): (HrEmployeeArchivePayload & { id: string })[] {
  const staff = people.employees.filter(employee => employee.teamId === teamSeeds[0].id);
  const leaderOf = (departmentId: string | null) => (departmentId ? staff.find(entry => entry.departmentId === departmentId) : undefined);

  return staff.map((employee, index) => {
    const department = people.departments.find(entry => entry.id === employee.departmentId);
    const leads = leaderOf(employee.departmentId) === employee;
    const supervisor = leaderOf((leads ? department?.parentId : department?.id) ?? null) ?? staff[0];
    const member = people.members.find(entry => entry.enterpriseId === employee.teamId && entry.userId === employee.userId);
    const isBound = member?.status === 'active' && people.toMember(member).miniProgramBound;
    const archive = personalData(employee, index);
    Object.assign(archive.employment, {
      departmentPaths: department ? [[{ id: department.id, name: department.name }]] : [],
      managedDepartmentIds: leads && department ? [department.id] : [],
      directSupervisorArchiveId: supervisor === employee ? '' : supervisor.id,
    });
    return {
      ...archive,
      id: employee.id,
      ...(isBound && { linkedAccounts: [{ userId: member.userId }], primaryLinkedAccountUserId: member.userId }),
      tagIds: [tagOf(employee, department?.name ?? '')],
    };
  });
}

function tagOf({ employmentStatus, jobLevel }: Employee, departmentName: string): string {
  if (employmentStatus === 'intern') return 'tag-intern';
  if (/^M[3-5]/.test(jobLevel)) return 'tag-management';
  return /门店|仓储|客户服务/.test(departmentName) ? 'tag-frontline' : 'tag-office';
}

function personalData(employee: Employee, index: number): HrEmployeeArchivePayload {
  const { realName, aliasName, employeeNo, positionName, jobLevel, employmentStatus, hiredAt, phone } = employee;
  const isIntern = employmentStatus === 'intern';
  const isMan = men.includes(realName);
  const hireYear = Number(hiredAt.slice(0, 4));
  const grade = Number(jobLevel.slice(1)) + (jobLevel.startsWith('M') ? 4 : 0);
  const graduationYear = isIntern ? new Date().getFullYear() + 1 : hireYear - grade;
  const birthDate = `${graduationYear - 22}-0${(index % 9) + 1}-1${index % 10}`;
  const serial = String(index + 1).padStart(2, '0');
  const baseSalary = isIntern ? 3000 : 2000 * grade;
  return cloneArchivePayload({
    schemaVersion: 2,
    base: {
      realName,
      gender: isMan ? 'male' : 'female',
      birthDate,
      nationality: '中国',
      ethnicity: '汉族',
      mobile: phone,
      nativePlace: '浙江杭州',
    },
    // No district has the code 339900, so these numbers are nobody's.
    document: { documentType: 'resident_id', documentNumber: `339900${birthDate.replaceAll('-', '')}${serial}${isMan ? 1 : 2}0` },
    employment: {
      employeeNo,
      aliasName,
      positionName,
      jobLevel,
      employmentStatus,
      hireDate: hiredAt,
      ...(!isIntern && { careerStartDate: `${graduationYear}-07-01`, ...probationOf(employee) }),
      ...(employmentStatus === 'resigned' && { resignationDate: daysFromToday(-70), resignationReason: '个人发展' }),
    },
    compensation: { baseSalary: String(baseSalary), performanceSalary: String(isIntern ? 0 : baseSalary / 4) },
    bankAccount: {
      bankName: '杭州银行',
      bankBranchName: '西湖支行',
      cardProvince: '浙江省',
      cardCity: '杭州市',
      bankCardNumber: `62000000000000${serial}`,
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
    educations: [
      {
        id: `education-${serial}`,
        schoolName: schools[index % schools.length],
        majorName: majors[index % majors.length],
        educationLevel: '本科',
        enrollmentDate: `${graduationYear - 4}-09-01`,
        graduationDate: `${graduationYear}-06-30`,
        teachingMode: 'full_time',
        sequenceNo: '1',
      },
    ],
  });
}

function probationOf({ realName, hiredAt }: Employee) {
  if (awaitingRegularization.includes(realName)) return { probationEndDate: daysFromToday(-2) };
  return { probationMonths: '3', probationEndDate: addMonths(hiredAt, 3), regularizationDate: addMonths(hiredAt, 3) };
}
