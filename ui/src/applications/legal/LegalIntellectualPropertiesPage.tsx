import { useEffect, useRef, useState } from 'react';
import { type LegalAttachment, type LegalIntellectualProperty, legalPropertyStatuses } from '../../../../common/api/legal';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import { ChoiceFilter, DetailGrid, type FieldProps, readPage, ToneChip, useRecord, useSave, useStoredRow } from '../../kit';
import { LegalAttachmentPreview } from './LegalAttachmentPreview';
import type { LegalPageProps } from './LegalComplianceApp';
import { LegalDetailDialog, LegalDetailSection } from './LegalDetail';
import { LegalDialog } from './LegalDialog';
import { LegalAttachmentsField, maxAttachments } from './LegalFileFields';
import { LegalLedgerPage } from './LegalLedgerPage';
import { LegalRecognitionDialog } from './LegalRecognitionDialog';
import { statusColumn } from './legalColumns';
import { dateOf } from './legalFormats';
import { entityNameOf, type LegalSubjectContext, ownerOf, subjectChoices } from './legalSubjects';
import {
  categoriesOf,
  nameLabelOf,
  propertyFields,
  propertyProblems,
  propertyStatuses,
  propertyTypes,
  textChoices,
  toPropertyForm,
  toPropertyPayload,
  usageGoodsOf,
  wholeProperty,
} from './propertyForm';
import { readProperty, saveProperty } from './saveRecord';
import { TrademarkClassPicker } from './TrademarkClassPicker';
import { useLegalLedger } from './useLegalLedger';
import { useLegalUpload } from './useLegalUpload';

/**
 * The tabs are the property types themselves. There is no tab for all types, so the list and the
 * create button always refer to one type.
 */
const tabs = propertyTypes.options.map(({ value, label }) => ({ key: value, label }));

export function LegalIntellectualPropertiesPage({ session, subjects }: LegalPageProps) {
  const [type, setType] = useState('TRADEMARK');
  const [status, setStatus] = useState('');
  const { subjectId } = subjects;
  // The status filter's values depend on the property type and the subject, so it is reset when they change.
  const place = `${type} ${subjectId}`;
  // Remembers the place that the current status filter belongs to. Setting state during rendering
  // makes React render again before it draws the children, so they do not appear with the old
  // status, as they could with an effect. The comparison is essential: without it each render
  // would cause another. Example: going from "TRADEMARK s1" to "TRADEMARK s2" stores the new place
  // and empties the status.
  const [filteredPlace, setFilteredPlace] = useState(place);
  if (filteredPlace !== place) {
    setFilteredPlace(place);
    setStatus('');
  }

  const records = useLegalLedger('legal-properties', {
    filters: { archiveSubjectId: subjectId, type, status, keyword: '' },
    // The filter names match what the API takes, so the query is passed on as it is.
    load: async query => readPage(await enterpriseApi.listLegalIntellectualProperties(query), 'data'),
    status: { field: 'legalStatus' },
    read: readProperty,
    // Writes the whole stored record back with legalStatus placed last, so that the new value
    // replaces the stored one.
    change: (property, legalStatus, stored, call) => saveProperty({ ...wholeProperty(stored), legalStatus }, call, property),
    remove: property => enterpriseApi.deleteLegalIntellectualProperty(property.id),
    failures: { load: '加载产权台账失败', change: '更新产权状态失败', remove: '删除产权记录失败' },
  });
  // Keyed by place, so that each type and subject has its own list. A failed request counts as an
  // empty list: the filter then still offers the statuses found in the loaded rows, and the page
  // shows no error for it.
  const stored = useRecord('legal-property-statuses', place, () =>
    enterpriseApi.listLegalIntellectualPropertyStatuses(type, subjectId).catch(() => ({ statuses: [] })),
  );
  // Merges the fetched statuses with those of the rows on screen and the selected one. Including
  // the selection keeps it among the options even when no row matches it any more.
  const statuses = textChoices([...(stored.value?.statuses ?? []), ...records.ledger.rows.map(property => property.legalStatus), status]);

  // Unlike contracts, the status menu offers the full legalPropertyStatuses list whatever the
  // current status is. The number column prefers the application number and falls back to the
  // registration number when the former is empty.
  return (
    <LegalLedgerPage
      title="产权台账"
      subtitle="集中管理商标、专利、软件著作权与作品"
      createText={`新增${propertyTypes.label(type)}`}
      searchHint="搜索名称、登记号或法律状态"
      empty={{ title: '暂无产权记录', description: '录入商标、专利、软件著作权或作品后会在这里汇总。' }}
      tabs={tabs}
      tab={type}
      onTab={setType}
      subjects={subjects}
      records={records}
      filters={
        <ChoiceFilter
          labelled
          label="法律状态"
          value={status}
          options={[{ value: '', label: '全部状态' }, ...statuses]}
          onChange={setStatus}
        />
      }
      name={{ title: '名称', of: property => property.name }}
      columns={[
        { title: '产权类型', cell: property => propertyTypes.label(property.propertyType) },
        { title: '类别', cell: categoriesOf },
        statusColumn(
          '法律状态',
          ({ legalStatus, name }) => ({
            value: legalStatus ?? '',
            label: legalStatus,
            tone: propertyStatuses.tone(legalStatus),
            next: textChoices(legalPropertyStatuses),
            menuLabel: `变更产权状态：${name}`,
          }),
          records.changeStatus,
        ),
        { title: '申请号/登记号', cell: property => property.applicationNo || property.registrationNo },
        { title: '到期日期', cell: property => dateOf(property.expiresAt) },
        { title: '企业主体', dataIndex: 'entityName' },
        { title: '附件', keepsClicks: true, cell: property => <LegalAttachmentPreview files={property.attachments ?? []} /> },
      ]}
      question={property => `确认删除“${property.name}”吗？`}
      form={(property, onClose) => (
        <LegalIntellectualPropertyForm session={session} subjects={subjects} type={type} property={property} onClose={onClose} />
      )}
      detail={(property, onClose, onEdit) => (
        <LegalIntellectualPropertyDetail property={property} onClose={onClose} onEdit={() => onEdit(property)} />
      )}
      recognition={onClose => (
        <LegalRecognitionDialog kind="intellectual-property" propertyType={type} session={session} subjects={subjects} onClose={onClose} />
      )}
    />
  );
}

/**
 * The type comes from the selected tab, for an existing property too; it decides the title, the
 * fields and the type that is saved.
 */
function LegalIntellectualPropertyForm({
  session,
  subjects,
  type,
  property,
  onClose,
}: {
  session: EnterpriseSession;
  subjects: LegalSubjectContext;
  type: string;
  property?: LegalIntellectualProperty;
  onClose(): void;
}) {
  // For a new property only the subject is known at this point.
  const start = property ?? { archiveSubjectId: subjects.concreteId };
  const { latest, stored } = useStoredRow(property, readProperty, toPropertyForm);
  // Both keys are named because a save may bring in a status text that the filter's list does not
  // have yet.
  const save = useSave(
    ['legal-properties', 'legal-property-statuses'],
    (payload: ReturnType<typeof toPropertyPayload>, call) => saveProperty(payload, call, property),
    { success: '产权记录已保存', failure: '保存产权记录失败', report: 'caller' },
  );
  // Follows the running upload in PropertyFiles, so that the dialog can wait for files not yet in
  // the form.
  const [uploading, setUploading] = useState(false);
  return (
    <LegalDialog
      title={`${property ? '编辑' : '新增'}${nameLabelOf(type)}`}
      subtitle="基础信息与法律状态会同步展示在产权台账。"
      start={toPropertyForm(start)}
      stored={stored}
      fields={propertyFields(type, subjectChoices(subjects), property, {
        classes: ({ value, onChange }) => <TrademarkClassPicker categories={value} onChange={onChange} />,
        attachments: field => <PropertyFiles {...field} onBusyChange={setUploading} />,
      })}
      problemsOf={propertyProblems}
      waiting={uploading}
      onSubmit={form => {
        // Passes on the name stored with the record for entityNameOf to use, or the enterprise
        // name if the record is new or has none.
        const entityName = entityNameOf(form.archiveSubjectId, subjects, property?.entityName || session.enterpriseName);
        // entityName comes after the spread so that it replaces any that ownerOf supplies.
        const owner = { ...ownerOf(session), entityName };
        // The payload is based on the latest stored row if there is one, otherwise on start.
        // propertyType is set last, so the tab's type overrides whatever the payload contains.
        return save.run({ ...toPropertyPayload(form, latest.current ?? start, owner), propertyType: type });
      }}
      onClose={onClose}
    />
  );
}

/** Certificates and filings, stored as they are chosen. */
function PropertyFiles({ value, onChange, onBusyChange }: FieldProps<LegalAttachment[]> & { onBusyChange(busy: boolean): void }) {
  // Holds the newest list between renders. If B and C finish before the next render while value is
  // [A], working from value would give [A, B] and then [A, C], losing B; through the ref the
  // second call gives [A, B, C].
  const files = useRef(value);
  // Runs after every render, having no dependency list, so that removals and other changes to the
  // form reach the ref. Without it a removed file would come back with the next upload.
  useEffect(() => {
    files.current = value;
  });
  // The ref is updated before onChange, so a further call sees this file even if nothing has
  // rendered in between.
  const attach = (file: LegalAttachment) => {
    files.current = [...files.current, file];
    onChange(files.current);
  };
  const upload = useLegalUpload('legal-intellectual-properties', '上传附件失败，请重试', attach, onBusyChange);
  return (
    <LegalAttachmentsField
      files={value}
      uploading={upload.uploading}
      error={upload.error}
      onFiles={chosen => {
        // A batch over the limit is refused as a whole, and nothing is uploaded. With 18 files
        // attached, choosing 2 makes 20 and passes; choosing 3 makes 21 and shows the message.
        if (value.length + chosen.length > maxAttachments)
          upload.setError(`最多可添加 ${maxAttachments} 个附件，当前已有 ${value.length} 个`);
        else void upload.add(chosen);
      }}
      onRemove={index => onChange(value.filter((_, at) => at !== index))}
    />
  );
}

function LegalIntellectualPropertyDetail({
  property,
  onClose,
  onEdit,
}: {
  property: LegalIntellectualProperty;
  onClose(): void;
  onEdit(): void;
}) {
  const { propertyType, legalStatus, entityName, attachments = [] } = property;
  // Empty for a type without a label; the subtitle then says 产权 and the note shows a dash.
  const kind = propertyTypes.label(propertyType);
  // The row for goods is spread in for trademarks only. The cast keeps it a tuple, which
  // TypeScript would otherwise widen to a plain array that does not fit the values.
  return (
    <LegalDetailDialog
      title={property.name}
      subtitle={`${kind || '产权'}详情`}
      chip={<ToneChip label={legalStatus || '-'} tone={propertyStatuses.tone(legalStatus)} />}
      note={`${kind || '-'} · ${entityName || '-'}`}
      editText="编辑产权"
      onEdit={onEdit}
      onClose={onClose}
    >
      <LegalDetailSection title="权利主体与分类" hint="产权归属及业务分类">
        <DetailGrid
          values={[
            ['企业主体', entityName],
            ['产权类型', kind],
            ['类别', categoriesOf(property), true],
            ...(propertyType === 'TRADEMARK' ? [['适用商品', usageGoodsOf(property), true] as [string, string, boolean]] : []),
          ]}
        />
      </LegalDetailSection>
      <LegalDetailSection title="登记与法律状态" hint="登记编号、日期及代理信息">
        <DetailGrid
          values={[
            ['申请号', property.applicationNo],
            ['登记号', property.registrationNo],
            ['登记日期', dateOf(property.registrationDate)],
            ['到期日期', dateOf(property.expiresAt)],
            ['代理机构', property.agency],
            ['备注说明', property.description, true],
          ]}
        />
      </LegalDetailSection>
      <LegalDetailSection title="产权材料" hint={`${attachments.length} 个附件`}>
        <LegalAttachmentPreview files={attachments} detail />
      </LegalDetailSection>
    </LegalDetailDialog>
  );
}
