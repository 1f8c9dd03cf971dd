import { useState } from 'react';
import { Box, DepartmentTreeSelect, PageContainer, PageHeader, type Picked, PickerField } from '..';

const members = ['欧阳明月', '王小明', 'Li Na', '陈思远'].map((name, index) => ({
  id: `u${index}`,
  name,
  subtitle: `1380000000${index}`,
  departmentIds: [index % 2 ? 'd2' : 'd3'],
}));
const departments = [
  { id: 'd1', name: '研发中心' },
  { id: 'd2', name: '前端组', parentId: 'd1' },
  { id: 'd3', name: '平台基础设施与开发者体验小组', parentId: 'd2' },
  { id: 'd4', name: '行政部' },
];

const everyone = Array.from({ length: 10_000 }, (_, index) => ({
  id: `m${index}`,
  name: `成员 ${index + 1}`,
  departmentIds: [`d${(index % 4) + 1}`],
}));

export default function Pickers() {
  const [chosen, setChosen] = useState<Record<string, Picked[]>>({
    given: [
      { id: 'u1', name: '王小明' },
      { id: 'u2', name: 'Li Na' },
      { id: 'u3', name: '陈思远' },
    ],
  });
  const [filter, setFilter] = useState('');
  const [led, setLed] = useState<string[]>([]);
  const field = (name: string) => ({
    value: chosen[name] ?? [],
    onChange: (next: Picked[]) => setChosen(old => ({ ...old, [name]: next })),
  });
  return (
    <PageContainer>
      <PageHeader title="人员和部门" description="账号和员工档案是两回事：字段说明选择的是哪一种" />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(280px, 1fr))', gap: 2.5, mt: 1, alignItems: 'start' }}>
        <PickerField {...field('account')} kind="account" label="协作成员" helperText="可以查看并修改任务" />
        <PickerField {...field('employee')} kind="employee" label="参与考核的员工" />
        <PickerField {...field('supervisor')} kind="employee" label="直属上级" multiple={false} look="field" required />
        <PickerField {...field('department')} kind="department" label="适用部门" look="chips" />
        <PickerField {...field('given')} kind="account" label="任务成员" source={{ members, departments }} lockedIds={['u1']} />
        <PickerField
          {...field('givenDepartments')}
          kind="department"
          label="可见部门"
          source={{ members, departments }}
          error
          helperText="请至少选择一个部门"
        />
        <PickerField {...field('everyone')} kind="account" label="通知范围（10,000 人）" source={{ members: everyone, departments }} />
        <DepartmentTreeSelect label="部门" value={filter} onChange={setFilter} allowAll />
        <DepartmentTreeSelect label="负责的部门" multiple value={led} onChange={setLed} />
      </Box>
    </PageContainer>
  );
}
