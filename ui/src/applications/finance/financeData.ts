import {
  type AccountSubject,
  type ArchiveQuery,
  bookkeepingApi,
  type FinanceCompany,
  type FinanceEnvelope,
  financeApi,
  readFinanceList,
} from '../../api';
import { type Choice, flattenArchiveTree, type Outcome, readAllPages, type SaveCall, toast, useRecord, useSave } from '../../kit';
import { noOptions } from './bookkeeping';

/** The query name of all data derived from entries; booking or deleting an entry reloads all of it. */
export const books = 'bookkeeping-entries';

/** Every record of an archive, however many there are. */
const readArchive = <Row>(list: (query: ArchiveQuery) => Promise<FinanceEnvelope<Row[]>>) =>
  readAllPages(async page => readFinanceList(await list({ page, pageSize: 500 })));

export const readCompanies = () => readArchive(financeApi.listCompanies);

// Options and names. If they fail to load they are empty, and the page still works.
export const useAllCompanies = () => useRecord('companies', 'all', readCompanies).value ?? [];
export const useAllAccounts = () => useRecord('accounts', 'all', () => readArchive(financeApi.listAccounts)).value ?? [];
export const useAllSubjects = () => useRecord('account-subjects', 'all', () => readArchive(financeApi.listSubjects)).value ?? [];
export const useAllPartners = () => useRecord('partners', 'all', () => readArchive(financeApi.listPartners)).value ?? [];
export const useBookkeepingOptions = () => ({
  ...noOptions,
  ...useRecord('bookkeeping-options', 'all', () => bookkeepingApi.getOptions()).value,
});

export const byId = ({ id, name }: { id: number; name: string }): Choice => ({ value: String(id), label: name });
export const byName = ({ name }: { name: string }): Choice => ({ value: name, label: name });
export const companyChoices = (companies: FinanceCompany[]): Choice[] =>
  flattenArchiveTree(companies.map(company => ({ ...company, ...byId(company) })));
export const subjectChoices = (subjects: AccountSubject[]): Choice[] =>
  flattenArchiveTree(subjects.map(subject => ({ ...subject, value: subject.code, label: `${subject.code} ${subject.name}`.trim() })));

/** Adapts a quick-create function to the `onCreate` of a select. */
export const creating =
  <Made>(create: (name: string) => Promise<Made | undefined>, toChoice: (made: Made) => Choice) =>
  async (name: string) => {
    const made = await create(name);
    return made && toChoice(made);
  };

export type FormValues = Record<string, unknown>;

/** The `onOk` of a `FormModal`, which reports a failure itself. */
export const useFormSave = (
  refreshes: string | string[],
  work: (values: FormValues, call: SaveCall) => Promise<unknown>,
  success: string,
) => useSave(refreshes, work, { success, failure: '操作失败', report: 'caller' }).run;

/** A deletion with confirmation. A failure is shown in the confirmation and in a toast. */
export function useDeletion<Row>(refreshes: string | string[], remove: (row: Row) => Promise<unknown>) {
  const save = useSave(refreshes, remove, { success: '删除成功', failure: '删除失败', report: 'caller' });
  return {
    busy: save.busy,
    async run(row: Row): Promise<Outcome> {
      const outcome = await save.run(row);
      if (!outcome.ok) toast.error(outcome.error);
      return outcome;
    },
  };
}
