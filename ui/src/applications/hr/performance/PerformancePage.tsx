/*
 * Frames the performance module: the header, the add button and the panel all follow the active
 * tab. The button sits in the page header while the dialog belongs to the cycles panel, so a click
 * reaches it through the ref that this panel fills.
 */
import { useRef } from 'react';
import { AddIcon, Button, ModulePage } from '../../../kit';
import type { PerformanceTab } from '../personnelModules';
import { PerformanceCyclesPanel } from './PerformanceCyclesPanel';
import { PerformanceGradeRulesPanel } from './PerformanceGradeRulesPanel';
import { PerformanceResultsPanel } from './PerformanceResultsPanel';

const heads: Record<PerformanceTab, { title: string; description: string }> = {
  cycles: { title: '考核周期', description: '按月发起考核，跟进填写与评定进度' },
  results: { title: '考核结果', description: '直属上级已完成的最终评定' },
  grades: { title: '等级规则', description: '设置各等级的分数范围与绩效比例' },
};

/** Members who aren't managers see only the page header. */
export function PerformancePage({ canManage = false, activeTab }: { canManage?: boolean; activeTab: PerformanceTab }) {
  const cycles = useRef<{ beginCreate(): void }>(null);
  const add = activeTab === 'cycles' && (
    <Button variant="contained" startIcon={<AddIcon />} disabled={!canManage} onClick={() => cycles.current?.beginCreate()}>
      添加考核周期
    </Button>
  );
  // Creating these elements mounts nothing. Only the active one is rendered, so a panel's own
  // state is gone once its tab is left.
  const panels = {
    cycles: <PerformanceCyclesPanel ref={cycles} />,
    results: <PerformanceResultsPanel />,
    grades: <PerformanceGradeRulesPanel />,
  };
  return (
    <ModulePage data-personnel-module="绩效管理" data-performance-management="" {...heads[activeTab]} actions={add}>
      {canManage && panels[activeTab]}
    </ModulePage>
  );
}
