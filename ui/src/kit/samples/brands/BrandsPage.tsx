/*
 * Lists brands in a table with filters and row commands, and edits them in a drawer. The ledger
 * loads the list once for the page and filters it by a local predicate. Toggling a brand and
 * saving the drawer are separate saves; both carry the name 'brands' that the ledger uses too. One
 * piece of state decides whether the drawer is open and for which brand.
 */
import { useState } from 'react';
import {
  Button,
  ChoiceFilter,
  type Column,
  DataTable,
  FormDialog,
  ModulePage,
  readPage,
  SearchField,
  ToneChip,
  useLedger,
  useSave,
} from '../kit';
import { type Brand, brandApi } from './brandApi';
import { type BrandForm, brandFields, brandStates, stateOf, toForm, toPayload } from './brandForm';

const columns: Column<Brand>[] = [
  { title: '品牌', dataIndex: 'name' },
  { title: '状态', cell: brand => <ToneChip table={brandStates} code={stateOf(brand)} /> },
];

/** Brands: filtered in the page, edited in a drawer that asks before changes are lost. */
export function BrandsPage() {
  const ledger = useLedger(
    'brands',
    () => brandApi.list().then(answer => readPage(answer, 'brands')),
    { keyword: '', state: '' },
    {
      // The keyword is trimmed and compared without regard to case, so ' abc ' finds 'ABC 工业'. An
      // empty state lets both kinds through.
      local: (brand, { keyword, state }) =>
        brand.name.toLowerCase().includes(keyword.trim().toLowerCase()) && (!state || stateOf(brand) === state),
    },
  );
  // Sends only the flipped flag, so the other values of the brand stay as stored.
  const turn = useSave('brands', (brand: Brand) => brandApi.update(brand.id, { isActive: !brand.isActive }), {
    // The brand here is the one passed to run, from before the change: an active one has just been
    // switched off.
    success: (_, brand) => (brand.isActive ? '品牌已停用' : '品牌已启用'),
    failure: '状态更新失败',
  });
  // Undefined means closed, 'new' an empty drawer, and a brand that brand's drawer.
  const [editing, setEditing] = useState<Brand | 'new'>();
  return (
    <ModulePage
      title="品牌管理"
      actions={
        <Button variant="contained" onClick={() => setEditing('new')}>
          新建品牌
        </Button>
      }
    >
      <DataTable
        ledger={ledger}
        columns={columns}
        toolbar={
          <>
            <SearchField
              value={ledger.filters.keyword}
              onSearch={keyword => ledger.search({ keyword })}
              placeholder="搜索品牌名称"
              buttonText="查询"
            />
            <ChoiceFilter
              label="状态"
              value={ledger.filters.state}
              options={[{ value: '', label: '全部状态' }, ...brandStates.options]}
              onChange={state => ledger.filter({ state })}
            />
          </>
        }
        onRowClick={setEditing}
        commands={brand => [
          { label: '编辑', onClick: () => setEditing(brand) },
          { label: brand.isActive ? '停用' : '启用', disabled: turn.busy, onClick: () => turn.run(brand) },
        ]}
        empty={{ title: '还没有品牌', description: '先建品牌，商品和编码才能挂到对应品牌下' }}
      />
      {editing && <BrandDrawer brand={editing === 'new' ? undefined : editing} onClose={() => setEditing(undefined)} />}
    </ModulePage>
  );
}

/**
 * Without a brand the drawer creates one; the titles and messages follow the same test.
 */
function BrandDrawer({ brand, onClose }: { brand?: Brand; onClose(): void }) {
  // The update takes its id from the record that call.store hands it, since the brand prop is
  // undefined for a new brand.
  const save = useSave(
    'brands',
    (form: BrandForm, call) =>
      call.store(
        brand,
        () => brandApi.create(toPayload(form)),
        ({ id }) => brandApi.update(id, toPayload(form)),
      ),
    {
      success: brand ? '品牌保存成功' : '品牌创建成功',
      failure: '品牌保存失败',
    },
  );
  // The ready test trims the name just as toPayload does, so a name made of spaces does not count
  // as filled in.
  return (
    <FormDialog
      as="drawer"
      width={520}
      title={brand ? '编辑品牌' : '新建品牌'}
      subtitle="品牌资料会同步用于资料库和供应链主数据"
      closeLabel="关闭品牌编辑面板"
      start={toForm(brand)}
      fields={brandFields}
      ready={form => !!form.name.trim()}
      askBeforeDiscard={{ message: '当前品牌修改尚未保存，关闭后修改会丢失。' }}
      ctrlEnter
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
