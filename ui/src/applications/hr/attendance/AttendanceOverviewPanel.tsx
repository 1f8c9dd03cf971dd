/*
 * Shows today's attendance counters above two panels of fixed text on how the results come about.
 * One request supplies the counters; useToastedRecord gets the loader and its failure text, and
 * metrics joins the loaded numbers with the labels, tones and icons in counters.
 */
import { enterpriseApi } from '../../../api';
import { Box, MembersIcon, PersonnelPanel, ReviewIcon, TaskDoneIcon, Typography } from '../../../kit';
import { useToastedRecord } from '../useToastedRecord';
import { ClockedIcon, LateIcon, MissingIcon } from './icons';
import { AttendanceMetricStrip, AttendanceSectionHeader, NumberedSteps } from './pieces';

/**
 * The second entry is the field read from the loaded overview. The const assertion keeps these
 * names literal, so a misspelled field fails to compile, and the order here is the order on
 * screen.
 */
const counters = [
  ['今日应出勤', 'expectedCount', 'accent', MembersIcon],
  ['已打卡', 'clockedCount', 'default', ClockedIcon],
  ['正常', 'normalCount', 'success', TaskDoneIcon],
  ['迟到', 'lateCount', 'warning', LateIcon],
  ['缺卡', 'missingCount', 'danger', MissingIcon],
  ['待处理补卡', 'pendingCorrectionCount', 'accent', ReviewIcon],
] as const;

export function AttendanceOverviewPanel() {
  const { value, loading } = useToastedRecord(
    'hr-attendance',
    'overview',
    () => enterpriseApi.getHrAttendanceOverview(),
    '考勤概览加载失败',
  );
  // A dash stands in until the overview is there. The ?? operator keeps a real 0 visible, which ||
  // would replace with the dash.
  const metrics = counters.map(([label, key, tone, Icon]) => ({
    label,
    tone,
    value: value?.overview[key] ?? '—',
    icon: <Icon fontSize="small" />,
  }));
  const panel = { display: 'grid', alignContent: 'start', gap: 1.5 };
  return (
    <Box data-attendance-overview="" sx={{ display: 'grid', gap: 1.5 }}>
      <AttendanceMetricStrip metrics={metrics} loading={loading} />
      <Box sx={{ display: 'grid', gap: 1.5, gridTemplateColumns: { lg: '1.3fr minmax(300px, 0.7fr)' } }}>
        <PersonnelPanel data-attendance-overview-panel="" style={panel}>
          <AttendanceSectionHeader title="今日考勤说明" description="当天结果由命中规则、服务端打卡和已通过补卡共同计算" />
          <Typography>
            日报基于员工当天命中的当前规则、服务端打卡时间和已通过的补卡记录计算。月报只汇总日报，不会直接改写原始打卡流水。
          </Typography>
        </PersonnelPanel>
        <PersonnelPanel data-attendance-overview-panel="" style={panel}>
          <AttendanceSectionHeader title="处理顺序" description="从规则到汇总，数据口径始终可追溯" />
          <NumberedSteps steps={['匹配员工当前打卡规则', '合并原始打卡与有效补卡', '生成日报并汇总至月报']} />
        </PersonnelPanel>
      </Box>
    </Box>
  );
}
