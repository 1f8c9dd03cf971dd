import { utils, write } from '@e965/xlsx';
import {
  type Asset,
  type AssetCategory,
  type AssetImage,
  type AssetLifecycleRecord,
  type AssetPayload,
  type AssetRecognitionResult,
  type AssetReturnRequest,
  type AssetType,
  type AssetUnit,
  assetsTable,
} from '../../../../common/api/assets';
import { applicationAccess } from '../../applicationAccess';
import { beijingDay } from '../../beijingDay';
import { type Caller, company } from '../../company';
import { teamSeeds } from '../../companySeed';
import { type Area, html, Refusal, Reply } from '../../kit';
import { askModel, readModelJson } from '../../model';
import { matches, pageOf } from '../../paging';
import { readStored, storeFile } from '../../storage';
import { teamRecords } from '../../teamRecords';
import { assetSeeds, categorySeeds, coverSeeds, type Drawing, drawingOf, returnSeeds } from './seed';

type StoredAsset = Asset & { deleted?: boolean };
type StoredUnit = AssetUnit & { assetId: string; holderId?: string; deleted?: boolean };
type StoredStep = AssetLifecycleRecord & { unitId: string };
type StoredRequest = AssetReturnRequest & { unitId: string };
type Owner = { id: string };

const typeLabels: Record<AssetType, string> = { fixed: '固定资产', virtual: '虚拟资产' };

/** Assets, their single units and who holds them. */
export const assets: Area = kit => {
  const people = company(kit);
  const access = applicationAccess(kit, 'asset-management', '资产管理', ['intake', 'ledger', 'requests']);
  const categories = teamRecords<AssetCategory>(kit, 'asset-categories', '资产类别', {
    seed: () => categorySeeds.map((category, index) => ({ id: `category-${index + 1}`, ...category })),
  });
  const units = teamRecords<StoredUnit>(kit, 'asset-units', '资产单件');
  const steps = teamRecords<StoredStep>(kit, 'asset-steps', '操作记录');
  const requests = teamRecords<StoredRequest>(kit, 'asset-requests', '归还申请');
  const records = teamRecords<StoredAsset>(kit, 'assets', '资产', {
    seed(team) {
      const stored = assetSeeds.map((seed, index) => makeSeed(team, `asset-${index + 1}`, seed, (index + 3) * 12));
      daysAgo = 0;
      return stored;
    },
  });

  // What the company did before the server was first started happened on days of the past.
  let daysAgo = 0;
  const now = () => new Date(Date.now() - daysAgo * 86_400_000).toISOString();

  function makeSeed(team: Owner, id: string, { holders, value, ...asset }: (typeof assetSeeds)[number], age: number): StoredAsset {
    daysAgo = age;
    const cover = coverSeeds[asset.name];
    const stored = { id, ...asset, images: cover ? [draw(cover, asset.name)] : [], createdAt: now() };
    addUnits(team, id, asset.quantity, '入库建档', value);
    daysAgo = age - 2;
    for (const [at, userId] of holders.entries()) hold(team, unitsOf(team, id)[at], userId, '林晓');
    for (const { holder, remark, proofs, approved, reviewRemark, age } of returnSeeds.filter(entry => entry.asset === asset.name)) {
      daysAgo = age;
      const images = proofs.map(proof => draw(proof, '归还凭证'));
      const request = askReturn(team, unitsOf(team, id)[holder], stored, remark, images);
      daysAgo = age - 0.7;
      if (approved !== undefined) review(team, request, approved, '林晓', reviewRemark);
    }
    return stored;
  }

  function draw(name: Drawing, fileName: string): AssetImage {
    const { url } = storeFile(kit, `${fileName}.svg`, drawingOf(name), 'image/svg+xml');
    return { fileUrl: url, fileName };
  }

  /** A member wants to hand back what they hold. */
  function askReturn(team: Owner, unit: StoredUnit, asset: Asset, remark: string, images: AssetImage[] = []): StoredRequest {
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
    records.all(team); // a team's first assets bring their units along
    const unit = units.find(team, id);
    if (unit.deleted) throw new Refusal(404, '资产单件不存在或已被删除', 'NOT_FOUND');
    return unit;
  }

  const toAsset = (team: Owner, { deleted: _deleted, ...asset }: StoredAsset): Asset => ({
    ...asset,
    idleQuantity: unitsOf(team, asset.id).filter(unit => unit.status === 'idle').length,
  });
  const toUnit = ({ assetId: _asset, holderId: _holder, deleted: _deleted, ...unit }: StoredUnit): AssetUnit => unit;

  function note(team: Owner, unitId: string, actionLabel: string, more: Partial<AssetLifecycleRecord> = {}) {
    steps.add(team, { unitId, action: actionLabel, actionLabel, images: [], createdAt: now(), ...more });
  }

  function addUnits(team: Owner, assetId: string, count: number, label: string, unitValue: number | null = null) {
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

  /** The fields of an asset that may be stored. The type stays, and a category that is gone may stay on its assets. */
  function check(team: Owner, { name, code, assetCategory, quantity, images, remark, assetType }: AssetPayload, stored?: StoredAsset) {
    const type = stored?.assetType ?? assetType;
    if (!name?.trim()) throw new Refusal(400, '请填写资产名称', 'FIELD_REQUIRED');
    if (!typeLabels[type]) throw new Refusal(400, '请选择资产类型', 'INVALID_TYPE');
    const known = categories.all(team).some(category => category.assetType === type && category.name === assetCategory);
    if (!known && assetCategory !== stored?.assetCategory) throw new Refusal(400, '请选择资产类别', 'INVALID_CATEGORY');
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

  function search({ team }: Caller, { keyword, assetType, returnStatus }: Partial<Record<string, string>>) {
    const isOut = (asset: Asset) => unitsOf(team, asset.id).some(unit => unit.status === 'assigned' || unit.status === 'pending_return');
    return records
      .all(team)
      .filter(asset => !asset.deleted && (!assetType || asset.assetType === assetType))
      .filter(asset => matches(keyword, asset.name, asset.code))
      .filter(asset => returnStatus !== 'pending_return' || isOut(asset));
  }

  kit.serve(assetsTable, {
    getAssetAccess: access.access,
    listAssetMembers: access.list,
    saveAssetMember: access.save,
    removeAssetMember: access.remove,

    listAssets(call) {
      const caller = access.enter(call, 'ledger');
      const { items, total } = pageOf(search(caller, call.filters), call);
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
     * A smaller quantity takes idle units away, the newest first; the others are in somebody's hands. Who enters assets
     * corrects the one whose answer was lost.
     */
    updateAsset(call) {
      const { team } = access.enter(call, 'intake', 'ledger');
      const stored = find(team, call.params.id);
      const fields = check(team, call.body ?? {}, stored);
      const current = unitsOf(team, stored.id);
      const surplus = current.length - fields.quantity;
      const idle = current.filter(unit => unit.status === 'idle').slice(surplus > 0 ? -surplus : current.length);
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

    async uploadAssetPhoto(call) {
      access.enter(call, 'intake', 'ledger');
      const file = call.form?.get('file');
      if (!(file instanceof File) || !file.type.startsWith('image/')) throw new Refusal(400, '仅支持图片上传', 'NOT_AN_IMAGE');
      if (file.size > 20 * 1024 * 1024) throw new Refusal(413, '图片不能超过 20MB', 'FILE_TOO_LARGE');
      const { url, name } = storeFile(kit, file.name, Buffer.from(await file.arrayBuffer()), file.type);
      return { fileUrl: url, fileName: name };
    },
    recognizeAssetPhoto(call) {
      const { team } = access.enter(call, 'intake');
      const file = readStored(kit, call.body.fileUrl);
      const known = categories.all(team).flatMap(category => (category.assetType === 'fixed' ? category.name : []));
      return askModel<AssetRecognitionResult>(
        {
          task: `照片里是一件固定资产。读出 name（品牌和型号）、code（标签上的资产编码）、assetCategory（从这些里选：${known.join('、')}）、remark。没有的留空。只回答一个 JSON 对象。`,
          text: file.name,
          images: [`data:${file.type};base64,${file.content.toString('base64')}`],
          read: readModelJson,
          rules: () => readByName(file.name, known),
        },
        call.signal,
      );
    },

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
      const { unitCode = null, unitValue = null, isAvailable = unit.isAvailable } = call.body ?? {};
      if (unitValue !== null && !(unitValue >= 0)) throw new Refusal(400, '资产价值必须是大于或等于 0 的数字', 'INVALID_VALUE');
      if ((unitCode?.length ?? 0) > 80) throw new Refusal(400, '单件编号不能超过 80 个字符', 'TOO_LONG');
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
      if (asset.quantity === 1) throw new Refusal(409, '这是最后一件，请直接删除资产', 'LAST_UNIT');
      units.change(team, unit.id, { deleted: true });
      return { quantity: records.change(team, asset.id, { quantity: asset.quantity - 1 }).quantity };
    },
    assignAssetUnits(call) {
      const { team, member: by } = access.enter(call, 'ledger');
      const { unitIds = [], userId } = call.body ?? {};
      if (!people.members.some(member => member.enterpriseId === team.id && member.userId === userId && member.status === 'active'))
        throw new Refusal(400, '请选择一名团队成员', 'MEMBER_NOT_FOUND');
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

    listAssetReturnRequests(call) {
      const { team } = access.enter(call, 'requests');
      records.all(team); // a team's first assets bring their requests along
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
      if (request.status !== 'pending') throw new Refusal(409, '该申请已审批，请刷新后查看', 'ALREADY_REVIEWED');
      return review(team, request, call.body?.approved === true, member.displayName);
    },

    listAssetCategories(call) {
      const { team } = people.caller(call);
      return categories.all(team).filter(category => !call.filters.assetType || category.assetType === call.filters.assetType);
    },
    createAssetCategory(call) {
      const { team } = people.manager(call);
      const { assetType, name } = call.body ?? {};
      if (!typeLabels[assetType]) throw new Refusal(400, '请选择资产类型', 'INVALID_TYPE');
      return categories.add(team, { assetType, name: checkCategory(team, assetType, name) });
    },
    updateAssetCategory(call) {
      const { team } = people.manager(call);
      const category = categories.find(team, call.params.id);
      const name = checkCategory(team, category.assetType, call.body?.name, category.id);
      for (const asset of records.all(team))
        if (asset.assetType === category.assetType && asset.assetCategory === category.name) asset.assetCategory = name;
      return categories.change(team, category.id, { name });
    },
    deleteAssetCategory(call) {
      categories.remove(people.manager(call).team, call.params.id);
      return {};
    },
  });

  function checkCategory(team: Owner, assetType: AssetType, typed: string | undefined, id?: string): string {
    const name = typed?.trim() ?? '';
    if (!name || name.length > 80) throw new Refusal(400, '请输入 1 到 80 个字符的类别名称', 'INVALID_NAME');
    if (categories.all(team).some(entry => entry.assetType === assetType && entry.name === name && entry.id !== id))
      throw new Refusal(409, '已有同名类别', 'CATEGORY_EXISTS');
    return name;
  }

  // Members hand their things back in the mini program, which is no part of this server.
  const team = teamSeeds[0];
  kit.operator.section('资产归还', () => {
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
    if (unit.status !== 'assigned') return '这件资产不在使用中';
    askReturn(team, unit, find(team, unit.assetId), remark);
    return `已提交${unit.currentUserName}的归还申请`;
  });
  kit.operator.action('assets/damage', ({ id, remark }) => {
    const unit = findUnit(team, id);
    if (unit.status !== 'assigned') return '这件资产不在使用中';
    note(team, unit.id, '登记损坏', { fromUserName: unit.currentUserName, remark });
    units.change(team, unit.id, { status: 'damaged', isAvailable: false, holderId: '', currentUserName: '' });
    return '已登记为损坏';
  });
};

const hints: [RegExp, string][] = [
  [/电脑|macbook|thinkpad|笔记本|显示器|打印|手机|ipad|相机/i, '电子设备'],
  [/桌|椅|柜|沙发/, '办公家具'],
  [/茶|咖啡|冰箱|制冰|封口/, '门店设备'],
  [/车/, '车辆'],
];

/** Without a model only the file's name says something about the picture. */
function readByName(fileName: string, categories: string[]): AssetRecognitionResult {
  const name = fileName
    .replace(/\.\w+$/, '')
    .replace(/[_-]+/g, ' ')
    .trim();
  if (!name || /^(img|dsc|photo|image|screenshot|微信图片|截图)?[\s\d()]*$/i.test(name))
    throw new Refusal(422, '未能识别照片中的资产', 'NOT_RECOGNIZED');
  const guess = hints.find(([pattern]) => pattern.test(name))?.[1];
  return { name, ...(guess && categories.includes(guess) && { assetCategory: guess }) };
}
