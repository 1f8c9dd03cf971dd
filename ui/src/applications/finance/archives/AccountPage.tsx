/*
 * Lists the bank accounts with a search and a type filter, and opens a dialog to add or edit one.
 * The ledger holds rows and filters, and a single editing state decides whether the dialog is
 * shown and for which record. Saving and deleting run through the shared archive parts, which
 * reach the API by way of the archive object. Companies are loaded separately, to name the owner
 * in each row and to offer choices in the form.
 */
import { useState } from 'react';
import { type ArchiveQuery, type FinanceAccount, financeApi, readFinanceList } from '../../../api';
import { type Column, useLedger } from '../../../kit';
import { FilterSelect } from '../FilterSelect';
import { FinanceTable } from '../FinanceTable';
import { FormCreatableSelect, FormInput, FormSelect } from '../FormModal';
import { byId, companyChoices, creating, useAllCompanies } from '../financeData';
import { useArchiveQuickCreate } from '../useArchiveQuickCreate';
import { type Archive, ArchiveDialog, ArchiveToolbar, type Editing, emptyArchive, useRowCommands } from './archiveParts';
import { ACCOUNT_CURRENCIES, ACCOUNT_TYPES, BANK_CHANNELS } from './archiveTables';

const archive: Archive = {
  name: 'accounts',
  create: (values, key) => financeApi.createAccount(values, key),
  update: (id, values) => financeApi.updateAccount(id, values),
  list: query => financeApi.listAccounts(query),
  remove: id => financeApi.deleteAccount(id),
};

/**
 * The second argument of then handles a failed request but not an error thrown by readFinanceList,
 * which passes through unchanged. The original error stays available as the cause.
 */
const load = (query: ArchiveQuery) =>
  financeApi.listAccounts(query).then(readFinanceList, cause => {
    throw new Error('账户加载失败，请重试。', { cause });
  });

export function AccountPage() {
  // Empty strings are the unfiltered state of both filters.
  const ledger = useLedger(archive.name, load, { search: '', type: '' }, { failure: 'notice', retryText: '重试' });
  const companies = useAllCompanies();
  const { createCompany } = useArchiveQuickCreate();
  // Undefined means no dialog, a value without an id means a new account, and a value with an id
  // means editing that row.
  const [editing, edit] = useState<Editing>();
  const commands = useRowCommands(archive, edit);
  const { search, type } = ledger.filters;
  // Shared by the toolbar and the empty state, so both search and add in the same way. A new
  // account starts as a CNY account of type bank.
  const actions = { search, onSearch: (search: string) => ledger.filter({ search }), onAdd: () => edit({ currency: 'CNY', type: 'bank' }) };

  // Built inside the component because the company cell needs the loaded companies. The company id
  // is turned into a number since the comparison is strict: a companyId of "7" finds the company
  // with id 7. Without a match the cell gets undefined.
  const columns: Column<FinanceAccount>[] = [
    { title: '账户名称', dataIndex: 'name' },
    { title: '账户类型', cell: account => ACCOUNT_TYPES.label(account.type) },
    { title: '开户行', dataIndex: 'bankName' },
    { title: '账号', dataIndex: 'accountNo' },
    { title: '所属公司', cell: account => companies.find(({ id }) => id === Number(account.companyId))?.name },
    { title: '币种', dataIndex: 'currency' },
    { title: '备注', dataIndex: 'remark' },
  ];
  // Choosing a bank channel in the form stores its key as bankType and also writes its label into
  // bankName, the field the 开户行 column reads. Setting just one of them would let the list and the
  // form disagree.
  return (
    <>
      <FinanceTable<FinanceAccount>
        label="银行账户"
        scroll={{ x: 1180 }}
        ledger={ledger}
        columns={columns}
        commands={commands}
        empty={emptyArchive(
          '银行账户',
          '银行账户决定每笔账走哪个账户。企业注册时会默认创建一条，现金、微信、支付宝也建议各建一条。',
          actions,
        )}
        toolbar={
          <ArchiveToolbar {...actions} placeholder="搜索名称 / 账号" add="新增账户">
            <FilterSelect all="全部类型" value={type} options={ACCOUNT_TYPES.options} onChange={type => ledger.filter({ type })} />
          </ArchiveToolbar>
        }
      />
      {editing && (
        <ArchiveDialog
          archive={archive}
          title={editing.id === undefined ? '新增账户' : '编辑账户'}
          start={editing}
          onClose={() => edit(undefined)}
        >
          <FormInput label="账户名称" name="name" required />
          <FormSelect label="账户类型" name="type" required options={ACCOUNT_TYPES.options} />
          <FormSelect
            label="开户行"
            name="bankType"
            placeholder="请选择开户行/渠道"
            options={BANK_CHANNELS.options}
            onValueChange={(channel, setField) => setField('bankName', BANK_CHANNELS.label(channel))}
          />
          <FormInput label="账号" name="accountNo" />
          <FormCreatableSelect
            label="所属公司"
            name="companyId"
            options={companyChoices(companies)}
            onCreate={creating(createCompany, byId)}
          />
          <FormSelect label="币种" name="currency" options={ACCOUNT_CURRENCIES.options} />
          <FormInput label="备注" name="remark" />
        </ArchiveDialog>
      )}
    </>
  );
}
