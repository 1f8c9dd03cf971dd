/*
 * Connects the supply chain's routes to its books. One store is made for the area, and each serve
 * function takes from it what it needs: read checks access and returns the team's books, change
 * does the same on a copy and saves it when the work succeeds. Handlers name the menus a request
 * needs, then leave the rules to the functions for master data, bills, movements and inventory.
 * The routes for a connected data source mostly reuse the handlers of the ordinary pages.
 */
import {
  defaultExpiryRules,
  expiryRulesProblem,
  type MasterResource,
  masterDataTable,
  noDataSource,
  type SupplyChainMenuKey,
  stockTable,
  supplyChainMenus,
  supplyFrameTable,
} from '../../../../common/api/supplyChain';
import { company } from '../../company';
import { teamSeeds } from '../../companySeed';
import { type Area, type Call, type Handlers, html, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';
import { addVersion, changeVersion, putInForce } from './boms';
import { found, invalid, masterRecord } from './books';
import { type BooksStore, createBooksStore } from './booksStore';
import { inventoryBalances, toBalanceRow } from './inventory';
import {
  createRecord,
  described,
  describedBom,
  listRecords,
  previewCode,
  recordByName,
  saveCodeRule,
  toResource,
  updateRecord,
} from './masterData';
import { listMovements, postMovement, toListed } from './movements';
import { serveProcurement, serveProduction, serveSales } from './orderRoutes';
import { readDocuments } from './reading';

export const supplyChain: Area = kit => {
  // The route groups share this one store, so they work with the same access rules and the same
  // books.
  const store = createBooksStore(kit);
  for (const serve of [serveFrame, serveMasterData, serveStock, serveProcurement, serveProduction, serveSales]) serve(kit, store);
};

/** There is no collaboration platform here: once the operator page connects one, its operations return the team's own data. */
function serveFrame(kit: ServerKit, { access }: BooksStore): void {
  // Holds team ids. The operator action below keeps it at one entry or none, and the data source
  // answer differs only for a team listed here.
  const connected = kit.records.list<string>('supply-chain-connected-teams');
  const supportedResources = ['brands', 'groups', 'items', 'movements', 'inventory'];

  kit.serve(supplyFrameTable, {
    getSupplyChainAccess: access.access,
    getSupplyChainDataSource: call =>
      connected.includes(company(kit).caller(call).team.id)
        ? { ...noDataSource, configured: true, enabled: true, healthStatus: 'HEALTHY', supportedResources }
        : noDataSource,
    getSupplyChainPermissions: call => ({
      menus: [...supplyChainMenus],
      members: access.list(call).map(({ userId, displayName, menuKeys }) => ({ userId, name: displayName, menuKeys })),
    }),
    saveSupplyChainMemberMenus: ({ token, params, body }) =>
      access.save({ token, body: { userId: params.userId, displayName: '', menuKeys: body.menuKeys } }),
    // The route names a user, but access.remove takes the id of the member entry, so the entry is
    // looked up first. An unknown user leads to an empty id.
    removeSupplyChainMember({ token, params }) {
      const member = access.list({ token }).find(({ userId }) => userId === params.userId);
      return access.remove({ token, params: { id: member?.id ?? '' } });
    },
  });

  // The section's content is a function, so the button's label follows the current state of the
  // list when it is rendered.
  kit.operator.section(
    '供应链数据源',
    () =>
      html`<form method="post" action="/operator/supply-chain/source"><button>${connected.length ? '断开' : '连接'}协作平台</button></form>`,
  );
  // Works as a switch. pop on an empty list gives undefined, so the first seeded team is added;
  // otherwise pop has already removed the entry and nothing is added.
  kit.operator.action('supply-chain/source', () => {
    if (!connected.pop()) connected.push(teamSeeds[0].id);
    kit.records.save();
    return connected.length ? '已连接协作平台' : '已断开协作平台';
  });
}

/** The menus whose forms create a record from a typed name, besides the record's own. */
const creatingMenus: Record<string, SupplyChainMenuKey[]> = {
  brands: ['groups', 'items'],
  groups: ['items', 'boms'],
  items: ['boms', 'procurement', 'production', 'sales'],
  warehouses: ['movements', 'procurement', 'production', 'sales'],
  suppliers: ['procurement'],
  customers: ['sales'],
};

/** Records that hold bank accounts, contacts or recipes are listed only for the menus that use them. */
const listingMenus: Partial<Record<MasterResource, SupplyChainMenuKey[]>> = {
  suppliers: ['suppliers', 'procurement'],
  customers: ['customers', 'sales'],
  boms: ['boms', 'production'],
};

function serveMasterData(kit: ServerKit, { read, change }: BooksStore): void {
  type Routes = Required<Handlers<typeof masterDataTable>>;
  // Filters run before paging, and described is applied only to the records of the page. A
  // resource without an entry in listingMenus names no menu, so any user of the application may
  // list it.
  const list: Routes['listSupplyChainRecords'] = call => {
    const resource = toResource(call.params.resource);
    const books = read(call, ...(listingMenus[resource] ?? []));
    const { items, total } = pageOf(listRecords(books, resource, call.filters), call);
    return { items: items.map(record => described(books, record)), total };
  };
  // Reading one record needs its own menu; production may also read a BOM.
  const one: Routes['getSupplyChainRecord'] = call => {
    const resource = toResource(call.params.resource);
    const books = read(call, resource, ...(resource === 'boms' ? (['production'] as const) : []));
    return { item: described(books, masterRecord(books, resource, call.params.id)) };
  };
  // Needs only the token, which lets both the options routes and the reference list below call it.
  // It names no menu because forms under several menus need these choices.
  const options = (call: Pick<Call, 'token'>) => {
    const { brands, master } = read(call);
    return { brands, groups: master.groups, warehouses: master.warehouses };
  };

  kit.serve(masterDataTable, {
    listSupplyChainRecords: list,
    getSupplyChainRecord: one,
    getSupplyChainRecordDetail: one,
    loadSupplyChainOptions: options,
    createSupplyChainRecord(call) {
      const resource = toResource(call.params.resource);
      // The answer is built inside the change, from the working copy, so that it already contains
      // the new record. Updates follow the same pattern.
      return { item: change(call, [resource], books => described(books, createRecord(books, resource, call.body ?? {}))) };
    },
    updateSupplyChainRecord(call) {
      const resource = toResource(call.params.resource);
      return { item: change(call, [resource], books => described(books, updateRecord(books, resource, call.params.id, call.body ?? {}))) };
    },
    createSupplyChainRecordByName(call) {
      // Brands sit beside books.master and not in it, so they are let through before toResource is
      // asked.
      const resource = call.params.resource === 'brands' ? 'brands' : toResource(call.params.resource);
      const { name, ...extra } = call.body;
      // For items the menus passed are items, boms, procurement, production and sales, so a form
      // under one of these can add an item by name. The other body fields go along as extra.
      return { item: change(call, [resource, ...(creatingMenus[resource] ?? [])], books => recordByName(books, resource, name, extra)) };
    },
    saveItemGroupCodeRule(call) {
      change(call, ['groups'], books => saveCodeRule(books, call.params.id, call.body));
      return {};
    },
    // Uses read, not change: a preview is given back without saving the books.
    previewItemGroupCode(call) {
      const books = read(call);
      return { preview: previewCode(books, masterRecord(books, 'groups', call.params.id)) };
    },
    createBomVersion: call => ({
      item: change(call, ['boms'], books => describedBom(books, addVersion(books, call.params.id, call.body))),
    }),
    // The bill and version ids are taken out of params, and what remains of the call still carries
    // the token for the access check and the body for the new content.
    updateBomVersion: ({ params, ...call }) => ({
      item: change(call, ['boms'], books => describedBom(books, changeVersion(books, params.id, params.versionId, call.body))),
    }),
    setBomVersionStatus({ params, ...call }) {
      // Access is checked before the state is looked at. Throwing inside the work drops the copy,
      // so a refused state leaves the stored books unchanged.
      change(call, ['boms'], books => {
        if (params.state !== 'effective') throw invalid('BOM 版本只能设为生效');
        putInForce(books, params.id, params.versionId);
      });
      return {};
    },
    // Brands have no list in books.master, so they are paged straight from the books without
    // filters. Other resources go through list and keep its menu rules.
    listDataSourceRecords: call => (call.params.resource === 'brands' ? pageOf(read(call).brands, call) : list(call)),
    // Any resource other than brands gets the item groups.
    listDataSourceReferences: call => ({ items: options(call)[call.params.resource === 'brands' ? 'brands' : 'groups'] }),
    loadDataSourceOptions: options,
  });
}

function serveStock(kit: ServerKit, { read, change }: BooksStore): void {
  type Routes = Required<Handlers<typeof stockTable>>;
  // toListed is applied after paging, to the documents of one page only. The data source route for
  // movements uses this same handler and so asks for the same menus.
  const list: Routes['listStockMovementDocuments'] = call => {
    const { items, total } = pageOf(listMovements(read(call, 'movements', 'movement-records'), call.filters), call);
    return { items: items.map(toListed), total };
  };
  const one: Routes['getStockMovementDocument'] = call => ({
    item: found(read(call, 'movement-records', 'production').documents, call.params.id, '单据'),
  });
  // The summary covers all holdings that match the filters, not just the page. Rows are turned
  // into figures only once they are on the page, which spares the sums for the others.
  const balances: Routes['queryInventoryBalances'] = call => {
    const { summary, rows } = inventoryBalances(read(call, 'inventory-overview'), call.filters);
    const { items, total } = pageOf(rows, call, 50);
    return { summary, items: items.map(toBalanceRow), total };
  };

  kit.serve(stockTable, {
    // The posting runs on the copy of the books, so a document refused halfway leaves neither
    // stock nor numbers changed.
    createStockMovementDocument: call => change(call, ['movements'], books => postMovement(books, call.body)),
    listStockMovementDocuments: list,
    getStockMovementDocument: one,
    // An absent file list or note is replaced by an empty one. The call's signal is handed on to
    // the reading.
    recognizeStockMovementDocuments: call =>
      readDocuments(kit, read(call, 'movements'), call.body.fileUrls ?? [], call.body.note ?? '', call.signal),
    queryInventoryBalances: balances,
    getExpiryRules: call => ({ item: read(call).expiryRules }),
    saveExpiryRules: call =>
      change(call, ['system-settings'], books => {
        // Fields left out of the body fall back to the defaults, not to the team's earlier
        // settings. The new rules may be set before they are checked, because a problem throws and
        // the copy is discarded.
        books.expiryRules = { ...defaultExpiryRules, ...call.body };
        const problem = expiryRulesProblem(books.expiryRules);
        if (problem) throw invalid(problem);
        return {};
      }),
    listDataSourceMovements: list,
    getDataSourceMovement: one,
    queryDataSourceInventoryBalances: balances,
  });
}
