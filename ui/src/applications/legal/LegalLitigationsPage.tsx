/*
 * Shows the litigation ledger with its form and a detail dialog that includes the follow-ups. The
 * tab and subject filter the rows in useLegalLedger, and LegalLedgerPage opens the dialogs drawn
 * here. The detail starts from the listed row, fetches the full case by its id and switches to it
 * once it arrives; a failed fetch is reported to the page's error alert through records.setError.
 * Editing from the detail passes on whichever version is displayed at that moment.
 */
import { useEffect, useState } from 'react';
import type { LegalLitigation, LegalLitigationFollowup } from '../../../../common/api/legal';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import {
  Box,
  DetailGrid,
  failingWith,
  fontSizes,
  readPage,
  ToneChip,
  uiColors,
  useLatest,
  useRecord,
  useSave,
  useStoredRow,
} from '../../kit';
import { LegalAttachmentPreview } from './LegalAttachmentPreview';
import type { LegalPageProps } from './LegalComplianceApp';
import { LegalDetailDialog, LegalDetailSection } from './LegalDetail';
import { LegalDialog } from './LegalDialog';
import { LegalLedgerPage } from './LegalLedgerPage';
import { LegalRecognitionDialog } from './LegalRecognitionDialog';
import { statusColumn } from './legalColumns';
import { momentOf, textOf } from './legalFormats';
import { type LegalSubjectContext, ownerOf, subjectChoices } from './legalSubjects';
import {
  caseNameOf,
  litigationFields,
  litigationProblems,
  litigationStatuses,
  litigationTabs,
  toLitigationForm,
  toLitigationPayload,
  wholeCase,
} from './litigationForm';
import { readLitigation, saveLitigation } from './saveRecord';
import { useLegalLedger } from './useLegalLedger';

export function LegalLitigationsPage({ session, subjects }: LegalPageProps) {
  const [tab, setTab] = useState('all');
  // The tab is translated to a status here, with 'all' as the empty one, so the query can go to
  // the API unchanged. The form's useSave names the same 'legal-litigations' key.
  const records = useLegalLedger('legal-litigations', {
    filters: { archiveSubjectId: subjects.subjectId, status: tab === 'all' ? '' : tab, keyword: '' },
    load: async query => readPage(await enterpriseApi.listLegalLitigations(query), 'data'),
    status: { field: 'status' },
    read: readLitigation,
    async change(litigation, status, stored, call) {
      // Saves the full stored case with only the status replaced, which is why status follows the
      // spread.
      const record = await saveLitigation({ ...wholeCase(stored), status }, call, litigation);
      // The saved record overrides the row, but the follow-up count and list are put back from the
      // row, because a status change does not touch them. A row with a count of 3 still shows 3
      // when the saved record has no count; without the last two entries, a value in that record
      // would take over.
      return { ...litigation, ...record, followupCount: litigation.followupCount, followups: litigation.followups };
    },
    remove: litigation => enterpriseApi.deleteLegalLitigation(litigation.id),
    failures: { load: '加载诉讼案件失败', change: '更新案件状态失败', remove: '删除案件失败' },
  });
  // The follow-up column takes followupCount first, then the length of followups, then 0. Because
  // ?? skips only null and undefined, a count of 0 is shown as it is. The status menu offers all
  // statuses, whatever the current one is.
  return (
    <LegalLedgerPage
      title="诉讼台账"
      subtitle="按案件维度沉淀进展、责任人、回款和资料"
      createText="新增诉讼"
      searchHint="搜索案件编号、原告、被告或进展"
      empty={{ title: '暂无诉讼案件', description: '新增案件后，可持续记录案件进展和全部资料。' }}
      tabs={litigationTabs}
      tab={tab}
      onTab={setTab}
      subjects={subjects}
      records={records}
      name={{ title: '案件编号', of: caseNameOf }}
      columns={[
        { title: '企业主体', dataIndex: 'archiveSubjectName' },
        { title: '原告', cell: ({ details }) => textOf(details?.plaintiff) },
        { title: '被告', cell: ({ details }) => textOf(details?.defendant) },
        statusColumn(
          '状态',
          litigation => ({
            value: litigation.status,
            label: litigationStatuses.label(litigation.status),
            tone: litigationStatuses.tone(litigation.status),
            next: litigationStatuses.options,
            menuLabel: `变更案件状态：${caseNameOf(litigation)}`,
          }),
          records.changeStatus,
        ),
        { title: '最新进展', cell: ({ details }) => textOf(details?.latestProgress) },
        { title: '代理律师/律所', cell: ({ details }) => textOf(details?.attorney) },
        { title: '跟进记录', cell: ({ followupCount, followups }) => `${followupCount ?? followups?.length ?? 0} 条` },
      ]}
      question={litigation => `确认删除案件“${caseNameOf(litigation)}”吗？`}
      form={(litigation, onClose) => (
        <LegalLitigationForm session={session} subjects={subjects} litigation={litigation} onClose={onClose} />
      )}
      detail={(litigation, onClose, onEdit) => (
        <LegalLitigationDetail litigation={litigation} onClose={onClose} onEdit={onEdit} onError={records.setError} />
      )}
      recognition={onClose => <LegalRecognitionDialog kind="litigation" session={session} subjects={subjects} onClose={onClose} />}
    />
  );
}

/**
 * Used for new cases and for editing; a missing litigation means a new one.
 */
function LegalLitigationForm({
  session,
  subjects,
  litigation,
  onClose,
}: {
  session: EnterpriseSession;
  subjects: LegalSubjectContext;
  litigation?: LegalLitigation;
  onClose(): void;
}) {
  // A new case starts with its subject only, taken from concreteId.
  const start = litigation ?? { archiveSubjectId: subjects.concreteId };
  // latest.current supplies the newest row known for the payload at submit time, so that values
  // not shown in the form are taken from there; start stands in when there is no such row.
  const { latest, stored } = useStoredRow(litigation, readLitigation, toLitigationForm);
  const save = useSave(
    'legal-litigations',
    (payload: ReturnType<typeof toLitigationPayload>, call) => saveLitigation(payload, call, litigation),
    { success: '案件已保存', failure: '保存案件失败', report: 'caller' },
  );
  // No waiting flag is passed, since this form tracks no upload of its own. onSubmit returns the
  // result of save.run to the dialog.
  return (
    <LegalDialog
      title={litigation ? '编辑诉讼案件' : '新增诉讼案件'}
      subtitle="先录入核心案件信息，后续可在详情中持续补充跟进资料。"
      submitText="保存案件"
      start={toLitigationForm(start)}
      stored={stored}
      fields={litigationFields(subjectChoices(subjects), litigation)}
      problemsOf={litigationProblems}
      onSubmit={form => save.run(toLitigationPayload(form, latest.current ?? start, ownerOf(session)))}
      onClose={onClose}
    />
  );
}

/** Shows the list's data at once; the follow-ups appear when the full case has loaded. */
function LegalLitigationDetail({
  litigation: row,
  onClose,
  onEdit,
  onError,
}: {
  litigation: LegalLitigation;
  onClose(): void;
  onEdit(litigation: LegalLitigation): void;
  onError(error: string): void;
}) {
  // Keyed by the case id, so another case gets its own request. The API wraps the case in an
  // answer, from which only record is kept; failingWith supplies the message for a failed request.
  const { value, error } = useRecord('legal-litigation', row.id, id =>
    enterpriseApi.getLegalLitigation(id).then(answer => answer.record, failingWith('加载案件详情失败')),
  );
  // Keeps the current onError within reach without making it a dependency of the effect. Otherwise
  // a callback that changes with each render could report the same error again and again, as
  // reporting itself makes the page render.
  const reportError = useLatest(onError);
  // Reporting belongs in an effect because it sets state in the parent, which must not happen
  // while this component renders. The dialog stays open and goes on showing the row's data.
  useEffect(() => {
    if (error) reportError.current(error);
  }, [error, reportError]);

  // The listed row fills the dialog until the full case is there, and remains if loading fails.
  const litigation = value ?? row;
  // The defaults let the sections below read a case that lacks these parts: details becomes an
  // empty object, so details.plaintiff is undefined instead of throwing, and the two lists count
  // as 0.
  const { details = {}, attachments = [], followups = [] } = litigation;
  return (
    <LegalDetailDialog
      title={caseNameOf(litigation)}
      subtitle="诉讼案件详情"
      chip={<ToneChip table={litigationStatuses} code={litigation.status} />}
      note={litigation.archiveSubjectName || '-'}
      editText="编辑案件"
      onEdit={() => onEdit(litigation)}
      onClose={onClose}
    >
      <LegalDetailSection title="案件主体与当事人" hint="案件编号、归属主体及诉讼双方">
        <DetailGrid
          values={[
            ['企业主体', litigation.archiveSubjectName],
            ['案件编号', litigation.caseNumber],
            ['原告', textOf(details.plaintiff)],
            ['被告', textOf(details.defendant)],
          ]}
        />
      </LegalDetailSection>
      <LegalDetailSection title="案件进展与执行" hint="当前节点、代理情况及费用回款">
        <DetailGrid
          values={[
            ['最新进展', textOf(details.latestProgress), true],
            ['代理律师/律所', textOf(details.attorney)],
            ['回款情况', textOf(details.collectionStatus)],
            ['律师费及支付情况', textOf(details.attorneyFeeStatus), true],
          ]}
        />
      </LegalDetailSection>
      <LegalDetailSection title="案件材料" hint={`${attachments.length} 个附件`}>
        <LegalAttachmentPreview files={attachments} detail />
      </LegalDetailSection>
      <LegalDetailSection title="跟进记录" hint={`${followups.length} 条记录`}>
        <Followups followups={followups} />
      </LegalDetailSection>
    </LegalDetailDialog>
  );
}

/**
 * Draws the follow-ups in the order received, without sorting them.
 */
function Followups({ followups }: { followups: LegalLitigationFollowup[] }) {
  // Spacing shared by the empty box and the list items, so that both line up.
  const frame = { px: 1.5, py: 1.25, borderRadius: '8px' };
  // Returns early with a dashed box, as an empty list would leave only a bare border.
  if (followups.length === 0)
    return <Box sx={{ ...frame, border: `1px dashed ${uiColors.border}`, color: uiColors.subtle }}>暂无跟进记录</Box>;
  // pre-wrap keeps the line breaks typed into a follow-up, and overflowWrap breaks long words that
  // would leave the box. The '& + li' rule separates neighbouring items, so the first has no line
  // above it. Each id serves as the React key and must be unique within the case.
  return (
    <Box component="ul" sx={{ m: 0, p: 0, listStyle: 'none', border: `1px solid ${uiColors.border}`, borderRadius: '8px' }}>
      {followups.map(({ id, content, createdByName, followedAt }) => (
        <Box component="li" key={id} sx={{ ...frame, '& + li': { borderTop: `1px solid ${uiColors.border}`, borderRadius: 0 } }}>
          <Box sx={{ overflowWrap: 'anywhere', whiteSpace: 'pre-wrap' }}>{content}</Box>
          <Box sx={{ mt: 0.25, fontSize: fontSizes.caption, color: uiColors.subtle }}>
            {createdByName} · {momentOf(followedAt)}
          </Box>
        </Box>
      ))}
    </Box>
  );
}
