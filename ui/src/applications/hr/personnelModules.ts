/*
 * Holds the navigation of the personnel application as data: its modules with their routes, and
 * the tabs inside four of them. Tabs of records and recruitment have routes of their own, while
 * those of attendance and performance are ids chosen within one route. moduleOfRoute leads from a
 * route back to its module, and two functions narrow the performance tabs to what the member may
 * see.
 */
import type { ComponentType } from 'react';
import type { HrMenuKey } from '../../../../common/api/hr';
import { AddMemberIcon, SettingsIcon } from '../../kit';
import { AttendanceIcon, BadgeIcon, CostIcon, PayIcon, PerformanceIcon, RecruitmentIcon } from './icons';

export interface PersonnelModule {
  id: HrMenuKey | 'settings';
  label: string;
  description: string;
  Icon: ComponentType<{ sx?: object }>;
  /** The route that the navigation opens. */
  route: string;
}

/** In the order of the navigation. The first module that a member may use is their fallback. */
export const personnelModules: PersonnelModule[] = [
  {
    id: 'archive-entry',
    label: '录档案',
    description: '上传资料，由 AI 识别后建档',
    Icon: AddMemberIcon,
    route: 'personnel/archive-entry',
  },
  { id: 'records', label: '员工档案', description: '查看和维护档案、分类与待办', Icon: BadgeIcon, route: 'personnel/records' },
  {
    id: 'recruitment',
    label: '招聘管理',
    description: '岗位、简历、面试与录用',
    Icon: RecruitmentIcon,
    route: 'personnel/recruitment/jobs',
  },
  { id: 'attendance', label: '考勤管理', description: '打卡规则、考勤报表与补卡', Icon: AttendanceIcon, route: 'personnel/attendance' },
  { id: 'performance', label: '绩效管理', description: '考核周期、结果与等级', Icon: PerformanceIcon, route: 'personnel/performance' },
  { id: 'payroll', label: '薪资管理', description: '薪酬公式与每月薪资核算', Icon: PayIcon, route: 'personnel/payroll' },
  { id: 'costs', label: '成本管理', description: '按月查看人力成本', Icon: CostIcon, route: 'personnel/costs' },
  { id: 'settings', label: '应用设置', description: '使用成员与菜单权限', Icon: SettingsIcon, route: 'personnel/settings' },
];

/**
 * personnel/tags is not the route of a module, so moduleOfRoute finds its module through this list
 * alone.
 */
export const recordsTabs = [
  { route: 'personnel/records', label: '员工档案' },
  { route: 'personnel/tags', label: '员工分类' },
] as const;

export const recruitmentTabs = [
  { route: 'personnel/recruitment/jobs', label: '岗位管理' },
  { route: 'personnel/recruitment/resumes', label: '简历列表' },
  { route: 'personnel/recruitment/email-resumes', label: '邮箱简历' },
  { route: 'personnel/recruitment/progress', label: '招聘进展' },
  { route: 'personnel/recruitment/settings', label: '招聘设置' },
] as const;

export const attendanceTabs = [
  { id: 'overview', label: '考勤概览' },
  { id: 'rules', label: '打卡规则' },
  { id: 'daily', label: '考勤日报' },
  { id: 'monthly', label: '考勤月报' },
  { id: 'corrections', label: '补卡审批' },
] as const;
/**
 * Follows the list above, whose `as const` keeps the ids as literals; a tab added there extends
 * this type.
 */
export type AttendanceTab = (typeof attendanceTabs)[number]['id'];

export type PerformanceTab = 'cycles' | 'results' | 'grades';
/**
 * A tab without manageOnly is open to members who don't manage the application.
 */
const performanceTabs: { id: PerformanceTab; label: string; manageOnly?: boolean }[] = [
  { id: 'cycles', label: '考核周期' },
  { id: 'results', label: '考核结果' },
  { id: 'grades', label: '等级规则', manageOnly: true },
];

/**
 * With false this gives cycles and results; with true also grades.
 */
export const visiblePerformanceTabs = (manageable: boolean) => performanceTabs.filter(tab => manageable || !tab.manageOnly);

/**
 * A chosen tab can be one that the member may not see: grades without the right to manage becomes
 * cycles. The fallback must therefore stay a tab without manageOnly.
 */
export const effectivePerformanceTab = (chosen: PerformanceTab, manageable: boolean): PerformanceTab =>
  visiblePerformanceTabs(manageable).some(tab => tab.id === chosen) ? chosen : 'cycles';

/** The module that a route belongs to; none for an unknown route. */
export function moduleOfRoute(route: string): PersonnelModule | undefined {
  const isIn = (tabs: readonly { route: string }[]) => tabs.some(tab => tab.route === route);
  // For example, personnel/recruitment/progress is in the second list and gives recruitment,
  // although that module's own route ends in jobs.
  const id = isIn(recordsTabs) ? 'records' : isIn(recruitmentTabs) ? 'recruitment' : undefined;
  // Routes are compared whole, not by prefix. An undefined id matches no module, which leaves the
  // comparison of routes to decide.
  return personnelModules.find(module => module.id === id || module.route === route);
}
