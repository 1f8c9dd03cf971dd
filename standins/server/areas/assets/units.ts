/*
 * Serves the units of an asset: listing, editing, deleting, assigning and their history. Unit and
 * asset ids are resolved through find or findUnit, which refuse deleted entries, before anything
 * is changed. Deleting and assigning need an idle unit, so one that is held, awaiting return or
 * damaged can't be taken away here.
 */
import { assetsTable } from '../../../../common/api/assets';
import { Refusal, type ServerKit } from '../../kit';
import { pageOf } from '../../paging';

import type { AssetStore } from './store';

/** The single units of an asset and who holds them. */
export function serveUnits(
  kit: ServerKit,
  { people, access, units, steps, records, unitsOf, find, findUnit, toUnit, note, hold }: AssetStore,
) {
  kit.serve(assetsTable, {
    listAssetUnits(call) {
      const { team } = access.enter(call, 'ledger');
      const { status } = call.filters;
      const found = unitsOf(team, find(team, call.params.id).id).filter(unit => !status || unit.status === status);
      const { items, total, page } = pageOf(found, call);
      return { items: items.map(toUnit), total, page };
    },
    updateAssetUnit(call) {
      const { team } = access.enter(call, 'ledger');
      const unit = findUnit(team, call.params.id);
      // Defaults fill in only for undefined: leaving out unitCode or unitValue clears it to null,
      // while leaving out isAvailable keeps the present value.
      const { unitCode = null, unitValue = null, isAvailable = unit.isAvailable } = call.body ?? {};
      // Negating >= also refuses NaN and text that isn't a number, which a test for < 0 would let
      // through.
      if (unitValue !== null && !(unitValue >= 0)) throw new Refusal(400, '资产价值必须是大于或等于 0 的数字', 'INVALID_VALUE');
      if ((unitCode?.length ?? 0) > 80) throw new Refusal(400, '单件编号不能超过 80 个字符', 'TOO_LONG');
      // While a return awaits review only the availability is frozen; code and value can still
      // change.
      if (unit.status === 'pending_return' && isAvailable !== unit.isAvailable)
        throw new Refusal(409, '归还审批中的资产暂不能调整可用状态', 'PENDING_RETURN');
      note(team, unit.id, '修改单件信息');
      return toUnit(units.change(team, unit.id, { unitCode, unitValue, isAvailable }));
    },
    deleteAssetUnit(call) {
      const { team } = access.enter(call, 'ledger');
      const unit = findUnit(team, call.params.id);
      const asset = find(team, unit.assetId);
      if (unit.status !== 'idle') throw new Refusal(409, '只有空闲在库的单件可以删除', 'UNIT_IN_USE');
      // Keeps the quantity at 1 or more, as the ledger's check demands.
      if (asset.quantity === 1) throw new Refusal(409, '这是最后一件，请直接删除资产', 'LAST_UNIT');
      units.change(team, unit.id, { deleted: true });
      // The quantity drops along with the unit, so that it still equals the number of undeleted
      // units.
      return { quantity: records.change(team, asset.id, { quantity: asset.quantity - 1 }).quantity };
    },
    assignAssetUnits(call) {
      const { team, member: by } = access.enter(call, 'ledger');
      const { unitIds = [], userId } = call.body ?? {};
      if (!people.members.some(member => member.enterpriseId === team.id && member.userId === userId && member.status === 'active'))
        throw new Refusal(400, '请选择一名团队成员', 'MEMBER_NOT_FOUND');
      // All ids are resolved and checked before the first hold, so one bad id leaves the whole
      // batch unassigned.
      const chosen = unitIds.map(id => findUnit(team, id));
      if (chosen.length === 0 || chosen.some(unit => unit.status !== 'idle'))
        throw new Refusal(409, '只有空闲在库的单件可以转让，请刷新后重试', 'UNIT_IN_USE');
      for (const unit of chosen) hold(team, unit, userId, by.displayName);
      return chosen.map(toUnit);
    },
    getAssetUnitLifecycle(call) {
      const { team } = access.enter(call, 'ledger');
      const { id } = findUnit(team, call.params.id);
      return { lifecycle: steps.all(team).flatMap(({ unitId, ...step }) => (unitId === id ? step : [])) };
    },
    listAssetAssignableMembers(call) {
      const { team } = access.enter(call, 'ledger');
      return people.members.filter(member => member.enterpriseId === team.id).map(people.toMember);
    },
  });
}
