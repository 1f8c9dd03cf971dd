/*
 * Holds the asset records and the operations on them that the handlers share. A unit goes from
 * idle to assigned in hold, to pending_return in askReturn, and in review back to idle or to
 * assigned; each of these also adds a history step through note. Units, steps and requests have no
 * seed of their own: they appear when a team's assets are first read, because that runs
 * seedAssets. Code that reads them must therefore read records first.
 */
import type {
  Asset,
  AssetCategory,
  AssetImage,
  AssetLifecycleRecord,
  AssetReturnRequest,
  AssetType,
  AssetUnit,
} from '../../../../common/api/assets';
import { applicationAccess } from '../../applicationAccess';
import { beijingMoment } from '../../beijingDay';
import { company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { storeFile } from '../../storage';
import { teamRecords } from '../../teamRecords';
import { assetSeeds, categorySeeds, coverSeeds, type Drawing, drawingOf, returnSeeds } from './seed';

/**
 * deleted marks a record as gone but keeps it stored. Readers have to filter on it themselves or
 * go through find, findUnit or unitsOf.
 */
export type StoredAsset = Asset & { deleted?: boolean };
type StoredUnit = AssetUnit & { assetId: string; holderId?: string; deleted?: boolean };
type StoredStep = AssetLifecycleRecord & { unitId: string };
type StoredRequest = AssetReturnRequest & { unitId: string };
export type Owner = { id: string };

const menus = ['intake', 'ledger', 'requests'];

export const typeLabels: Record<AssetType, string> = { fixed: '固定资产', virtual: '虚拟资产' };

/** Assets, their single units with each one's history, and the requests to hand them back. `now` dates what is recorded. */
export function assetStore(kit: ServerKit, now = () => new Date().toISOString()) {
  const people = company(kit);
  const access = applicationAccess(kit, 'asset-management', '资产管理', menus, { seededGrants: { 程立: menus } });
  const categories = teamRecords<AssetCategory>(kit, 'asset-categories', '资产类别', {
    seed: () => categorySeeds.map((category, index) => ({ id: `category-${index + 1}`, ...category })),
  });
  const units = teamRecords<StoredUnit>(kit, 'asset-units', '资产单件');
  const steps = teamRecords<StoredStep>(kit, 'asset-steps', '操作记录');
  const requests = teamRecords<StoredRequest>(kit, 'asset-requests', '归还申请');
  const records = teamRecords<StoredAsset>(kit, 'assets', '资产', { seed: team => seedAssets(kit, team) });

  /** Records a member's request to return a unit. */
  function askReturn(team: Owner, unit: StoredUnit, asset: Asset, remark: string, images: AssetImage[] = []): StoredRequest {
    // holderId and currentUserName stay as they are, so a rejection only has to set the status
    // back.
    units.change(team, unit.id, { status: 'pending_return' });
    note(team, unit.id, '申请归还', { fromUserName: unit.currentUserName, remark, images });
    return requests.add(team, {
      unitId: unit.id,
      assetName: asset.name,
      assetCode: asset.code,
      assetType: asset.assetType,
      assetCategory: asset.assetCategory,
      assetImages: asset.images,
      applicantName: unit.currentUserName,
      remark,
      images,
      status: 'pending',
      createdAt: now(),
    });
  }

  function review(team: Owner, request: StoredRequest, approved: boolean, reviewerName: string, reviewRemark = ''): AssetReturnRequest {
    units.change(team, request.unitId, approved ? { status: 'idle', holderId: '', currentUserName: '' } : { status: 'assigned' });
    const taken = { fromUserName: request.applicantName, toUserName: '库存' };
    // On rejection `approved && taken` is false, which spreads to nothing, so the step records no
    // handover.
    note(team, request.unitId, approved ? '归还入库' : '驳回归还', { remark: reviewRemark, ...(approved && taken) });
    const { unitId: _unit, ...reviewed } = requests.change(team, request.id, {
      status: approved ? 'approved' : 'rejected',
      reviewerName,
      reviewRemark,
      reviewedAt: now(),
    });
    return reviewed;
  }

  const unitsOf = (team: Owner, assetId: string) =>
    units
      .all(team)
      .filter(unit => unit.assetId === assetId && !unit.deleted)
      .sort((one, other) => one.serialNo - other.serialNo);

  function find(team: Owner, id: string): StoredAsset {
    const asset = records.find(team, id);
    if (asset.deleted) throw new Refusal(404, '资产不存在或已被删除', 'NOT_FOUND');
    return asset;
  }

  function findUnit(team: Owner, id: string): StoredUnit {
    records.all(team); // seeding a team's assets also creates their units
    const unit = units.find(team, id);
    if (unit.deleted) throw new Refusal(404, '资产单件不存在或已被删除', 'NOT_FOUND');
    return unit;
  }

  // idleQuantity is counted afresh at each call and overrides a stored value, so nothing has to
  // keep it in step.
  const toAsset = (team: Owner, { deleted: _deleted, ...asset }: StoredAsset): Asset => ({
    ...asset,
    idleQuantity: unitsOf(team, asset.id).filter(unit => unit.status === 'idle').length,
  });
  const toUnit = ({ assetId: _asset, holderId: _holder, deleted: _deleted, ...unit }: StoredUnit): AssetUnit => unit;

  function note(team: Owner, unitId: string, actionLabel: string, more: Partial<AssetLifecycleRecord> = {}) {
    steps.add(team, { unitId, action: actionLabel, actionLabel, images: [], createdAt: now(), ...more });
  }

  function addUnits(team: Owner, assetId: string, count: number, label: string, unitValue: number | null = null) {
    // Deleted units count too, so that a serial number isn't given out twice: with units 1 to 8,
    // of which 8 is deleted, adding two gives 9 and 10. The 0 makes numbering start at 1 for an
    // asset without units.
    const last = Math.max(0, ...units.all(team).flatMap(unit => (unit.assetId === assetId ? unit.serialNo : [])));
    for (let serialNo = last + 1; serialNo <= last + count; serialNo++) {
      const fields = { assetId, serialNo, unitCode: null, unitValue, isAvailable: true, status: 'idle' as const, currentUserName: '' };
      note(team, units.add(team, fields).id, label);
    }
  }

  function hold(team: Owner, unit: StoredUnit, userId: string, by: string) {
    const currentUserName = people.accountOf(userId)?.displayName ?? '';
    units.change(team, unit.id, { status: 'assigned', holderId: userId, currentUserName });
    note(team, unit.id, '分配使用', { fromUserName: by, toUserName: currentUserName });
  }

  return {
    people,
    access,
    categories,
    units,
    steps,
    requests,
    records,
    now,
    askReturn,
    review,
    unitsOf,
    find,
    findUnit,
    toAsset,
    toUnit,
    note,
    addUnits,
    hold,
  };
}
export type AssetStore = ReturnType<typeof assetStore>;

/**
 * Varies the time by day: 36 days ago gives 36 % 4 = 0 and so 09:40, 9 days ago gives 1 and so
 * 14:15.
 */
const officeTimes = ['09:40', '14:15', '11:05', '16:30'];

/** The seeded assets, with a backdated history. */
function seedAssets(kit: ServerKit, team: Owner): StoredAsset[] {
  // The clock of the store below reads this variable at each call, so setting daysAgo before an
  // operation dates all that it records.
  let daysAgo = 0;
  // A second store on the same kit, differing only in its clock. None of the functions taken from
  // it read `records`, whose seeding is still under way here; findUnit would.
  const { now, addUnits, hold, unitsOf, askReturn, review } = assetStore(kit, () =>
    beijingMoment(-daysAgo, officeTimes[daysAgo % officeTimes.length]),
  );

  function makeSeed(id: string, { holders, value, ...asset }: (typeof assetSeeds)[number], age: number): StoredAsset {
    daysAgo = age;
    const cover = coverSeeds[asset.name];
    const stored = { id, ...asset, images: cover ? [draw(cover, asset.name)] : [], createdAt: now() };
    addUnits(team, id, asset.quantity, '入库建档', value);
    daysAgo = age - 2;
    // The first holder gets unit 1, the second unit 2 and so on, dated two days after the intake.
    // The units must exist by now, because unitsOf looks them up.
    for (const [at, userId] of holders.entries()) hold(team, unitsOf(team, id)[at], userId, '林晓');
    // The inner age counts days since the request and hides the asset's own age of the same name.
    for (const { holder, remark, proofs, approved, reviewRemark, age } of returnSeeds.filter(entry => entry.asset === asset.name)) {
      daysAgo = age;
      const images = proofs.map(proof => draw(proof, '归还凭证'));
      const request = askReturn(team, unitsOf(team, id)[holder], stored, remark, images);
      daysAgo = age - 1;
      // undefined leaves the request pending; a decision is dated one day after the request.
      if (approved !== undefined) review(team, request, approved, '林晓', reviewRemark);
    }
    return stored;
  }

  function draw(name: Drawing, fileName: string): AssetImage {
    const { url } = storeFile(kit, `${fileName}.svg`, drawingOf(name), 'image/svg+xml');
    return { fileUrl: url, fileName };
  }

  // Ages run from 36 days for the first asset to 180 for the thirteenth. They exceed the request
  // ages in returnSeeds, so that intake and handover come before a return.
  return assetSeeds.map((seed, index) => makeSeed(`asset-${index + 1}`, seed, (index + 3) * 12));
}
