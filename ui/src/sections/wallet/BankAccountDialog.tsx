/*
 * Adds a bank account to the wallet through a form whose list of banks depends on the chosen
 * account type. The dialog rebuilds its fields with the current type, and `BankSelect` loads the
 * banks for it. On submit the form is checked, turned into a payload and sent.
 */
import { type BankAccountForm, walletApi } from '../../api/wallet';
import { Box, DefinedFields, type FieldDefinition, type FieldProps, FormDialog, SearchSelect, useRecord, useSave } from '../../kit';
import { BankLogo } from './BankLogo';
import { accountTypes, emptyBankAccountForm, problemsOf, toPayload, walletData } from './bankAccountForm';

/**
 * Changing the type clears the chosen bank, which might not be offered for the new type.
 */
const fieldsFor = (accountType: string): FieldDefinition<BankAccountForm>[] => [
  { key: 'accountType', label: '银行卡类型', required: true, type: 'select', options: accountTypes, also: () => ({ supportedBankId: '' }) },
  { key: 'supportedBankId', label: '开户银行', required: true, control: field => <BankSelect {...field} accountType={accountType} /> },
  { key: 'accountHolder', label: '开户名', required: true },
  { key: 'bankBranch', label: '开户支行', required: true },
  { key: 'cardNumber', label: '银行卡号', required: true, hint: '10 至 30 位数字，不含空格' },
];

export function BankAccountDialog({ onClose }: { onClose(): void }) {
  const save = useSave(walletData, (form: BankAccountForm, call) => walletApi.createBankAccount(toPayload(form), call.requestKey), {
    success: '银行卡已添加',
    failure: '保存失败',
  });
  return (
    <FormDialog
      title="添加银行卡"
      start={emptyBankAccountForm}
      problemsOf={problemsOf}
      problemsAs="toast"
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => <DefinedFields form={form} fields={fieldsFor(form.values.accountType)} />}
    </FormDialog>
  );
}

/**
 * Until a type is chosen, the record's key is undefined and the select is disabled, with a hint to
 * pick the type first.
 */
function BankSelect({ accountType, ...field }: FieldProps<string> & { accountType: string }) {
  const supported = useRecord('wallet-banks', accountType || undefined, type => walletApi.getSupportedBanks(type), {
    failureText: '银行列表加载失败',
  });
  // Empty while loading or after a failure. The options are made from this same list, which is why
  // the logo's lookup by id can count on a match.
  const banks = supported.value?.banks ?? [];
  return (
    <SearchSelect
      {...field}
      disabled={field.disabled || !accountType}
      placeholder={accountType ? '请选择或搜索' : '请先选择银行卡类型'}
      options={banks.map(bank => ({ value: bank.id, label: bank.bankName }))}
      contentOf={({ value, label }) => (
        <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 200 }}>
          <BankLogo bank={banks.find(bank => bank.id === value)!} />
          {label}
        </Box>
      )}
    />
  );
}
