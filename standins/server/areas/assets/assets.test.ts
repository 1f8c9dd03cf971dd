/*
 * Checks the asset ledger through the client API against a server that each test opens for itself.
 * The tests follow a unit from assignment to return, a category through renaming and deletion, and
 * an export back into rows. Steps within a test build on each other, so their order matters.
 */
import { read, utils } from '@e965/xlsx';
import { expect, test } from 'vitest';
import type { AssetPayload } from '../../../../common/api/assets';
import { openServer } from '../../../../tests/support/server';

/**
 * Matches only the status and code of the answer, so a reworded message doesn't break a test.
 */
const refusal = (status: number, code: string) => expect.objectContaining({ answer: expect.objectContaining({ status, code }) });
const laptop: AssetPayload = { name: '测试电脑', assetType: 'fixed', assetCategory: '电子设备', quantity: 3, images: [] };

test('a unit is assigned, handed back and approved, and each step stays in its history', async () => {
  const server = await openServer();
  const { assets } = server.signedIn('林晓');
  const { id } = await assets.createAsset(laptop);
  const { items } = await assets.listAssetUnits(id);
  // Two of the three units are assigned, which leaves exactly one idle for the quantity checks
  // below.
  await assets.assignAssetUnits([items[0].id, items[1].id], 'user-5');
  await expect(assets.assignAssetUnits([items[0].id], 'user-4')).rejects.toEqual(refusal(409, 'UNIT_IN_USE'));
  await expect(assets.deleteAssetUnit(items[0].id)).rejects.toEqual(refusal(409, 'UNIT_IN_USE'));
  // A quantity of 1 would need an assigned unit to go and is refused; 2 removes just the idle one,
  // so none is left idle.
  await expect(assets.updateAsset(id, { ...laptop, quantity: 1 })).rejects.toEqual(refusal(409, 'UNITS_IN_USE'));
  expect(await assets.updateAsset(id, { ...laptop, quantity: 2 })).toMatchObject({ quantity: 2, idleQuantity: 0 });

  // The return is requested by posting a form to the operator page, not through the client used
  // elsewhere in this test.
  const body = new URLSearchParams({ id: items[0].id, remark: '换新电脑' });
  await fetch(`${server.origin}/operator/assets/return`, { method: 'POST', headers: { origin: server.origin }, body });
  const [request] = (await assets.listAssetReturnRequests({ status: 'pending' })).items;
  expect(request).toMatchObject({ assetName: '测试电脑', applicantName: '顾清扬', remark: '换新电脑' });
  await assets.reviewAssetReturnRequest(request.id, true);
  // A decision is final: even the opposite answer is refused afterwards.
  await expect(assets.reviewAssetReturnRequest(request.id, false)).rejects.toEqual(refusal(409, 'ALREADY_REVIEWED'));
  // Only the returned unit is idle again; the second stays assigned.
  expect((await assets.listAssetUnits(id)).items.map(unit => unit.status)).toEqual(['idle', 'assigned']);
  const { lifecycle } = await assets.getAssetUnitLifecycle(items[0].id);
  // The history lists the newest step first, ending with the unit's creation.
  expect(lifecycle.map(step => step.actionLabel)).toEqual(['归还入库', '申请归还', '分配使用', '入库建档']);
});

test('renaming a category updates its assets; a deleted category stays on them', async () => {
  const { assets } = (await openServer()).signedIn('林晓');
  const { id } = await assets.createAsset(laptop);
  const category = (await assets.listAssetCategories('fixed')).find(entry => entry.name === '电子设备')!;
  await assets.updateAssetCategory(category.id, '数码设备');
  expect(await assets.getAsset(id)).toMatchObject({ assetCategory: '数码设备' });
  await assets.deleteAssetCategory(category.id);
  // An asset that already has the deleted category may keep it on update, while creating a new one
  // with it is refused below. Raising the quantity from 3 to 5 adds two idle units.
  await assets.updateAsset(id, { ...laptop, assetCategory: '数码设备', quantity: 5 });
  expect((await assets.listAssetUnits(id, { status: 'idle' })).total).toBe(5);
  await expect(assets.createAsset({ ...laptop, assetCategory: '数码设备' })).rejects.toEqual(refusal(400, 'INVALID_CATEGORY'));
});

test('the export opens as a spreadsheet of the filtered ledger', async () => {
  const { assets } = (await openServer()).signedIn('林晓');
  const file = await assets.exportAssets({ assetType: 'virtual', returnStatus: 'all' });
  const { Sheets, SheetNames } = read(await file.arrayBuffer());
  const rows = utils.sheet_to_json<Record<string, unknown>>(Sheets[SheetNames[0]]);
  // Compared with the list under the same type filter, not a fixed number, so the test doesn't
  // depend on how many virtual assets the server starts with.
  expect(rows).toHaveLength((await assets.listAssets({ assetType: 'virtual' })).total);
  expect(rows[0]).toMatchObject({ 资产类型: '虚拟资产', 资产数量: expect.any(Number) });
});
