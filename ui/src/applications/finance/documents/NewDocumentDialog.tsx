/*
 * Shows the form for a new receivable, payable or advance and sends its values to `kind.create`.
 * The kind decides which fields appear, which are required and under what names the partner and
 * the summary are sent. Companies, accounts and partners that don't exist yet can be created from
 * within their fields; a subject can only be chosen.
 */
import type { BookkeepingOptions } from '../../../api';
import { FormCreatableSelect, FormInput, FormModal, FormSelect } from '../FormModal';
import { books, byId, byName, companyChoices, creating, subjectChoices, useAllPartners, useAllSubjects, useFormSave } from '../financeData';
import { useArchiveQuickCreate } from '../useArchiveQuickCreate';
import type { AnyDocument, DocumentKind } from './documentKind';

const placeholder = '可选择或直接输入新建';

interface Props<Document extends AnyDocument> {
  kind: DocumentKind<Document>;
  title: string;
  options: BookkeepingOptions;
  onClose(): void;
}

export function NewDocumentDialog<Document extends AnyDocument>({ kind, title, options, onClose }: Props<Document>) {
  const { form } = kind;
  const partners = useAllPartners();
  // Empty, and so without effect, if the kind doesn't split subjects or the page covers both
  // directions.
  const onlyFor = form.subjectsByDirection && kind.direction;
  // On the receivables page this keeps subjects marked `receivable` and those with no direction,
  // and drops the `payable` ones.
  const subjects = useAllSubjects().filter(({ direction }) => !onlyFor || !direction || direction === onlyFor);
  const { createCompany, createAccount, createPartner } = useArchiveQuickCreate();
  // The values are passed on under their field names, so each `name` below must be a key that the
  // create call expects. The partner, for example, is `sellerName` for an accrual and
  // `counterpartyName` for an advance.
  const save = useFormSave(books, (values, call) => kind.create(values, call.requestKey), '创建成功');
  // A page with a fixed direction hides the direction field, so its value comes from the initial
  // values. Otherwise the field starts at the kind's default, or empty if it has none, as for
  // advances. Company and account are chosen by id but the partner by name, and choosing a subject
  // also sets `subjectName`, which has no field of its own.
  return (
    <FormModal open title={title} initialValues={{ direction: kind.direction || form.startDirection }} onOk={save} onCancel={onClose}>
      {!kind.direction && (
        <FormSelect label="记账类型" name="direction" required placeholder={form.directionPlaceholder} options={kind.directions} />
      )}
      <FormInput label="日期" name="period" type="month" required />
      <FormInput label={kind.amountTitle} name="amount" type="number" required />
      <FormCreatableSelect
        label="公司主体"
        name="companyId"
        placeholder={placeholder}
        options={companyChoices(options.companies)}
        onCreate={creating(createCompany, byId)}
      />
      <FormCreatableSelect
        label="银行账户"
        name="accountId"
        placeholder={placeholder}
        options={options.accounts.map(byId)}
        onCreate={creating(createAccount, byId)}
      />
      <FormSelect
        label="会计科目"
        name="subjectCode"
        placeholder="请选择会计科目"
        options={subjectChoices(subjects)}
        onValueChange={(code, setField) => setField('subjectName', subjects.find(subject => subject.code === code)?.name ?? '')}
      />
      <FormCreatableSelect
        label="往来企业"
        name={kind.partnerField}
        placeholder={placeholder}
        options={partners.map(byName)}
        onCreate={creating(createPartner, byName)}
      />
      <FormInput label="到期日期" name="dueDate" type="date" required={form.dueDateRequired} />
      <FormInput label="摘要" name={kind.itemField} required />
      {form.hasBusinessNo && <FormInput label="单号" name="businessNo" required />}
      <FormInput label="备注" name="remark" />
    </FormModal>
  );
}
