/*
 * Shows either formula management or salary data, with the active tab held by the parent and the
 * tab strip handed down for the page header.
 */
import { TabStrip } from '../../../kit';
import { PayrollFormulaManagement } from './PayrollFormulaManagement';
import { PayrollSalaryDataPage } from './PayrollSalaryDataPage';

const payrollTabs = [
  { id: 'formula-management', label: '公式管理' },
  { id: 'salary-data', label: '薪资数据' },
];

export function PayrollPage({
  activeTab,
  onTabChange,
  canManage = false,
}: {
  activeTab: string;
  onTabChange(tab: string): void;
  canManage?: boolean;
}) {
  // An unknown `activeTab` falls back to the first tab, so the strip and the page below agree on a
  // valid id.
  const { id } = payrollTabs.find(tab => tab.id === activeTab) ?? payrollTabs[0];
  const tabs = (
    <TabStrip data-personnel-page-header-tabs="payroll" label="薪资管理功能" tabs={payrollTabs} value={id} onChange={onTabChange} />
  );
  return id === 'salary-data' ? <PayrollSalaryDataPage tabs={tabs} /> : <PayrollFormulaManagement canManage={canManage} tabs={tabs} />;
}
