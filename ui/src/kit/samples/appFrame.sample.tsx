/*
 * Shows an application frame with grouped navigation, header tabs and a few small pages. The api
 * query parameter picks the condition: 'down' makes the access check fail, 'refused' denies
 * access, and 'broken' adds a page that throws. The access answer reaches the rules page through
 * useAppAccess, which decides there whether the button for a new rule appears.
 */
import { useState } from 'react';
import {
  AppFrame,
  Button,
  DescriptionIcon,
  EmptyState,
  MasterDetail,
  PersonnelContent,
  PersonnelPage,
  PersonnelPageHeader,
  PersonnelTabs,
  SettingsIcon,
  Tab,
  TableIcon,
  useAppAccess,
} from '..';
import { VehiclesPage } from './vehicles/VehiclesPage';

const weather = new URLSearchParams(location.search).get('api');
/**
 * Declared outside the component, so the frame receives the same function on each render. The menu
 * keys name 'broken' under each condition, while the module itself is added only for 'broken'.
 */
const access = async () => {
  if (weather === 'down') throw new TypeError('Failed to fetch');
  return { allowed: weather !== 'refused', manageable: weather !== 'refused', menuKeys: ['vehicles', 'rules', 'broken'] };
};
/**
 * Each text serves as its own id and label, so the texts must differ.
 */
const rules = ['公务出行', '长途用车审批', '节假日与夜间使用车辆的特别规定以及费用承担说明', '保养与年检'];

function RulesPage() {
  const [id, setId] = useState<string>();
  const { manageable } = useAppAccess();
  return (
    <PersonnelPage>
      <PersonnelPageHeader title="用车规则" actions={manageable && <Button variant="contained">新增规则</Button>} />
      <PersonnelContent>
        <MasterDetail items={rules} idOf={rule => rule} entry={rule => rule} selectedId={id} onSelect={setId} label="规则">
          <EmptyState title={id} description="选中的规则在这里显示" />
        </MasterDetail>
      </PersonnelContent>
    </PersonnelPage>
  );
}

/**
 * Throws while rendering, which is what an error boundary catches; an error in an event handler
 * would not reach one.
 */
function BrokenPage(): never {
  throw new Error('这个页面故意出错');
}

export default function Frames() {
  const [tab, setTab] = useState('all');
  return (
    <AppFrame
      name="车辆管理"
      access={access}
      headerActions={
        <PersonnelTabs value={tab} onChange={(_event, next) => setTab(next)} aria-label="车辆范围">
          <Tab value="all" label="全部车辆" />
          <Tab value="mine" label="我的车辆" />
        </PersonnelTabs>
      }
      underNavigation={<Button fullWidth>使用指南</Button>}
      modules={[
        { key: 'vehicles', label: '车辆台账', hint: '所有车辆和它们的状态', icon: TableIcon, group: '日常', page: () => <VehiclesPage /> },
        { key: 'rules', label: '用车规则', icon: DescriptionIcon, group: '日常', page: () => <RulesPage /> },
        ...(weather === 'broken'
          ? [{ key: 'broken', label: '出错的页面', icon: DescriptionIcon, group: '日常', page: () => <BrokenPage /> }]
          : []),
        { key: 'settings', label: '应用设置', icon: SettingsIcon, group: '管理', page: () => <EmptyState title="这里是应用设置" /> },
      ]}
    />
  );
}
