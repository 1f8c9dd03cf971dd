import { PersonnelTabs, Tab } from '../../../kit';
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
  const { id } = payrollTabs.find(tab => tab.id === activeTab) ?? payrollTabs[0];
  const tabs = (
    <PersonnelTabs data-personnel-page-header-tabs="payroll" aria-label="薪资管理功能" value={id} onChange={(_, tab) => onTabChange(tab)}>
      {payrollTabs.map(tab => (
        <Tab key={tab.id} value={tab.id} label={tab.label} />
      ))}
    </PersonnelTabs>
  );
  return id === 'salary-data' ? <PayrollSalaryDataPage tabs={tabs} /> : <PayrollFormulaManagement canManage={canManage} tabs={tabs} />;
}
