/*
 * Serves the asset list, its spreadsheet export and the changes to single assets. Reads go through
 * search or find and then toAsset, which adds the idle count; field values go through check before
 * anything is stored. An asset's quantity and its number of undeleted units must stay equal, so
 * creating and updating add or remove units along with the record. Deleting an asset only sets a
 * flag, which search and find respect.
 */
import { utils, write } from '@e965/xlsx';
import { type Asset, type AssetPayload, assetsTable } from '../../../../common/api/assets';
import { beijingDay } from '../../beijingDay';
import type { Caller } from '../../company';
import { Refusal, Reply, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';

import { type AssetStore, type Owner, type StoredAsset, typeLabels } from './store';

/** The ledger: assets are listed, exported, entered, changed and deleted. */
export function serveLedger(kit: ServerKit, { access, categories, units, records, now, unitsOf, find, toAsset, addUnits }: AssetStore) {
  /** The validated fields of an asset. The type can't change, and an asset may keep a deleted category. */
  function check(team: Owner, { name, code, assetCategory, quantity, images, remark, assetType }: AssetPayload, stored?: StoredAsset) {
    const type = stored?.assetType ?? assetType;
    if (!name?.trim()) throw new Refusal(400, '请填写资产名称', 'FIELD_REQUIRED');
    if (!typeLabels[type]) throw new Refusal(400, '请选择资产类型', 'INVALID_TYPE');
    const known = categories.all(team).some(category => category.assetType === type && category.name === assetCategory);
    if (!known && assetCategory !== stored?.assetCategory) throw new Refusal(400, '请选择资产类别', 'INVALID_CATEGORY');
    // 1 to 10,000 passes; 0, 2.5, 10,001 or a missing number is refused. The upper limit also
    // bounds how many unit records one save can add.
    if (!Number.isInteger(quantity) || quantity < 1 || quantity > 10_000)
      throw new Refusal(400, '数量必须是不小于 1 的整数', 'INVALID_QUANTITY');
    if ((remark?.length ?? 0) > 1000) throw new Refusal(400, '备注不能超过 1000 字', 'TOO_LONG');
    return {
      name: name.trim(),
      code: code?.trim() ?? '',
      assetType: type,
      assetCategory,
      quantity,
      images: images ?? [],
      remark: remark ?? '',
    };
  }

  // Shared by the list and the export, so both apply the same filters. Among returnStatus values
  // only pending_return has an effect: it keeps assets with a unit that is assigned or awaiting
  // return.
  function search({ team }: Caller, { keyword, assetType, returnStatus }: Partial<Record<string, string>>) {
    const isOut = (asset: Asset) => unitsOf(team, asset.id).some(unit => unit.status === 'assigned' || unit.status === 'pending_return');
    return records
      .all(team)
      .filter(asset => !asset.deleted && (!assetType || asset.assetType === assetType))
      .filter(asset => matches(keyword, asset.name, asset.code))
      .filter(asset => returnStatus !== 'pending_return' || isOut(asset));
  }

  kit.serve(assetsTable, {
    listAssets(call) {
      const caller = access.enter(call, 'ledger');
      const { items, total } = pageOf(search(caller, call.filters), call);
      // Idle counts need a pass over the units for each asset, so toAsset runs on the page's items
      // only.
      return { items: items.map(asset => toAsset(caller.team, asset)), total };
    },
    exportAssets(call) {
      const caller = access.enter(call, 'ledger');
      const rows = search(caller, call.filters)
        .map(asset => toAsset(caller.team, asset))
        .map(({ name, code, assetType, assetCategory, quantity, idleQuantity, remark, createdAt }) => ({
          资产名称: name,
          资产编码: code,
          资产类型: typeLabels[assetType],
          资产类别: assetCategory || '未分类',
          资产数量: quantity,
          空闲数量: idleQuantity,
          备注: remark,
          建档日期: beijingDay(createdAt),
        }));
      const book = utils.book_new();
      utils.book_append_sheet(book, utils.json_to_sheet(rows), '资产台账');
      const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
      return new Reply(write(book, { type: 'buffer', bookType: 'xlsx' }), { headers: { 'content-type': type } });
    },
    getAsset(call) {
      const { team } = access.enter(call, 'ledger');
      return toAsset(team, find(team, call.params.id));
    },
    createAsset(call) {
      const { team } = access.enter(call, 'intake');
      const asset = records.add(team, { ...check(team, call.body ?? {}), createdAt: now() });
      addUnits(team, asset.id, asset.quantity, '入库建档');
      return toAsset(team, asset);
    },
    /**
     * Lowering the quantity removes idle units, newest first; assigned units stay. Members with only the intake menu may update too,
     * because the intake form corrects an asset after a lost response.
     */
    updateAsset(call) {
      const { team } = access.enter(call, 'intake', 'ledger');
      const stored = find(team, call.params.id);
      const fields = check(team, call.body ?? {}, stored);
      const current = unitsOf(team, stored.id);
      const surplus = current.length - fields.quantity;
      // unitsOf sorts by serial number, so the slice takes the highest idle numbers. Going from 8
      // to 5 gives a surplus of 3; with 3, 6, 7 and 8 idle, units 6, 7 and 8 go. Without a surplus
      // the slice starts at the end and is empty.
      const idle = current.filter(unit => unit.status === 'idle').slice(surplus > 0 ? -surplus : current.length);
      // Fewer idle units than the surplus stops the update before anything has changed. With 8
      // units, 2 of them idle, and a wanted 5, the surplus of 3 exceeds 2 and the message names 6
      // as the lowest quantity.
      if (surplus > idle.length)
        throw new Refusal(409, `数量不能少于 ${current.length - idle.length}：其余单件正在使用、待归还或已损坏`, 'UNITS_IN_USE');
      for (const unit of idle) units.change(team, unit.id, { deleted: true });
      if (surplus < 0) addUnits(team, stored.id, -surplus, '追加入库');
      return toAsset(team, records.change(team, stored.id, fields));
    },
    deleteAsset(call) {
      const { team } = access.enter(call, 'ledger');
      records.change(team, find(team, call.params.id).id, { deleted: true });
      return {};
    },
  });
}
