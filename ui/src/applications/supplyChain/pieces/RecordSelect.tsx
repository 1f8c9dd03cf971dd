import { type ReactNode, useState } from 'react';
import {
  codeOfRecord,
  type MasterQuery,
  type MasterRecords,
  type MasterResource,
  masterKeys,
  nameOfRecord,
  supplyChainApi,
} from '../../../api/supplyChain';
import { type Choice, failingWith, SearchSelect, toast } from '../../../kit';
import { useSupplyChainDataSource } from '../dataSource';

/** A chosen record as a form stores it: with its label, because the select's options change with each search. */
export interface Chosen<Resource extends MasterResource> extends Choice {
  record?: MasterRecords[Resource];
}

/** Active records whose name, code or brand contains the text. */
export async function findRecords<Resource extends MasterResource>(resource: Resource, keyword: string, query: MasterQuery = {}) {
  return (await supplyChainApi.listSupplyChainRecords(resource, { status: 'ACTIVE', pageSize: 50, ...query, keyword })).items;
}

/** Finds or creates the record with a typed name and returns it. */
async function quickCreateMasterData<Resource extends MasterResource>(resource: Resource, name: string) {
  const { item } = await supplyChainApi.createSupplyChainRecordByName(resource, name);
  const record = (await findRecords(resource, name)).find(({ id }) => id === item.id);
  if (item.created) toast.success(`已新建${masterKeys[resource].noun}「${name}」`);
  return { id: item.id, record };
}

const usualLabel = (resource: MasterResource, record: object) =>
  resource === 'warehouses' ? nameOfRecord(resource, record) : `${nameOfRecord(resource, record)}（${codeOfRecord(resource, record)}）`;

export interface RecordSelectProps<Resource extends MasterResource> {
  resource: Resource;
  value: Chosen<Resource> | undefined;
  onChange(chosen: Chosen<Resource> | undefined): void;
  labelOf?(record: MasterRecords[Resource]): string;
  /** `true` creates a record from a typed name at once; a function receives the name instead. */
  creates?: boolean | ((name: string) => void);
  createOptionLabel?(name: string): ReactNode;
  /** Offers the records of the connected data source where it supplies them. */
  followsSource?: boolean;
  label?: string;
  name?: string;
  placeholder?: string;
  helperText?: string;
  required?: boolean;
  error?: boolean;
}

/** A select over all active records of a resource; the server finds them by the typed text. */
export function RecordSelect<Resource extends MasterResource>(props: RecordSelectProps<Resource>) {
  const { resource, value, onChange, labelOf = record => usualLabel(resource, record), creates, followsSource, ...field } = props;
  const fromSource = useSupplyChainDataSource(resource) && followsSource;
  const [seen] = useState(() => new Map<string, Chosen<Resource>>());

  function toChoice(id: string, record: MasterRecords[Resource] | undefined, name = '') {
    const names = record && [nameOfRecord(resource, record), codeOfRecord(resource, record)];
    const choice = { value: id, label: record ? labelOf(record) : name, names, record };
    seen.set(id, choice);
    return choice;
  }
  async function find(keyword: string) {
    const found = fromSource
      ? supplyChainApi.listDataSourceRecords(resource, { keyword, pageSize: 50 }).then(({ items }) => items)
      : findRecords(resource, keyword);
    return (await found.catch(failingWith('加载基础资料失败'))).map(record => toChoice(record.id, record));
  }
  async function create(name: string) {
    if (typeof creates === 'function') return void creates(name);
    const { id, record } = await quickCreateMasterData(resource, name);
    return toChoice(id, record, name);
  }

  return (
    <SearchSelect
      {...field}
      value={value?.value ?? ''}
      chosenLabel={value?.label}
      options={find}
      onChange={id => onChange(seen.get(id))}
      onCreate={creates ? create : undefined}
    />
  );
}
