/*
 * Runs the list page of whichever resource it is given: loading, filtering, viewing, editing,
 * creating and switching records on or off. The fromSource flag selects the endpoint and takes
 * away creation and row commands for the connected data source. A record of the application's own
 * is read again by id before it is viewed or edited, whereas one from the data source is shown
 * straight from its row. The same references serve the cells, the detail view and both drawers.
 */
import { type ReactNode, useState } from 'react';
import { enterpriseApi } from '../../../api';
import {
  type MasterQuery,
  type MasterRecord,
  type MasterResource,
  masterKeys,
  nameOfRecord,
  type SupplyChainBrand,
  type SupplyChainOptions,
  supplyChainApi,
} from '../../../api/supplyChain';
import {
  Button,
  ChoiceFilter,
  type Command,
  DataTable,
  type Ledger,
  ModulePage,
  SearchField,
  ToneChip,
  useLedger,
  useSave,
} from '../../../kit';
import { useSupplyChainDataSource } from '../dataSource';
import { isAmountField } from '../pieces/cellTexts';
import { Identity, TwoLines } from '../pieces/MasterDataThumbnail';
import { supplyData, useOpened, useSupplyOptions, withEmpty } from '../pieces/supplyData';
import { AsyncFilterSelect } from './AsyncFilterSelect';
import { MasterDataDrawer } from './MasterDataDrawer';
import { MasterDataView } from './MasterDataView';
import { formatMasterDataCell, groupDisplayName, itemCoverImage } from './masterDataCells';
import { masterDataResources, masterDataStatuses, masterDataStatusLabel, statusChoices } from './masterDataResources';
import { readMasterRecord } from './saveMasterRecord';

/** Column widths are declared for a wide window; this factor makes the widest table fit 1280 px. */
const columnScale = 0.66;
/**
 * One set of filters for all resources, although the brand and group selects are drawn only for
 * some of them. An empty string means that the filter is not set. The ledger type in Filters is
 * derived from this object, so a new filter has to be added here first.
 */
const noFilters = { keyword: '', status: '', brandId: '', itemGroupId: '' };

const listRecords = (resource: MasterResource, fromSource: boolean, query: MasterQuery) => {
  // The page's own list and the group filter both load through here, so both ask for ITEM groups
  // only. Since objectType comes after the spread, it replaces any value in the query, with
  // undefined for resources other than groups.
  const asked = { ...query, objectType: resource === 'groups' ? 'ITEM' : undefined };
  return fromSource ? supplyChainApi.listDataSourceRecords(resource, asked) : supplyChainApi.listSupplyChainRecords(resource, asked);
};

/** The list and form of one kind of master data. Records from the connected data source are read-only. */
export function MasterDataEditor({ resource }: { resource: MasterResource }) {
  const { title, description, create, columns, empty } = masterDataResources[resource];
  const fromSource = useSupplyChainDataSource(resource);
  const references = useSupplyOptions(fromSource);
  const ledger = useLedger(supplyData, query => listRecords(resource, fromSource, query), noFilters, {
    failure: 'notice',
    failureText: '加载失败',
  });

  // Viewing, editing and the status switch all go through this read, so none of them relies on the
  // list row alone.
  const read = (id: string) => readMasterRecord(resource, id);
  const viewed = useOpened<MasterRecord>(read, '详情加载失败', 'master-record');
  const edited = useOpened<MasterRecord>(read, '详情加载失败', 'master-record');
  // Holds the clicked row of the connected data source itself, as such rows are not read again by
  // id.
  const [supplied, showSupplied] = useState<MasterRecord>();
  const [creating, setCreating] = useState(false);
  // A row click fills supplied for the data source and viewed otherwise, so a single detail view
  // serves both. Its onClose has to clear the same one that the click filled.
  const shown = viewed.value ?? supplied;

  const toggle = useSave(
    supplyData,
    async ({ id, status }: MasterRecord) => {
      // The list row may be older than the stored record, so the version sent with the update is
      // read just before it.
      const { version } = (await read(id)).item;
      // The new status is derived from the clicked row, not from the record just read: a row shown
      // as ACTIVE is sent as INACTIVE, matching the command the user chose.
      return supplyChainApi.updateSupplyChainRecord(resource, id, { version, status: status === 'ACTIVE' ? 'INACTIVE' : 'ACTIVE' });
    },
    { success: ({ item }) => `已${masterDataStatusLabel(item.status)}`, failure: '状态更新失败' },
  );
  // Switching off asks for confirmation first, because the record can then no longer be chosen on
  // new documents; switching on runs at once. Any status other than ACTIVE gets the command to
  // switch on.
  const commands = (row: MasterRecord): Command[] => [
    { label: '编辑', onClick: () => edited.open(row.id) },
    row.status === 'ACTIVE'
      ? { label: '停用', ask: `确定停用“${nameOfRecord(resource, row)}”吗？停用后新单据不能再选它。`, onClick: () => toggle.run(row) }
      : { label: '启用', onClick: () => toggle.run(row) },
  ];
  // Shown when filters have narrowed the list to nothing. It offers to clear them, while a list
  // that is empty without filters offers to create the first record.
  const nothingFits = { title: `没有符合条件的${masterKeys[resource].noun}`, actionLabel: '清空筛选', onAction: ledger.clearFilters };

  return (
    <ModulePage
      title={title}
      description={description}
      actions={
        !fromSource && (
          <Button variant="contained" onClick={() => setCreating(true)}>
            {create}
          </Button>
        )
      }
    >
      <DataTable<MasterRecord>
        dense
        label={title}
        ledger={ledger}
        columns={columns.map(([key, label, width]) => ({
          align: isAmountField(key) ? 'right' : undefined,
          key,
          title: label,
          width: width * columnScale,
          cell: row => cellOf(row, key, references.options),
        }))}
        toolbar={<Filters resource={resource} ledger={ledger} />}
        commands={fromSource ? undefined : commands}
        onRowClick={row => (fromSource ? showSupplied(row) : viewed.open(row.id))}
        empty={narrowed => (narrowed ? nothingFits : { ...empty, onAction: fromSource ? undefined : () => setCreating(true) })}
      />
      {shown && (
        <MasterDataView
          resource={resource}
          record={shown}
          references={references.options}
          onClose={() => (fromSource ? showSupplied(undefined) : viewed.close())}
        />
      )}
      {creating && <MasterDataDrawer resource={resource} references={references} onClose={() => setCreating(false)} />}
      {edited.value && (
        <MasterDataDrawer key={edited.value.id} resource={resource} record={edited.value} references={references} onClose={edited.close} />
      )}
    </ModulePage>
  );
}

/**
 * Handles the columns that need markup and leaves the others to formatMasterDataCell. The 'in'
 * checks narrow the record union to the kind that has those fields; a row without them falls
 * through to the plain text form.
 */
function cellOf(row: MasterRecord, key: string, references: SupplyChainOptions): ReactNode {
  if (key === 'status') return <ToneChip label={masterDataStatusLabel(row.status)} tone={masterDataStatuses.tone(row.status)} />;
  if (key === 'itemIdentity' && 'itemName' in row)
    return <Identity label={row.itemName} code={row.itemCode} src={itemCoverImage(row, references.groups)} />;
  if (key === 'groupIdentity' && 'groupName' in row)
    return <Identity label={groupDisplayName(row.groupName)} code={row.groupCode} src={row.imageUrl} />;
  if (key === 'bomIdentity' && 'bomName' in row)
    return (
      <TwoLines below={row.bomNo} code>
        {row.bomName}
      </TwoLines>
    );
  return formatMasterDataCell(row, key, references);
}

function Filters({
  resource,
  ledger: { filters, filter, search },
}: {
  resource: MasterResource;
  /**
   * Only the filters and their two setters are taken from the ledger; the rows stay with the
   * table.
   */
  ledger: Ledger<MasterRecord, typeof noFilters>;
}) {
  const fromSource = useSupplyChainDataSource(resource);

  // Neither call takes the typed text, so the brands are loaded first and then narrowed here by
  // name, ignoring case. A failure is not handled here, because AsyncFilterSelect turns it into an
  // empty list.
  async function findBrands(text: string) {
    const brands = fromSource
      ? ((await supplyChainApi.listDataSourceReferences('brands')).items as SupplyChainBrand[])
      : (await enterpriseApi.listBrands()).brands;
    return brands
      .filter(brand => brand.name.toLowerCase().includes(text.toLowerCase()))
      .map(({ id, name, logoUrl }) => ({ id, label: name, imageUrl: logoUrl }));
  }
  async function findGroups(keyword: string) {
    // Sends the keyword and the chosen brand with the query, unlike findBrands, and asks for one
    // page of 50. If more groups match, the user has to type a longer keyword to reach the rest.
    const { items } = await listRecords('groups', fromSource, { keyword, brandId: filters.brandId, pageSize: 50 });
    // The rows are typed as any master record, so this check is what lets the next step read
    // groupName and imageUrl.
    return items
      .filter(row => 'groupName' in row)
      .map(({ id, groupName, imageUrl }) => ({ id, label: groupDisplayName(groupName), imageUrl }));
  }

  // Choosing a brand also clears the group, which may belong to another brand: with brand A and
  // group G set, picking B leaves brandId B and itemGroupId ''. The group select has the brand id
  // as its key, so it is mounted anew and does not keep options fetched for the former brand.
  return (
    <>
      <SearchField
        width={200}
        value={filters.keyword}
        onSearch={keyword => search({ keyword })}
        placeholder="搜索名称或编码"
        buttonText="查询"
      />
      {(resource === 'items' || resource === 'groups') && (
        <AsyncFilterSelect
          allLabel="全部品牌"
          value={filters.brandId}
          fetchOptions={findBrands}
          onChange={brandId => filter({ brandId, itemGroupId: '' })}
        />
      )}
      {resource === 'items' && (
        <AsyncFilterSelect
          key={filters.brandId}
          allLabel="全部商品分组"
          value={filters.itemGroupId}
          fetchOptions={findGroups}
          onChange={itemGroupId => filter({ itemGroupId })}
        />
      )}
      <ChoiceFilter
        label="状态"
        width={110}
        value={filters.status}
        options={withEmpty('全部状态', statusChoices)}
        onChange={status => filter({ status })}
      />
    </>
  );
}
