/*
 * Turns parts of a version's manifest into single lines of Chinese text. The functions are pure,
 * so the same manifest gives the same text wherever it is shown.
 */
import type { SaasDataFlow, SaasVersionManifest } from '../../../../common/api/apps';

/**
 * A billable capability 'Chat' of version '1' reads 'Chat 1（可能计费）'; an empty list gives 未申请平台能力.
 */
export function capabilityLine({ capabilities }: SaasVersionManifest): string {
  const names = capabilities.map(({ name, version, billable }) => `${name} ${version}${billable ? '（可能计费）' : ''}`);
  return `栖梧能力：${names.join('、') || '未申请平台能力'}`;
}

export function dataLevelLine({ dataAccess }: SaasVersionManifest): string {
  const has = (wanted: string) => dataAccess.some(({ classification }) => classification === wanted);
  // The highest level wins: confidential access hides the mention of enterprise data.
  if (has('confidential')) return '数据级别：包含机密数据权限';
  return `数据级别：${has('enterprise') ? '团队内部数据' : '仅公开数据或无团队数据权限'}`;
}

/**
 * The detail must fit the destination type and be filled in; otherwise the owner stands alone.
 */
export function ownerLine({ destinationOwner, destinationType, databaseType, applicationName, applicationOwner }: SaasDataFlow): string {
  const owner = `所属主体：${destinationOwner}`;
  if (destinationType === 'external_database' && databaseType) return `${owner} · 数据库：${databaseType}`;
  if (destinationType === 'third_party_application' && applicationName)
    return `${owner} · 应用：${applicationName}（${applicationOwner || '所属方未填写'}）`;
  return owner;
}
