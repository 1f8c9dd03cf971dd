/*
 * Puts the layout components on one page with three tabs: cards and panels, a workspace with
 * navigation, and a split view. The tabs choose which block is rendered, while the selections made
 * inside the blocks are kept in the page component. The data is fixed, and several handlers do
 * nothing, since only the look and the arrangement are of interest.
 */
import { useState } from 'react';
import {
  Button,
  CenterSectionNav,
  DescriptionIcon,
  DesktopApplicationWorkspace,
  DetailGrid,
  EmptyBlock,
  FieldGroup,
  FilterBar,
  LoadingBlock,
  PersonnelContent,
  PersonnelPage,
  PersonnelPageHeader,
  PersonnelPanel,
  PersonnelTabs,
  PrevNextPager,
  ResizableSplit,
  SectionCard,
  SettingsIcon,
  Stack,
  StatCard,
  StatusChip,
  statusTones,
  Tab,
  TableIcon,
  Tag,
  TextField,
  type Tone,
  ToneChip,
} from '..';

/**
 * The ids are what the workspace reports on selection, so the initial value of chosen must be one
 * of them.
 */
const modules = [
  { id: 'templates', label: '审批模板', description: '设计单据和流程', Icon: DescriptionIcon },
  { id: 'records', label: '审批记录', description: '查看、筛选和导出所有提交过的单据', Icon: TableIcon },
];
/**
 * One entry has children and the other has none but carries a badge, which shows both forms of the
 * navigation. The selectable values used here are those of the entries and their children, so they
 * must differ across both levels.
 */
const sections = [
  {
    value: 'team',
    label: '团队',
    icon: TableIcon,
    children: [
      { value: 'members', label: '成员' },
      { value: 'roles', label: '角色' },
    ],
  },
  { value: 'about', label: '关于', icon: SettingsIcon, badge: <ToneChip label="新版本" tone="attention" /> },
];

/**
 * Tab, module, section and page number are held here and not inside the blocks. A block is
 * unmounted when another tab is chosen, and these values survive that.
 */
export default function Layout() {
  // The address gives only the starting tab: '?tab=split' opens the split view and no parameter
  // opens the cards. A value that matches no tab, including an empty one, renders none of the
  // three blocks. Later changes stay in state and are not written back.
  const [tab, setTab] = useState(new URLSearchParams(location.search).get('tab') ?? 'cards');
  // Selecting a module changes only this value; the content inside the workspace is the same for
  // both modules.
  const [chosen, setChosen] = useState('templates');
  // Starts on a child entry, not on its parent 'team'. The panel beside the navigation prints the
  // raw value, which makes the selection visible.
  const [section, setSection] = useState('members');
  // Starts at 2, so there is a page before it, and hasMore is fixed to true, so there is also one
  // after it.
  const [page, setPage] = useState(2);
  // The tone chips are built from the keys of statusTones, so a tone added there appears here by
  // itself; the cast is needed because Object.keys returns plain strings. The phone number in the
  // detail grid is left empty to show how a missing value looks. The split view sits in a panel
  // with a fixed height of 320 pixels, as its own short texts would not give it much.
  return (
    <PersonnelPage data-keeps-loading>
      <PersonnelPageHeader
        title="布局"
        description="页面由这些组件拼成"
        tabs={
          <PersonnelTabs value={tab} onChange={(_event, next) => setTab(next)} aria-label="布局组件">
            <Tab value="cards" label="卡片" />
            <Tab value="workspace" label="工作台" />
            <Tab value="split" label="分栏" />
          </PersonnelTabs>
        }
      />
      <PersonnelContent>
        {tab === 'cards' && (
          <Stack spacing={2}>
            <Stack direction="row" sx={{ flexWrap: 'wrap', gap: 1.5 }}>
              <StatCard label="在用车辆" value="128" hint="较上月增加 6 辆" icon={<TableIcon />} active onClick={() => {}} />
              <StatCard label="本月费用（元）" value="1,204,300.00" hint="含保险和年检" onClick={() => {}} />
              <StatCard label="待处理" value="3" color="#B46900" />
            </Stack>
            <FilterBar>
              <TextField label="部门" />
              <TextField label="状态" />
              <Button color="inherit">清空筛选</Button>
            </FilterBar>
            <SectionCard title="基本信息" extra={<Tag color="green">已认证</Tag>}>
              <DetailGrid
                values={[
                  ['企业名称', '苏州工业园区恒力精密机械制造股份有限公司'],
                  ['联系电话', ''],
                  ['成立日期', '2008-06-12'],
                  ['经营范围', '精密机械、自动化设备及其零部件的研发、制造、销售和售后服务；货物及技术的进出口业务。', true],
                ]}
              />
            </SectionCard>
            <PersonnelPanel tone="soft" compact>
              <FieldGroup title="状态颜色" hint="所有页面用同一套">
                <Stack direction="row" sx={{ flexWrap: 'wrap', gap: 1 }}>
                  {(Object.keys(statusTones) as Extract<Tone, string>[]).map(tone => (
                    <ToneChip key={tone} tone={tone} label={tone} dot />
                  ))}
                  <ToneChip tone="info" label="读取中" busy />
                  <StatusChip label="普通" />
                </Stack>
              </FieldGroup>
            </PersonnelPanel>
            <Stack direction={{ xs: 'column', md: 'row' }} spacing={2}>
              <SectionCard title="没有内容" sx={{ flex: 1 }}>
                <EmptyBlock text="还没有车辆" hint="新增后会显示在这里" actionText="新增车辆" onAction={() => {}} height={160} />
              </SectionCard>
              <SectionCard title="正在读取" sx={{ flex: 1 }}>
                <LoadingBlock height={160} />
              </SectionCard>
            </Stack>
            <PrevNextPager page={page} hasMore onChange={setPage} />
          </Stack>
        )}
        {tab === 'workspace' && (
          <DesktopApplicationWorkspace title="审批管理" navigationLabel="审批功能" items={modules} selectedId={chosen} onSelect={setChosen}>
            <PersonnelContent>
              <Stack direction={{ xs: 'column', md: 'row' }} spacing={2}>
                <CenterSectionNav label="设置分类" items={sections} value={section} onChange={setSection} />
                <PersonnelPanel style={{ flex: 1 }}>{section}</PersonnelPanel>
              </Stack>
            </PersonnelContent>
          </DesktopApplicationWorkspace>
        )}
        {tab === 'split' && (
          <PersonnelPanel style={{ height: 320, display: 'flex' }}>
            <ResizableSplit left="拖动中间的线，或用方向键调整宽度" right="右边占据剩下的位置" />
          </PersonnelPanel>
        )}
      </PersonnelContent>
    </PersonnelPage>
  );
}
