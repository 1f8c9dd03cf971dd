/*
 * Collects a new production order and saves it as a draft. The BOM version is searched for first,
 * and picking one also fills in the product it makes. Versions are found by listing BOMs and then
 * loading each one, and the select remembers what it found so that an id can be turned back into a
 * full version. On submit the choices are reduced to ids, and the new order's id is passed to
 * `onCreated`.
 */
import { useState } from 'react';
import { isPositive } from '../../../../../common/decimal';
import { type BillOfMaterials, supplyChainApi } from '../../../api/supplyChain';
import { type Choice, type FieldDefinition, type FieldProps, FormDialog, failingWith, SearchSelect, useSave } from '../../../kit';
import { today } from '../pieces/cellTexts';
import { type Chosen, findRecords, RecordSelect } from '../pieces/RecordSelect';
import { supplyData } from '../pieces/supplyData';
import { TodayField } from '../pieces/TodayField';

/** An active BOM version; the choice's value is its id. */
type Version = Choice & { bom: BillOfMaterials };

interface Form {
  version: Version | undefined;
  item: Chosen<'items'> | undefined;
  plannedQty: number | null;
  issueWarehouse: Chosen<'warehouses'> | undefined;
  receiptWarehouse: Chosen<'warehouses'> | undefined;
  /**
   * Missing until a date is set; the save then uses `today()` as of the moment of sending.
   */
  plannedStartDate?: string;
  plannedEndDate: string;
  remark: string;
}

/**
 * Takes two rounds, since the versions are read from each BOM's full record: up to 20 BOMs match
 * the keyword, then each is fetched. A BOM with three versions, two of them EFFECTIVE, gives two
 * choices sharing the same `bom`. One failed fetch rejects the whole search.
 */
async function findVersions(keyword: string): Promise<Version[]> {
  const listed = await findRecords('boms', keyword, { pageSize: 20 });
  const bills = await Promise.all(listed.map(({ id }) => supplyChainApi.getSupplyChainRecord('boms', id)));
  return bills.flatMap(({ item: bom }) =>
    bom.versions
      .filter(version => version.status === 'EFFECTIVE')
      .map(({ id, versionNo }) => ({ value: id, label: `${bom.bomName} ${versionNo}（${bom.bomNo}）`, bom })),
  );
}

function VersionSelect({ value, onChange, ...field }: FieldProps<Version | undefined>) {
  // `SearchSelect` reports just an id, while the form needs the version with its `bom`. The map
  // gathers results across searches, so an id from an earlier search still resolves. The
  // initializer runs once per mount, and filling the map needs no re-render.
  const [seen] = useState(() => new Map<string, Version>());
  async function find(keyword: string) {
    const versions = await findVersions(keyword).catch(failingWith('加载基础资料失败'));
    // Filled before the options are returned, so each version on offer can be resolved when
    // picked.
    for (const version of versions) seen.set(version.value, version);
    return versions;
  }
  return (
    <SearchSelect
      {...field}
      value={value?.value ?? ''}
      options={find}
      noOptionsText="没有已生效的 BOM"
      onChange={id => onChange(seen.get(id))}
    />
  );
}

/**
 * Gives the form changes that follow from a version. Without a version or a parent item the result
 * is empty, so it names no product to set.
 */
function productOf(version: Version | undefined): Partial<Form> {
  const bom = version?.bom;
  return bom?.parentItemId ? { item: { value: bom.parentItemId, label: `${bom.parentItemName}（${bom.parentItemCode}）` } } : {};
}

const fields: FieldDefinition<Form>[] = [
  {
    key: 'version',
    label: 'BOM 版本',
    required: '请选择 BOM 版本',
    wide: true,
    also: productOf,
    control: field => <VersionSelect {...field} />,
  },
  { key: 'item', label: '产出商品', required: '请选择产出商品', control: field => <RecordSelect {...field} resource="items" /> },
  { key: 'plannedQty', label: '计划数量', type: 'number', required: true },
  {
    key: 'issueWarehouse',
    label: '领料仓库',
    placeholder: '留空按库存自动选择',
    // Optional, unlike the receipt warehouse: when left blank, `issueWarehouseId` is sent as
    // undefined.
    control: field => <RecordSelect {...field} resource="warehouses" />,
  },
  {
    key: 'receiptWarehouse',
    label: '完工入库仓库',
    required: '请选择完工入库仓库',
    control: field => <RecordSelect {...field} resource="warehouses" creates />,
  },
  { key: 'plannedStartDate', label: '计划开工日期', control: field => <TodayField {...field} /> },
  { key: 'plannedEndDate', label: '计划完工日期', type: 'date' },
  { key: 'remark', label: '备注', wide: true },
];

const newForm = (): Form => ({
  version: undefined,
  item: undefined,
  plannedQty: 1,
  issueWarehouse: undefined,
  receiptWarehouse: undefined,
  plannedEndDate: '',
  remark: '',
});

export function ProductionOrderDialog({ onCreated, onClose }: { onCreated(id: string): void; onClose(): void }) {
  const save = useSave(
    supplyData,
    async ({ version, item, issueWarehouse, receiptWarehouse, ...plan }: Form, call) => {
      // The `!` assertions match the fields marked as required above. These values are spread
      // after `plan` in the request, so the defaulted start date wins over an undefined one from
      // the form.
      const ids = {
        bomVersionId: version!.value,
        itemId: item!.value,
        issueWarehouseId: issueWarehouse?.value,
        receiptWarehouseId: receiptWarehouse!.value,
        plannedStartDate: plan.plannedStartDate ?? today(),
      };
      // The caller hears of the new order only once the request has succeeded.
      onCreated((await supplyChainApi.createProductionOrder({ ...plan, ...ids }, call.requestKey)).item.id);
    },
    { success: '生产工单草稿已创建', failure: '生产工单创建失败' },
  );
  return (
    <FormDialog
      title="新建生产工单"
      subtitle="先保存为草稿；下达时按当时的 BOM 固化用料"
      width={680}
      columns={2}
      start={newForm()}
      fields={fields}
      problemsOf={form => [!isPositive(form.plannedQty) && ['plannedQty', '计划数量必须大于 0']]}
      submitText="保存草稿"
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}
