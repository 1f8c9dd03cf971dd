/*
 * Lets reviewers list and decide return requests, and gives the operator page a form that files a
 * return or records damage for the first seeded team. Filing calls askReturn, which moves the unit
 * to pending_return and adds a pending request; review then settles both. The two operator actions
 * accept only assigned units.
 */
import { assetsTable } from '../../../../common/api/assets';
import { teamSeeds } from '../../companySeed';
import { html, Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';

import type { AssetStore } from './store';

/** Requests to hand a unit back: made on the operator page, reviewed in the application. */
export function serveReturns(kit: ServerKit, { access, units, requests, records, askReturn, review, find, findUnit, note }: AssetStore) {
  kit.serve(assetsTable, {
    listAssetReturnRequests(call) {
      const { team } = access.enter(call, 'requests');
      records.all(team); // seeding a team's assets also creates their requests
      const { keyword, assetType, status } = call.filters;
      const found = requests
        .all(team)
        .filter(request => (!assetType || request.assetType === assetType) && (!status || request.status === status))
        .filter(request => matches(keyword, request.assetName, request.assetCode, request.applicantName))
        .sort((one, other) => other.createdAt.localeCompare(one.createdAt));
      const { items, total } = pageOf(found, call);
      return { items: items.map(({ unitId: _unit, ...request }) => request), total };
    },
    reviewAssetReturnRequest(call) {
      const { team, member } = access.enter(call, 'requests');
      const request = requests.find(team, call.params.id);
      // A second decision would change the unit's status again, perhaps after it has gone to
      // somebody else.
      if (request.status !== 'pending') throw new Refusal(409, '该申请已审批，请刷新后查看', 'ALREADY_REVIEWED');
      // Only a literal true approves; a missing body or another value rejects.
      return review(team, request, call.body?.approved === true, member.displayName);
    },
  });

  // Members request returns in the mini program, which this server doesn't include.
  const team = teamSeeds[0];
  kit.operator.section('资产归还', () => {
    // This read comes before units.all because it also seeds the team's units on first use.
    const names = new Map(records.all(team).map(asset => [asset.id, asset.name]));
    const held = units.all(team).filter(unit => unit.status === 'assigned' && !unit.deleted);
    const options = held.map(
      unit => html`<option value="${unit.id}">${unit.currentUserName}：${names.get(unit.assetId)} 第 ${unit.serialNo} 件</option>`,
    );
    return html`<form method="post" action="/operator/assets/return"><select name="id">${options}</select>
<input name="remark" size="34" placeholder="归还备注"><button>替他提交归还申请</button>
<button formaction="/operator/assets/damage">登记为已损坏</button></form>`;
  });
  kit.operator.action('assets/return', ({ id, remark }) => {
    const unit = findUnit(team, id);
    // The page may have been drawn before the unit's status changed, so the status is checked
    // again.
    if (unit.status !== 'assigned') return '这件资产不在使用中';
    askReturn(team, unit, find(team, unit.assetId), remark);
    return `已提交${unit.currentUserName}的归还申请`;
  });
  kit.operator.action('assets/damage', ({ id, remark }) => {
    const unit = findUnit(team, id);
    if (unit.status !== 'assigned') return '这件资产不在使用中';
    // Noted first, while the unit still carries the name of its holder, which the change below
    // clears.
    note(team, unit.id, '登记损坏', { fromUserName: unit.currentUserName, remark });
    units.change(team, unit.id, { status: 'damaged', isAvailable: false, holderId: '', currentUserName: '' });
    return '已登记为损坏';
  });
}
