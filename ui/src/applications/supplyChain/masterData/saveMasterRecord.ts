/*
 * Sends a master data form to the server. The record itself is stored first, because the requests
 * that follow need its id: a BOM then gets its version content, and a group with a prefix its code
 * rule. The save function remembers the stored record between attempts, so one function must serve
 * one open form for as long as it is open.
 */
import { type BillOfMaterials, currentBomVersion, type MasterRecord, type MasterResource, supplyChainApi } from '../../../api/supplyChain';
import type { SaveCall } from '../../../kit';
import { type BomFormLine, toBomLines } from './bomForm';
import { textOf, toMasterPayload } from './masterDataForm';
import type { MasterValues } from './masterDataResources';

export const readMasterRecord = (resource: MasterResource, id: string) =>
  resource === 'boms' ? supplyChainApi.getSupplyChainRecordDetail(resource, id) : supplyChainApi.getSupplyChainRecord(resource, id);

/**
 * Saves one open form and returns the success message. Groups and BOMs take several requests: when a later
 * one fails, the next attempt edits what the first has stored, with its new version.
 */
export function createMasterSave(resource: MasterResource, opened: MasterRecord | undefined) {
  let stored = opened;
  // Made once per form and not per attempt, so a retry sends the same BOM number.
  const newCode = resource === 'boms' && !opened ? { bomNo: `BOM${Date.now().toString(36).toUpperCase()}` } : {};

  return async (values: MasterValues, call: SaveCall): Promise<string> => {
    // Stops before any request. Otherwise an existing BOM without a current version would be given
    // a new one from this form.
    if (opened && Array.isArray(values.versions) && !currentBomVersion(values as Pick<BillOfMaterials, 'versions'>))
      throw new Error('BOM内容不存在，请刷新后重试');
    const payload = { ...toMasterPayload(resource, values), ...newCode };
    // Assigned before the later requests run, so that their failure doesn't lose the created
    // record. The stored `version` applies only when the payload brings none, as on a retry of a
    // new form.
    stored = await call.store(
      stored,
      async key => (await supplyChainApi.createSupplyChainRecord(resource, payload, key)).item,
      // The form of a stored record holds the version that it was last merged with.
      async ({ id, version }) => (await supplyChainApi.updateSupplyChainRecord(resource, id, { version, ...payload })).item,
    );
    if ('versions' in stored) await saveBomVersion(stored, values, call);
    if (resource === 'groups' && textOf(values.prefix)) return saveCodeRule(stored.id, values);
    // Looks at `opened` and not `stored`, so a creation that needed a retry is still reported as
    // one.
    return opened ? '保存成功' : '创建成功';
  };
}

async function saveBomVersion(bom: BillOfMaterials, values: MasterValues, { requestKey }: SaveCall): Promise<void> {
  const content = { outputQty: Number(values.outputQty), remark: textOf(values.remark), lines: toBomLines(values.lines as BomFormLine[]) };
  const current = currentBomVersion(bom);
  // A current version is edited in place under its own version number, not that of the BOM. Only a
  // creation needs the request key.
  const { item } = current
    ? await supplyChainApi.updateBomVersion(bom.id, current.id, { ...content, version: current.version })
    : await supplyChainApi.createBomVersion(bom.id, { ...content, versionNo: textOf(values.versionNo) }, requestKey);
  // Found by its number in the response, since the form doesn't know the id of a version that was
  // just created.
  const first = values.autoEffective ? item.versions.find(version => version.versionNo === values.versionNo) : undefined;
  if (first) await supplyChainApi.setBomVersionStatus(bom.id, first.id, 'effective');
}

async function saveCodeRule(groupId: string, values: MasterValues): Promise<string> {
  await supplyChainApi.saveItemGroupCodeRule(groupId, {
    prefix: textOf(values.prefix),
    sequenceLength: Number(values.sequenceLength ?? 4),
    separator: textOf(values.separator),
    allowManualCode: values.allowManualCode === true,
  });
  // Asked for after the rule is saved, so the example reflects the new rule.
  return `编码规则已保存，下一个编码示例：${(await supplyChainApi.previewItemGroupCode(groupId)).preview}`;
}
