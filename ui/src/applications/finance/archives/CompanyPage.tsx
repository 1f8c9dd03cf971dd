/*
 * Shows the companies as a tree with search and type filter, and adds, edits or deletes them.
 * Unlike the other archive lists, it loads all companies at once and filters them in the browser,
 * because a match deep in the tree needs its ancestors to be shown. The flat rows stay in the
 * ledger; the table gets a tree built from them on each render, and the dialog gets the flat rows
 * to choose a parent from.
 */
import { useState } from 'react';
import { type FinanceCompany, financeApi } from '../../../api';
import {
  buildArchiveTree,
  type Column,
  filterArchiveTreeWithAncestors,
  flattenArchiveTree,
  Typography,
  useLedger,
  withoutBranch,
} from '../../../kit';
import { FilterSelect } from '../FilterSelect';
import { FinanceTable } from '../FinanceTable';
import { FormCreatableSelect, FormInput, FormSelect } from '../FormModal';
import { creating, readCompanies } from '../financeData';
import { useArchiveQuickCreate } from '../useArchiveQuickCreate';
import { type Archive, ArchiveDialog, ArchiveToolbar, type Editing, emptyArchive, useRowCommands } from './archiveParts';
import { COMPANY_TYPES } from './archiveTables';

const archive: Archive = {
  name: 'companies',
  create: (values, key) => financeApi.createCompany(values, key),
  update: (id, values) => financeApi.updateCompany(id, values),
  list: query => financeApi.listCompanies(query),
  remove: id => financeApi.deleteCompany(id),
};

/**
 * Drives both the table columns and the inputs of the dialog, in this order. A key must be the
 * field name of the company, since it is used as dataIndex and as input name.
 */
const plainFields = {
  unifiedSocialCreditCode: '统一社会信用代码',
  taxNo: '税号',
  contact: '联系人',
  phone: '电话',
  address: '地址',
  remark: '备注',
};

const columns: Column<FinanceCompany>[] = [
  { title: '公司名称', dataIndex: 'name' },
  { title: '公司类型', cell: company => COMPANY_TYPES.label(company.type) },
  ...Object.entries(plainFields).map(([key, title]) => ({ title, dataIndex: key as keyof typeof plainFields })),
];

/**
 * The value is the code, not the id, because parentCode links companies by code.
 */
const byCode = ({ code, name }: FinanceCompany) => ({ value: code, label: name });

/** All companies as one tree; a search also keeps the ancestors of each match. */
export function CompanyPage() {
  // The loader ignores the query, and local accepts each row, so the ledger filters nothing
  // itself; its filters are merely the state that fits reads. The huge page size keeps all rows on
  // one page: cut into pages, a child could lose its parent.
  const ledger = useLedger(
    archive.name,
    async () => ({ items: await readCompanies() }),
    { search: '', type: '' },
    { local: () => true, pageSize: Number.MAX_SAFE_INTEGER, failure: 'notice' },
  );
  const [editing, edit] = useState<Editing>();
  const commands = useRowCommands(archive, edit);
  const { search, type } = ledger.filters;
  // An empty type or an empty search lets each company pass. Missing fields become empty text in
  // join, so they cause no error. Case is ignored: "ab" finds a tax number containing "AB". The
  // code is searched too, although it has no column.
  const fits = (company: FinanceCompany) =>
    (!type || company.type === type) && [company.name, company.taxNo, company.code].join(' ').toLowerCase().includes(search.toLowerCase());
  // Filtering runs on the flat rows first, where ancestors can be found by code, and the tree is
  // built from what is left.
  const tree = buildArchiveTree(filterArchiveTreeWithAncestors(ledger.rows, fits));
  const actions = { search, onSearch: (search: string) => ledger.filter({ search }), onAdd: () => edit({}) };

  return (
    <>
      <FinanceTable<FinanceCompany>
        treeData
        label="公司主体"
        ledger={{ ...ledger, rows: tree }}
        pager="pages"
        columns={columns}
        commands={company => [{ label: '加子公司', onClick: () => edit({ parentCode: company.code }) }, ...commands(company)]}
        empty={emptyArchive('公司主体', '公司主体是记账的归属主体。企业注册时会默认创建一条，有多个主体时在这里继续添加。', actions)}
        toolbar={
          <ArchiveToolbar {...actions} placeholder="搜索名称 / 税号" add="新增公司">
            <FilterSelect all="全部类型" value={type} options={COMPANY_TYPES.options} onChange={type => ledger.filter({ type })} />
          </ArchiveToolbar>
        }
      />
      {tree.length > 0 && (
        <Typography component="p" variant="caption" color="textSecondary" sx={{ mt: 1.5, textAlign: 'right' }}>
          共 {tree.length} 条
        </Typography>
      )}
      {editing && <CompanyDialog start={editing} companies={ledger.rows} onClose={() => edit(undefined)} />}
    </>
  );
}

/**
 * The companies come from the unfiltered ledger rows, so a search on the page does not narrow the
 * choice of parents.
 */
function CompanyDialog({ start, companies, onClose }: { start: Editing; companies: FinanceCompany[]; onClose(): void }) {
  const { createCompany } = useArchiveQuickCreate();
  const isNew = start.id === undefined;
  // An existing company may not be placed under itself or one of its descendants, so its branch is
  // taken out of the choices. If A has a child B, editing A offers neither.
  const parents = isNew
    ? companies
    : withoutBranch(
        companies,
        String(start.code),
        company => company.code,
        company => company.parentCode,
      );
  const newTitle = start.parentCode ? '新增子公司' : '新增公司';
  // Each parent option keeps its company fields, which flattening needs for the hierarchy, and
  // gains a value and a label from byCode. A company created from within the select goes through
  // the same byCode, so its value is a code as well.
  return (
    <ArchiveDialog archive={archive} title={isNew ? newTitle : '编辑公司'} start={start} onClose={onClose}>
      <FormInput label="公司名称" name="name" required />
      <FormCreatableSelect
        label="上级公司"
        name="parentCode"
        options={flattenArchiveTree(parents.map(company => ({ ...company, ...byCode(company) })))}
        onCreate={creating(createCompany, byCode)}
      />
      <FormSelect label="公司类型" name="type" required options={COMPANY_TYPES.options} />
      {Object.entries(plainFields).map(([name, label]) => (
        <FormInput key={name} label={label} name={name} />
      ))}
    </ArchiveDialog>
  );
}
