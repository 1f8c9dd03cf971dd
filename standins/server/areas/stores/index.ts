/*
 * Serves a team's shops: a paged list, a single shop, and an update of name, picture and status.
 * Reads go through the audience check, which gives the team and the manager flag, while the update
 * takes its team from the manager check. Stored rows, first filled from the seed, keep balances in
 * fen, and toRecord turns each into the answer's yuan-style amounts and statuses on the way out.
 */
import { type StoreRecord, storesTable } from '../../../../common/api/stores';
import { company } from '../../company';
import { type Area, Refusal } from '../../kit';
import { pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { audienceCheck } from '../apps/audience';
import { type StoredStore, storeSeeds } from './seed';

/** The statuses are derived from the amounts, which are stored in whole fen. */
function toRecord({ currencyCode, balances, ...store }: StoredStore): StoreRecord {
  // A balance equal to the requirement counts as sufficient. With fen 128640 and requiredFen
  // 300000 the entry gets balanceAmount 1286.4, requiredAmount 3000 and 'insufficient'; without
  // fen it has no balanceAmount at all.
  const balanceRequirements = balances.map(({ code, label, fen, requiredFen }) => ({
    code,
    label,
    requiredAmount: requiredFen / 100,
    ...(fen === undefined
      ? { status: 'unknown' }
      : { status: fen >= requiredFen ? 'sufficient' : 'insufficient', balanceAmount: fen / 100 }),
  }));
  return { ...store, finance: { currencyCode, balanceRequirements } };
}

/** The team's shops. The application's audience sees them; managers change them. */
export const stores: Area = kit => {
  const people = company(kit);
  const reader = audienceCheck(kit, 'store-management');
  const rows = teamRecords<StoredStore>(kit, 'stores', '店铺', { seed: storeSeeds });

  kit.serve(storesTable, {
    listStores(call) {
      const { team, isManager } = reader(call);
      const { items, total } = pageOf(rows.all(team), call);
      return { items: items.map(toRecord), total, manageable: isManager };
    },
    getStore: call => toRecord(rows.find(reader(call).team, call.params.id)),
    updateStore(call) {
      const { team } = people.manager(call);
      // A missing body becomes an empty object, so it ends in the 400 for the name below.
      const { storeName = '', avatarUrl = '', storeStatus } = call.body ?? {};
      if (!storeName.trim()) throw new Refusal(400, '请填写店铺名称', 'FIELD_REQUIRED');
      if (!['open', 'paused', 'closed'].includes(storeStatus)) throw new Refusal(400, '请选择店铺状态', 'FIELD_REQUIRED');
      return toRecord(rows.change(team, call.params.id, { storeName: storeName.trim(), avatarUrl, storeStatus }));
    },
  });
};
