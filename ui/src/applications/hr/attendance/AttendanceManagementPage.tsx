/*
 * Frames the attendance module: activeTab picks the heading from heads and the one panel that is
 * mounted below it. Switching tabs unmounts the previous panel, so filters and dialogs kept in a
 * panel's state are lost. canManage defaults to false and is passed to the panels that offer
 * changes.
 */
import { useRef } from 'react';
import { AddIcon, Button, ModulePage } from '../../../kit';
import type { AttendanceTab } from '../personnelModules';
import { AttendanceCorrectionApprovals } from './AttendanceCorrectionApprovals';
import { AttendanceDailyReport } from './AttendanceDailyReport';
import { AttendanceMonthlyReport } from './AttendanceMonthlyReport';
import { AttendanceOverviewPanel } from './AttendanceOverviewPanel';
import { AttendanceRuleList } from './AttendanceRuleList';

const heads: Record<AttendanceTab, { title: string; description: string }> = {
  overview: { title: '考勤概览', description: '今天的出勤情况与待处理事项' },
  rules: { title: '打卡规则', description: '设置谁在何时、何地打卡' },
  daily: { title: '考勤日报', description: '每位员工每天的打卡与判定结果' },
  monthly: { title: '考勤月报', description: '按月汇总、结算并导出考勤' },
  corrections: { title: '补卡审批', description: '处理员工提交的补卡申请' },
};

export function AttendanceManagementPage({ canManage = false, activeTab }: { canManage?: boolean; activeTab: AttendanceTab }) {
  // The create button sits in the page header, but the editor's state belongs to the rule list, so
  // the click travels through this handle. It is null until the list has mounted, hence the
  // optional call.
  const ruleList = useRef<{ openCreate(): void }>(null);
  const create = activeTab === 'rules' && canManage && (
    <Button variant="contained" startIcon={<AddIcon />} onClick={() => ruleList.current?.openCreate()}>
      新建规则
    </Button>
  );
  return (
    <ModulePage data-personnel-module="考勤管理" data-attendance-management="" {...heads[activeTab]} actions={create}>
      {activeTab === 'overview' && <AttendanceOverviewPanel />}
      {activeTab === 'rules' && <AttendanceRuleList ref={ruleList} canManage={canManage} />}
      {activeTab === 'daily' && <AttendanceDailyReport />}
      {activeTab === 'monthly' && <AttendanceMonthlyReport canManage={canManage} />}
      {activeTab === 'corrections' && <AttendanceCorrectionApprovals canManage={canManage} />}
    </ModulePage>
  );
}
