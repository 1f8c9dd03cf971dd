import { type FinanceAccount, type FinanceCompany, type FinancePartner, financeClient } from '../../api';
import { useSave } from '../../kit';

/** The query names of all lists that show the archive's records. */
const lists = ['companies', 'accounts', 'partners', 'bookkeeping-options'];

function useQuickCreate<Made extends { id: number; name: string }>(path: string, what: string, fixed: object) {
  const save = useSave(
    lists,
    async (name: string, { requestKey }): Promise<Made> => {
      const envelope = await financeClient.post<Made>(path, { name: name.trim(), ...fixed }, { 'Idempotency-Key': String(requestKey) });
      return envelope.data ?? (envelope as unknown as Made);
    },
    { success: (made, name) => `已新建${what}「${made.name || name}」`, failure: '新建失败' },
  );
  return async (name: string): Promise<Made | undefined> => {
    const outcome = await save.run(name);
    return outcome.ok ? outcome.value : undefined;
  };
}

/** Creates an archive record from a typed name. On failure it shows the error and returns nothing. */
export function useArchiveQuickCreate() {
  return {
    createCompany: useQuickCreate<FinanceCompany>('/companies', '公司主体', { type: 'company' }),
    createAccount: useQuickCreate<FinanceAccount>('/accounts', '银行账户', { type: 'bank', currency: 'CNY' }),
    createPartner: useQuickCreate<FinancePartner>('/partners', '往来企业', { type: 'customer' }),
  };
}
