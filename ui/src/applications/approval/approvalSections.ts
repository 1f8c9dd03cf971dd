/*
 * Lists the sections and tabs of approval management, in the order in which they are shown. The id
 * types are derived from the lists through `as const`, so a new entry extends its type by itself,
 * but it shows nothing until the page renders something for that id. The first section also serves
 * as the page's fallback for an unknown id.
 */
import { BalanceIcon, ExceptionIcon, LeaveIcon, RecordsIcon, TemplatesIcon } from './icons';

/** `page` holds the title and description of a page that carries its own navigation. */
export const approvalSections = [
  {
    id: 'templates',
    label: '审批模板',
    description: '配置表单与审批流程',
    Icon: TemplatesIcon,
    page: ['审批模板管理', '配置团队的审批表单、流程与规则'],
  },
  {
    id: 'records',
    label: '审批记录',
    description: '查看与导出历史单据',
    Icon: RecordsIcon,
    page: ['审批记录', '查看、打印与导出团队的审批单据'],
  },
  {
    id: 'exceptions',
    label: '审批异常',
    description: '处理无法流转的审批',
    Icon: ExceptionIcon,
    page: ['审批异常', '为无法流转的审批重新指定处理人'],
  },
  {
    id: 'leave',
    label: '假期管理',
    description: '假期类型与员工余额',
    Icon: LeaveIcon,
    page: ['假期管理', '配置假期类型并管理员工的假期余额'],
  },
] as const;
export type ApprovalSectionId = (typeof approvalSections)[number]['id'];

export const leaveTabs = [
  { id: 'types', label: '假期类型', Icon: LeaveIcon },
  { id: 'balances', label: '假期余额', Icon: BalanceIcon },
] as const;
export type LeaveTab = (typeof leaveTabs)[number]['id'];

export const designerTabs = [
  { id: 'records', label: '申请记录' },
  { id: 'template', label: '模板设置' },
  { id: 'rules', label: '规则设置' },
] as const;
export type DesignerTab = (typeof designerTabs)[number]['id'];
