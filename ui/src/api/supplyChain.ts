/*
 * Builds one client for the whole supply chain from six endpoint tables. The table gives the
 * client its operations at run time; ByResource only refines their types, so that the resource
 * name passed in decides the record type that comes back.
 */
import { type ItemPage, joinTables } from '../../../common/api/contract';
import type { RequestKey } from '../../../common/api/requestKey';
import {
  type MasterQuery,
  type MasterRecords,
  type MasterResource,
  masterDataTable,
  procurementTable,
  productionTable,
  salesTable,
  stockTable,
  supplyFrameTable,
} from '../../../common/api/supplyChain';
import { type Client, createClient } from './client';
import { standard } from './clients';

export * from '../../../common/api/supplyChain';

const table = joinTables(supplyFrameTable, masterDataTable, stockTable, procurementTable, productionTable, salesTable);

type One<Resource extends MasterResource> = Promise<{ item: MasterRecords[Resource] }>;
type Many<Resource extends MasterResource> = Promise<ItemPage<MasterRecords[Resource]>>;

/** The operations whose response type depends on the given resource. */
interface ByResource {
  listSupplyChainRecords<Resource extends MasterResource>(resource: Resource, query?: MasterQuery): Many<Resource>;
  listDataSourceRecords<Resource extends MasterResource>(resource: Resource, query?: MasterQuery): Many<Resource>;
  /**
   * Brands have an overload of their own, whose items callers must narrow themselves.
   */
  listDataSourceRecords(resource: 'brands', query?: MasterQuery): Promise<ItemPage<unknown>>;
  getSupplyChainRecord<Resource extends MasterResource>(resource: Resource, id: string): One<Resource>;
  getSupplyChainRecordDetail<Resource extends MasterResource>(resource: Resource, id: string): One<Resource>;
  createSupplyChainRecord<Resource extends MasterResource>(resource: Resource, fields: object, key: RequestKey): One<Resource>;
  updateSupplyChainRecord<Resource extends MasterResource>(resource: Resource, id: string, fields: object): One<Resource>;
}

/**
 * The general signatures are omitted first, since an intersection would keep them as further
 * overloads. The cast is not verified against the table, so a changed operation must be changed in
 * ByResource too.
 */
export const supplyChainApi = createClient(table, standard) as Omit<Client<typeof table>, keyof ByResource> & ByResource;
