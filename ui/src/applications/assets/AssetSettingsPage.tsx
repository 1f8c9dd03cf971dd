/*
 * Shows the application's settings as three tabs: categories of virtual assets, categories of
 * fixed assets, and member permissions. Both category tabs use one panel that differs only by
 * asset type; it lists, adds, renames and deletes categories, with a dialog for the first and the
 * third of these steps opened from its own state. The permission tab hands loading, saving and
 * removing to a shared member panel.
 */
import { useState } from 'react';
import type { AssetCategory, AssetType } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import {
  Box,
  FormDialog,
  MemberMenuPanel,
  ModulePage,
  PersonnelPanel,
  PersonnelTabs,
  RecordList,
  Tab,
  useLedger,
  useSave,
} from '../../kit';
import { assetMenuOptions } from './assetMenus';

/**
 * Each panel is a function, so only the selected tab's content is created.
 */
const tabs = [
  { value: 'virtual-categories', label: '虚拟资产类别', panel: () => <AssetCategoriesPanel assetType="virtual" /> },
  { value: 'fixed-categories', label: '固定资产类别', panel: () => <AssetCategoriesPanel assetType="fixed" /> },
  { value: 'account', label: '账号权限', panel: () => <AssetPermissionsPanel embedded /> },
];
/**
 * The two id builders link a tab and its panel for assistive technology: "account" gives
 * asset-settings-account-tab and asset-settings-account-panel, each named by the other's aria
 * attribute.
 */
const tabId = (value: string) => `asset-settings-${value}-tab`;
const panelId = (value: string) => `asset-settings-${value}-panel`;

export function AssetSettingsPage() {
  // Also used as the panel's key. Both category tabs render the same component, so without the key
  // React would keep its state on a switch, and a virtual category being edited could stay open
  // under the fixed type.
  const [value, setValue] = useState('account');
  // The assertion holds as long as the starting value and every tab's value come from the tabs
  // list. Renaming 'account' there means changing the initial state as well.
  const shown = tabs.find(tab => tab.value === value)!;
  return (
    <ModulePage
      data-asset-settings-page=""
      title="应用设置"
      description="管理资产管理应用的账号和使用权限。"
      tabs={
        <PersonnelTabs value={value} onChange={(_, next) => setValue(next)} aria-label="应用设置">
          {tabs.map(tab => (
            <Tab key={tab.value} value={tab.value} label={tab.label} id={tabId(tab.value)} aria-controls={panelId(tab.value)} />
          ))}
        </PersonnelTabs>
      }
    >
      <PersonnelPanel key={value} role="tabpanel" id={panelId(value)} aria-labelledby={tabId(value)}>
        {shown.panel()}
      </PersonnelPanel>
    </ModulePage>
  );
}

const listLabels: Record<AssetType, string> = { virtual: '虚拟资产类别', fixed: '固定资产类别' };

/** The categories that assets of one type can have. */
function AssetCategoriesPanel({ assetType }: { assetType: AssetType }) {
  const label = listLabels[assetType];
  // The loader takes the type from the enclosing props and ignores the ledger's arguments. The
  // type is still passed as the filter value, which sets the two lists apart although they share
  // one name. A null reply counts as an empty list.
  const ledger = useLedger(
    'asset-categories',
    async () => ({ items: (await assetApi.listAssetCategories(assetType)) ?? [] }),
    { assetType },
    { local: () => true, pageSize: 50, failureText: `${label}加载失败` },
  );
  // Three cases in one value: undefined keeps the dialog closed, 'new' opens it blank, and a
  // category opens it filled with that category's name.
  const [editing, setEditing] = useState<AssetCategory | 'new'>();
  const remove = useSave('asset-categories', (category: AssetCategory) => assetApi.deleteAssetCategory(category.id), {
    success: '资产类别已删除',
    failure: '删除资产类别失败',
  });
  return (
    <>
      <RecordList
        ledger={ledger}
        title={label}
        description="录资产和 AI 识别会读取这里启用的类别。资产创建后类别保持不变；修改名称会同步更新该类别下已有资产，删除后不会影响历史资产查看。"
        addText="添加类别"
        onAdd={() => setEditing('new')}
        empty={{ title: `还没有${label}`, description: '添加后即可在录资产时选择。' }}
        nameOf={category => category.name}
        commands={category => [
          { label: '编辑', onClick: () => setEditing(category) },
          {
            label: '删除',
            danger: true,
            ask: {
              title: '确认删除资产类别',
              message: `确定删除“${category.name}”吗？已录入资产会保留该类别名称，但后续不能再选择。`,
              confirmText: '删除',
            },
            onClick: () => remove.run(category),
          },
        ]}
      />
      {editing && (
        <CategoryDialog
          assetType={assetType}
          label={label}
          category={editing === 'new' ? undefined : editing}
          onClose={() => setEditing(undefined)}
        />
      )}
    </>
  );
}

function CategoryDialog({
  assetType,
  label,
  category,
  onClose,
}: {
  assetType: AssetType;
  label: string;
  category?: AssetCategory;
  onClose(): void;
}) {
  // With a category the name is updated under its id; without one a new category is created, and
  // that call carries the request key. 'assets' is named too because a rename also shows on assets
  // already in the category, whereas deleting leaves their category name alone and names only the
  // categories.
  const save = useSave(
    ['asset-categories', 'assets'],
    (name: string, call) =>
      call.store(
        category,
        key => assetApi.createAssetCategory(assetType, name, key),
        ({ id }) => assetApi.updateAssetCategory(id, name),
      ),
    { success: category ? '资产类别已更新' : '资产类别已添加', failure: '保存资产类别失败' },
  );
  return (
    <FormDialog
      title={category ? `编辑${label}` : `添加${label}`}
      width="small"
      start={{ name: category?.name ?? '' }}
      fields={[{ key: 'name', label: '类别名称', required: '请输入类别名称', hint: '最多 80 个字符', maxLength: 80 }]}
      onSubmit={form => save.run(form.name.trim())}
      onClose={onClose}
    />
  );
}

/**
 * The braces in removeQuestion are literal text, not a template expression, so the member panel
 * receives the {name} placeholder unchanged. Keep it when rewording.
 */
const permissionTexts = {
  note: '团队负责人与管理员默认拥有全部菜单，无需在此添加。已添加但未勾选菜单的成员，仍可在小程序查看自己的资产。',
  emptyHint: '添加成员后勾选菜单；只添加不勾选菜单时，成员仅可在小程序查看自己的资产。',
  loadFailed: '资产账号权限加载失败',
  noMenus: '仅我的资产',
  menusNote: '不勾选时，该成员仅可在小程序查看自己的资产。',
  alreadyListed: '该成员已在使用成员列表中，请直接设置权限',
  removeQuestion: '确定移除“{name}”的资产管理权限吗？',
  removed: '已移除使用成员',
};

/** Who may use the application, inside the settings or as a page of its own. */
function AssetPermissionsPanel({ embedded = false }: { embedded?: boolean }) {
  const content = (
    <Box data-asset-permission-page="">
      <MemberMenuPanel
        name="asset-members"
        embedded={embedded}
        mayBeEmpty
        refusal="error"
        texts={permissionTexts}
        load={async () => ({ members: (await assetApi.listAssetMembers()) ?? [], menus: assetMenuOptions })}
        save={member => assetApi.saveAssetMember(member)}
        remove={member => assetApi.removeAssetMember(member.id)}
      />
    </Box>
  );
  // Embedded content goes out bare because the settings page already supplies the page frame and
  // title; wrapping it again would nest one page in another.
  if (embedded) return content;
  return (
    <ModulePage title="账号权限" description="添加可以使用资产管理的成员，并设置他们能看到哪些菜单。">
      {content}
    </ModulePage>
  );
}
