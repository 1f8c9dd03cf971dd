/*
 * Lists the business partners with a search and a type filter, and opens a dialog to add or edit
 * one. Both filters go to the server with the query, and the ledger keeps the rows that come back.
 * The editing state opens the dialog; saving and deleting then run through the shared archive
 * parts by way of the archive object.
 */
import { useState } from 'react';
import { type FinancePartner, financeApi, readFinanceList } from '../../../api';
import { ChoiceFilter, type Column, useLedger } from '../../../kit';
import { FinanceTable } from '../FinanceTable';
import { FormInput, FormSelect } from '../FormModal';
import { type Archive, ArchiveDialog, ArchiveToolbar, type Editing, emptyArchive, useRowCommands } from './archiveParts';
import { PARTNER_TYPES } from './archiveTables';

const archive: Archive = {
  name: 'partners',
  create: (values, key) => financeApi.createPartner(values, key),
  update: (id, values) => financeApi.updatePartner(id, values),
  list: query => financeApi.listPartners(query),
  remove: id => financeApi.deletePartner(id),
};

/**
 * The key bankName carries the title 账户名称 here, while AccountPage shows the same key as 开户行. The
 * dialog below uses these same titles, so change both together.
 */
const columns: Column<FinancePartner>[] = [
  { title: '名称', dataIndex: 'name' },
  { title: '税号', dataIndex: 'taxNo' },
  { title: '账户名称', dataIndex: 'bankName' },
  { title: '账户号', dataIndex: 'bankAccount' },
  { title: '类型', cell: partner => PARTNER_TYPES.label(partner.type) },
];

/**
 * The empty value stands for no type filter and equals the ledger's starting value, so 全部类型 is
 * selected at first. ChoiceFilter gets it as an ordinary option, where FilterSelect on the other
 * pages takes a separate text.
 */
const typeChoices = [{ value: '', label: '全部类型' }, ...PARTNER_TYPES.options];

export function PartnerPage() {
  const ledger = useLedger(
    archive.name,
    query => financeApi.listPartners(query).then(readFinanceList),
    { search: '', type: '' },
    { failure: 'notice' },
  );
  // A row passed in by the edit command has an id and is updated; the empty object from onAdd has
  // none and is created.
  const [editing, edit] = useState<Editing>();
  const commands = useRowCommands(archive, edit);
  const { search, type } = ledger.filters;
  const actions = { search, onSearch: (search: string) => ledger.filter({ search }), onAdd: () => edit({}) };
  return (
    <>
      <FinanceTable<FinancePartner>
        label="往来企业"
        ledger={ledger}
        columns={columns}
        commands={commands}
        empty={emptyArchive('往来企业', '客户和供应商都在这里管理。记账时直接手输一个新名字，系统也会自动建好档案。', actions)}
        toolbar={
          <ArchiveToolbar {...actions} placeholder="搜索名称 / 税号 / 账户名称 / 账户号" width={320} add="新增单位">
            <ChoiceFilter label="类型" width={160} value={type} options={typeChoices} onChange={type => ledger.filter({ type })} />
          </ArchiveToolbar>
        }
      />
      {editing && (
        <ArchiveDialog
          archive={archive}
          title={editing.id === undefined ? '新增单位' : '编辑单位'}
          start={editing}
          onClose={() => edit(undefined)}
        >
          <FormInput label="名称" name="name" required />
          <FormInput label="税号" name="taxNo" />
          <FormInput label="账户名称" name="bankName" />
          <FormInput label="账户号" name="bankAccount" />
          <FormSelect label="类型" name="type" required options={PARTNER_TYPES.options} />
        </ArchiveDialog>
      )}
    </>
  );
}
