/*
 * Shows the contract ledger with its form, file upload and detail dialog. The chosen tab and
 * subject become filters of useLegalLedger, which calls loadContracts for rows and saveContract
 * when a status is changed from the table. LegalLedgerPage decides which dialog is open and calls
 * back here to draw it. The form turns a contract into form values, and on submit turns them back
 * into a payload built on the latest stored row. A file is uploaded when it is chosen, before the
 * form is saved, so the form tracks whether an upload is still running.
 */
import { useState } from 'react';
import type { LegalAttachment, LegalContract } from '../../../../common/api/legal';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import { DetailGrid, type FieldProps, readAllPages, readPage, ToneChip, useSave, useStoredRow } from '../../kit';
import {
  contractFields,
  contractProblems,
  contractStatuses,
  contractTabs,
  counterpartyOf,
  isExpiring,
  nextStatuses,
  toContractForm,
  toContractPayload,
  wholeContract,
} from './contractForm';
import { LegalAttachmentPreview } from './LegalAttachmentPreview';
import type { LegalPageProps } from './LegalComplianceApp';
import { LegalDetailDialog, LegalDetailSection } from './LegalDetail';
import { LegalDialog } from './LegalDialog';
import { LegalFileField } from './LegalFileFields';
import { LegalLedgerPage } from './LegalLedgerPage';
import { LegalRecognitionDialog } from './LegalRecognitionDialog';
import { statusColumn } from './legalColumns';
import { amountOf, dateOf } from './legalFormats';
import { type LegalSubjectContext, ownerOf, subjectChoices } from './legalSubjects';
import { readContract, saveContract } from './saveRecord';
import { useLegalLedger } from './useLegalLedger';
import { useLegalUpload } from './useLegalUpload';

/**
 * The ledger's filters together with its paging. Pages count from 1, which the slice in
 * loadContracts depends on.
 */
type Query = { archiveSubjectId: string; tab: string; keyword: string; page: number; pageSize: number };

/**
 * The tab is taken out of the query because it is not sent as it stands: it becomes a status, or
 * selects the separate path for expiring contracts. What remains in filters is the subject and the
 * keyword.
 */
async function loadContracts({ tab, page, pageSize, ...filters }: Query) {
  // For ordinary tabs the server does the filtering and paging. The tab 'all' is sent as an empty
  // status, and any other tab key is sent as the status itself.
  if (tab !== 'expiring')
    return readPage(await enterpriseApi.listLegalContracts({ ...filters, status: tab === 'all' ? '' : tab, page, pageSize }), 'data');
  // Expiry is decided here by isExpiring, not by the server, so every page has to be read first;
  // filtering a single page would give short pages and a wrong total. The inner page is the one
  // being fetched and hides the outer page, which is the one the user asked for.
  const all = await readAllPages(async page =>
    readPage(await enterpriseApi.listLegalContracts({ ...filters, page, pageSize: 100 }), 'data'),
  );
  // Soonest expiry comes first. The comparison is between the texts that dateOf returns, so the
  // order is by date only while that text puts the year first and pads its parts. filter has
  // already made a new array, so sort leaves all untouched.
  const expiring = all
    .filter(contract => isExpiring(contract))
    .sort((one, other) => dateOf(one.expiresAt).localeCompare(dateOf(other.expiresAt)));
  // Cuts out the requested page: with page 2 and pageSize 20 the slice runs from index 20 up to,
  // but not including, 40. A page past the end gives no items. The total counts expiring contracts
  // only, so the pager matches the filtered list.
  return { items: expiring.slice((page - 1) * pageSize, page * pageSize), total: expiring.length };
}

const statusChip = ({ status }: LegalContract) => <ToneChip table={contractStatuses} code={status} />;

export function LegalContractsPage({ session, subjects }: LegalPageProps) {
  // Doubles as the selected tab and a ledger filter, so switching tabs also changes what
  // loadContracts is asked for.
  const [tab, setTab] = useState('all');
  // The key 'legal-contracts' is also the one the form below passes to useSave; rename both
  // together.
  const records = useLegalLedger('legal-contracts', {
    filters: { archiveSubjectId: subjects.subjectId, tab, keyword: '' },
    load: loadContracts,
    status: { field: 'status', textOf: contractStatuses.label },
    read: readContract,
    // Sends the whole stored contract with one field changed. The status is written after the
    // spread so that it wins over the stored one.
    change: (contract, status, stored, call) => saveContract({ ...wholeContract(stored), status }, call, contract),
    remove: contract => enterpriseApi.deleteLegalContract(contract.id),
    failures: { load: '加载合同失败', change: '更新合同状态失败', remove: '删除合同失败' },
  });
  // The status column offers only what nextStatuses allows from the contract's current status, so
  // the menu differs from row to row. The expiry column is marked keptInSight on the expiring tab
  // alone, where it is the column the rows are sorted by.
  return (
    <LegalLedgerPage
      title="合同台账"
      subtitle="按草稿、审核、签署、履行和归档阶段管理合同"
      createText="新建合同"
      searchHint="搜索合同名称、编号或相对方"
      empty={{ title: '暂无合同记录', description: '通过“新建合同”开始管理企业合同。' }}
      tabs={contractTabs}
      tab={tab}
      onTab={setTab}
      subjects={subjects}
      records={records}
      name={{ title: '合同名称', of: contract => contract.contractName, note: contract => contract.description }}
      columns={[
        { title: '合同编号', dataIndex: 'contractNo' },
        { title: '合同类型', dataIndex: 'contractType' },
        { title: '合同相对方', cell: contract => counterpartyOf(contract.counterparty) },
        { title: '合同金额', align: 'right', cell: contract => amountOf(contract.amount, contract.currency) },
        { title: '有效期至', cell: contract => dateOf(contract.expiresAt), keptInSight: tab === 'expiring' },
        { title: '负责人', dataIndex: 'ownerName' },
        statusColumn(
          '状态',
          ({ status, contractName }) => ({
            value: status,
            label: contractStatuses.label(status),
            tone: contractStatuses.tone(status),
            next: nextStatuses(status),
            menuLabel: `变更合同状态：${contractName}`,
          }),
          records.changeStatus,
        ),
      ]}
      question={contract => `确认删除合同“${contract.contractName}”吗？`}
      form={(contract, onClose) => <LegalContractForm session={session} subjects={subjects} contract={contract} onClose={onClose} />}
      detail={(contract, onClose, onEdit) => <LegalContractDetail contract={contract} onClose={onClose} onEdit={() => onEdit(contract)} />}
      recognition={onClose => <LegalRecognitionDialog kind="contract" session={session} subjects={subjects} onClose={onClose} />}
    />
  );
}

/**
 * Serves both creating and editing: without a contract it starts a new one, and the titles follow
 * from that.
 */
function LegalContractForm({
  session,
  subjects,
  contract,
  onClose,
}: {
  session: EnterpriseSession;
  subjects: LegalSubjectContext;
  contract?: LegalContract;
  onClose(): void;
}) {
  // A new contract begins with nothing but its subject, taken from concreteId and not from the
  // subjectId that filters the list.
  const start = contract ?? { archiveSubjectId: subjects.concreteId };
  // On submit, latest.current is the base for the payload, so fields the form does not show come
  // from the newest row known. Where there is none, as for a new contract, start takes its place.
  const { latest, stored } = useStoredRow(contract, readContract, toContractForm);
  const save = useSave('legal-contracts', (payload: ReturnType<typeof toContractPayload>, call) => saveContract(payload, call, contract), {
    success: '合同已保存',
    failure: '保存合同失败',
    report: 'caller',
  });
  // Set by ContractFile through onBusyChange and passed to the dialog as waiting. The uploaded
  // file enters the form only when its upload ends, so a save before that would miss it.
  const [uploading, setUploading] = useState(false);
  return (
    <LegalDialog
      title={contract ? '编辑合同' : '新建合同'}
      subtitle={contract ? '修改合同资料；状态可在台账中快捷变更。' : '新合同默认保存为草稿，可在台账中推进状态。'}
      submitText="保存合同"
      start={toContractForm(start)}
      stored={stored}
      fields={contractFields(subjectChoices(subjects), contract, field => <ContractFile {...field} onBusyChange={setUploading} />)}
      problemsOf={contractProblems}
      waiting={uploading}
      onSubmit={form => save.run(toContractPayload(form, latest.current ?? start, ownerOf(session)))}
      onClose={onClose}
    />
  );
}

/** The main file of a contract, stored as soon as it is chosen. */
function ContractFile({ value, onChange, onBusyChange }: FieldProps<LegalAttachment | null> & { onBusyChange(busy: boolean): void }) {
  // The upload hands its result straight to onChange, making the stored attachment the field's
  // value. add takes a list, hence the array around the single file. Clearing sets the value to
  // null and makes no call to delete the stored file.
  const upload = useLegalUpload('legal-contracts', '上传合同文件失败', onChange, onBusyChange);
  return (
    <LegalFileField
      label="合同文件"
      required
      fileName={value?.name}
      uploading={upload.uploading}
      error={upload.error}
      onFile={file => void upload.add([file])}
      onClear={() => onChange(null)}
    />
  );
}

function LegalContractDetail({ contract, onClose, onEdit }: { contract: LegalContract; onClose(): void; onEdit(): void }) {
  const { fileUrl, fileName, attachments = [] } = contract;
  // A contract may carry its file as fileUrl and fileName instead of in attachments. With no
  // attachments and a fileUrl, a one-item list is built and the section counts 1; as soon as
  // attachments has entries, they alone are shown.
  const files = attachments.length === 0 && fileUrl ? [{ name: fileName || '合同文件', url: fileUrl }] : attachments;
  return (
    <LegalDetailDialog
      title={contract.contractName}
      subtitle="合同详情"
      chip={statusChip(contract)}
      note={`负责人：${contract.ownerName || '-'}`}
      editText="编辑合同"
      onEdit={onEdit}
      onClose={onClose}
    >
      <LegalDetailSection title="合同主体与识别信息" hint="合同归属、编号及类型">
        <DetailGrid
          values={[
            ['企业主体', contract.archiveSubjectName],
            ['合同编号', contract.contractNo],
            ['合同类型', contract.contractType],
            ['负责人', contract.ownerName],
          ]}
        />
      </LegalDetailSection>
      <LegalDetailSection title="交易与履约信息" hint="交易对手、金额与合同期限">
        <DetailGrid
          values={[
            ['合同相对方', counterpartyOf(contract.counterparty)],
            ['合同金额', amountOf(contract.amount, contract.currency)],
            ['有效期至', dateOf(contract.expiresAt)],
            ['情况说明', contract.description, true],
          ]}
        />
      </LegalDetailSection>
      <LegalDetailSection title="合同文件" hint={`${files.length} 个附件`}>
        <LegalAttachmentPreview files={files} detail />
      </LegalDetailSection>
    </LegalDetailDialog>
  );
}
