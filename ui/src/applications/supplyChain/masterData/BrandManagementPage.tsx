/*
 * Lists brands and lets the user create, edit and switch them on or off, unless they come from the
 * connected data source, which is shown read-only. The fromSource flag decides both where the rows
 * are loaded from and whether row clicks, commands and the create buttons exist. Filters are
 * applied in the browser to the loaded list. The drawer turns a brand into form values, and on
 * saving turns them back into a payload for either a create or an update.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import { type SupplyChainBrand, supplyChainApi } from '../../../api/supplyChain';
import {
  Button,
  ChoiceFilter,
  type Column,
  DataTable,
  type FieldDefinition,
  FormDialog,
  findInList,
  ModulePage,
  SearchField,
  ToneChip,
  useLedger,
  useSave,
} from '../../../kit';
import { useSupplyChainDataSource } from '../dataSource';
import { Identity } from '../pieces/MasterDataThumbnail';
import { supplyData, withEmpty } from '../pieces/supplyData';
import { masterDataStatuses, statusChoices } from './masterDataResources';

/**
 * Maps the brand's boolean to the status codes used by other master data, so that the shared chip
 * table, filter choices and form options also work for brands.
 */
const statusOf = (brand: SupplyChainBrand) => (brand.isActive ? 'ACTIVE' : 'INACTIVE');

const columns: Column<SupplyChainBrand>[] = [
  { title: '品牌', cell: brand => <Identity initial size={40} label={brand.name} src={brand.logoUrl} /> },
  { title: '状态', cell: brand => <ToneChip table={masterDataStatuses} code={statusOf(brand)} /> },
];

/**
 * Brings both sources to the same { items } shape. Neither call receives the filters, so narrowing
 * is left to the ledger's local function.
 */
async function loadBrands(fromSource: boolean) {
  if (fromSource) return { items: (await supplyChainApi.listDataSourceReferences('brands')).items as SupplyChainBrand[] };
  return { items: (await enterpriseApi.listBrands()).brands ?? [] };
}

export function BrandManagementPage({ embedded = false }: { embedded?: boolean }) {
  const fromSource = useSupplyChainDataSource('brands');
  const ledger = useLedger(
    supplyData,
    () => loadBrands(fromSource),
    { keyword: '', status: '', fromSource },
    {
      // An empty status lets every brand through, and so does an empty keyword, since any string
      // includes ''. Names are compared in lower case on both sides, so 'ab' finds 'ABC'.
      local: (brand, { keyword, status }) =>
        (!status || status === statusOf(brand)) && brand.name.toLowerCase().includes(keyword.toLowerCase()),
      failure: 'notice',
      failureText: '品牌加载失败',
    },
  );
  // Undefined keeps the drawer closed, 'new' opens it blank, and a brand opens it for editing.
  const [editing, edit] = useState<SupplyChainBrand | 'new'>();
  const toggle = useSave(supplyData, ({ id, isActive }: SupplyChainBrand) => enterpriseApi.updateBrand(id, { isActive: !isActive }), {
    // Here brand is the row as it was before the update, so a true isActive means that it has just
    // been switched off.
    success: (_, brand) => (brand.isActive ? '品牌已停用' : '品牌已启用'),
    failure: '状态更新失败',
  });

  // Spread into the table as a whole when the brands are editable, so that row click and commands
  // appear or vanish together.
  const editable = {
    onRowClick: edit,
    // One save serves all rows, so while an update is running the switch command is disabled on
    // every row, not just on the one being changed.
    commands: (brand: SupplyChainBrand) => [
      { label: '编辑', onClick: () => edit(brand) },
      { label: brand.isActive ? '停用' : '启用', disabled: toggle.busy, onClick: () => toggle.run(brand) },
    ],
  };
  // The data source hint has no action, because brands cannot be created in that mode.
  const emptyHint = fromSource
    ? { description: '当前读取栖梧协作平台数据源，请在企业数据源配置中选择品牌后刷新' }
    : {
        description: '先建品牌，商品和编码才能挂到对应品牌下；只做一个品牌的，建一个就够了',
        actionLabel: '新建品牌',
        onAction: () => edit('new'),
      };
  const { keyword, status } = ledger.filters;
  const content = (
    <>
      <DataTable
        {...(!fromSource && editable)}
        label="品牌"
        ledger={ledger}
        columns={columns}
        pager="pages"
        empty={{ title: '还没有品牌', ...emptyHint }}
        toolbar={
          <>
            <ChoiceFilter
              label="状态"
              value={status}
              options={withEmpty('全部状态', statusChoices)}
              onChange={status => ledger.filter({ status })}
            />
            <SearchField value={keyword} onSearch={keyword => ledger.search({ keyword })} placeholder="搜索品牌名称" buttonText="查询" />
            {!fromSource && (
              <Button variant="contained" onClick={() => edit('new')} sx={{ ml: 'auto' }}>
                新建品牌
              </Button>
            )}
          </>
        }
      />
      {editing && <BrandDrawer brand={editing === 'new' ? undefined : editing} onClose={() => edit(undefined)} />}
    </>
  );
  if (embedded) return content;
  return (
    <ModulePage
      title="品牌管理"
      description={
        fromSource ? '实时读取栖梧协作平台数据源，只读展示。' : '与平台品牌库共用一套数据；品牌 Logo 将用于商品分组和编码筛选展示。'
      }
    >
      {content}
    </ModulePage>
  );
}

/**
 * Used for the opening values and again for the brand that is read back, so both have the same
 * shape. The logo becomes a list of at most one picture, as the images field works with lists, and
 * a new brand starts active with sort value 0.
 */
const toForm = (brand?: SupplyChainBrand) => ({
  logo: brand?.logoUrl ? [brand.logoUrl] : [],
  name: brand?.name ?? '',
  sortOrder: (brand?.sortOrder ?? 0) as number | null,
  status: (brand ? statusOf(brand) : 'ACTIVE') as string,
});
type BrandForm = ReturnType<typeof toForm>;

const fields: FieldDefinition<BrandForm>[] = [
  {
    key: 'logo',
    label: '品牌 Logo',
    type: 'images',
    maxFiles: 1,
    category: 'supply-chain-brands',
    hint: '建议使用 1:1 透明底 Logo，上传后同时用于平台品牌库',
  },
  { key: 'name', label: '品牌名称', required: '请输入品牌名称' },
  { key: 'sortOrder', label: '排序值', type: 'number' },
  { key: 'status', label: '状态', type: 'select', options: statusChoices },
];

/**
 * Loads the brand list afresh and picks the brand by id, so the result does not depend on the row
 * the drawer was opened with.
 */
const readBrand = (id: string) => findInList(id, async () => ({ items: (await enterpriseApi.listBrands()).brands }));

function BrandDrawer({ brand, onClose }: { brand?: SupplyChainBrand; onClose(): void }) {
  const save = useSave(
    supplyData,
    ({ logo, name, sortOrder, status }: BrandForm, call) => {
      // Reverses toForm: the first picture becomes logoUrl, a removed logo is sent as '', and a
      // cleared sort value as 0. Any status other than INACTIVE counts as active.
      const payload = { name: name.trim(), logoUrl: logo[0] ?? '', sortOrder: sortOrder ?? 0, isActive: status !== 'INACTIVE' };
      // The first argument is undefined for a new brand, which leaves creation as the path to
      // take; that path passes on the key it is given. For an existing brand, the update takes its
      // id from the stored object.
      return call.store(
        brand && { brand },
        key => enterpriseApi.createBrand(payload, key),
        stored => enterpriseApi.updateBrand(stored.brand.id, payload),
      );
    },
    { success: brand ? '品牌保存成功' : '品牌创建成功', failure: '品牌保存失败' },
  );
  return (
    <FormDialog
      as="drawer"
      width={520}
      title={brand ? '编辑品牌' : '新建品牌'}
      subtitle="品牌资料会同步用于资料库和供应链主数据"
      closeLabel="关闭品牌编辑面板"
      start={toForm(brand)}
      stored={brand && { read: () => readBrand(brand.id).then(toForm) }}
      fields={fields}
      ready={form => form.name.trim() !== ''}
      askBeforeDiscard={{ message: '当前品牌修改尚未保存，关闭后修改会丢失。' }}
      ctrlEnter
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
