/*
 * Defines the table columns for shareholders, personnel, relations and licences, with a wording
 * for values that are absent. Three of the lists are constants; the relation columns are built per
 * graph, because an edge holds node ids whose names must be looked up.
 */
import type {
  BusinessRegistryData,
  EnterpriseLicense,
  EnterprisePersonnel,
  EnterpriseRelation,
  EnterpriseShareholder,
} from '../../../../common/api/archive';
import { type Column, codeTable, ToneChip } from '../../kit';
import { isExpired } from './registryTexts';

const relationTypes = codeTable({ shareholder: ['股东'], investment: ['对外投资'], branch: ['分支机构'], personnel: ['任职'] });
/**
 * Tests the type rather than truthiness, so a ratio of 0 reads 0% and isn't taken for a missing
 * one.
 */
const percent = (ratio: number | null | undefined, absent: string) => (typeof ratio === 'number' ? `${ratio}%` : absent);

export const shareholderColumns: Column<EnterpriseShareholder>[] = [
  { title: '股东名称', cell: holder => <b>{holder.shareholderName}</b> },
  { title: '类型', cell: holder => holder.shareholderType || '未填写' },
  { title: '持股比例', cell: holder => percent(holder.ownershipRatio, '未填写') },
  { title: '认缴 / 实缴（万元）', cell: holder => `${holder.subscribedCapital ?? '未填写'} / ${holder.paidCapital ?? '未填写'}` },
];

export const personnelColumns: Column<EnterprisePersonnel>[] = [
  { title: '姓名', dataIndex: 'name' },
  { title: '职务', cell: person => person.position || '未填写' },
  {
    title: '任职状态',
    // Only an explicit false marks a former post; a person without the flag counts as current.
    cell: person => (person.isCurrent === false ? <ToneChip label="历史任职" /> : <ToneChip label="当前任职" tone="success" />),
  },
];

export function relationColumns({ nodes }: BusinessRegistryData['graph']): Column<EnterpriseRelation>[] {
  // Covers both an id that no node has and a node with an empty name. The search runs through the
  // nodes for each cell, two per row.
  const nameOf = (id: string) => nodes.find(node => node.id === id)?.name || '未知主体';
  return [
    { title: '关系主体', cell: edge => nameOf(edge.fromNodeId) },
    { title: '关系类型', cell: edge => <ToneChip table={relationTypes} code={edge.relationType} /> },
    { title: '关联主体', cell: edge => nameOf(edge.toNodeId) },
    { title: '持股比例', cell: edge => percent(edge.ownershipRatio, '未记录') },
  ];
}

export const licenseColumns: Column<EnterpriseLicense>[] = [
  { title: '证照名称', cell: license => <b>{license.name}</b> },
  { title: '有效期', cell: license => (license.isLongTerm ? '长期有效' : license.validUntil || '未填写') },
  {
    title: '状态',
    // A licence without an end date also gets the valid chip, since isExpired needs a date to
    // compare.
    cell: license => (isExpired(license) ? <ToneChip label="已过期" /> : <ToneChip label="有效" />),
  },
];
