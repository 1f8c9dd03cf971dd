/*
 * Turns an intellectual property record into form values and back, and describes the form's fields
 * for each property type. Loading completes the record with blank defaults and reduces its dates
 * to form values; saving lays the form over the completed record again. Trademarks get special
 * treatment: their categories are normalised to class names, and they have a field for goods.
 */
import type { ReactNode } from 'react';
import {
  blankProperty,
  type LegalAttachment,
  type LegalIntellectualProperty,
  legalPropertyStatuses,
  legalPropertyTypes,
  trademarkClasses,
} from '../../../../common/api/legal';
import { type Choice, codeTable, type FieldDefinition, type FieldProps, type Problems } from '../../kit';
import { dateOf, textOf } from './legalFormats';
import { subjectField } from './legalSubjects';
import { wholeOf } from './saveRecord';

export const propertyTypes = codeTable(Object.fromEntries(Object.entries(legalPropertyTypes).map(([code, { label }]) => [code, [label]])));
/**
 * A type missing from the table gets the general label instead of failing.
 */
export const nameLabelOf = (type: string) => legalPropertyTypes[type]?.nameLabel ?? '作品名称';

export const propertyStatuses = codeTable({
  有效: ['有效'],
  申请中: ['申请中'],
  审查中: ['审查中'],
  已驳回: ['已驳回'],
  已失效: ['已失效'],
  已转让: ['已转让', 'accent'],
});
/**
 * Empty, null and repeated texts are dropped, so a caller may append an optional value without
 * checking it first.
 */
export const textChoices = (texts: (string | null | undefined)[]): Choice[] =>
  [...new Set(texts)].filter(text => !!text).map(text => ({ value: text!, label: text! }));

/** The ticked classes of a trademark; a bare number stands for its class. */
export function classesOf(categories: string): string[] {
  // Both Chinese and Western separators count, as does a line break.
  const parts = categories.split(/[，,、;；\n]/).map(part => part.trim());
  // `第 25 类`, `25类` and `25` all capture 25 and read index 24, since classes count from 1. Text
  // that doesn't match gives NaN and a number without a class finds nothing; both keep the part as
  // written.
  const named = parts.map(part => trademarkClasses[Number(/^(?:第\s*)?(\d{1,2})\s*类?$/.exec(part)?.[1]) - 1] ?? part);
  // Duplicates go after naming, so `9，第9类` yields one class. The filter removes the blank parts
  // that an empty text or a trailing separator leaves.
  return [...new Set(named)].filter(Boolean);
}
export const joinClasses = (classes: string[]) => classes.join('，');
/**
 * Only trademarks are normalised; the categories of other types are free text and pass through as
 * stored.
 */
export const categoriesOf = ({ propertyType, categories }: LegalIntellectualProperty) =>
  propertyType === 'TRADEMARK' ? joinClasses(classesOf(categories ?? '')) : categories;

/** The goods of a trademark; older records keep them beside their details. */
export const usageGoodsOf = ({ details, usageGoods }: Partial<LegalIntellectualProperty>) => textOf(details?.usageGoods ?? usageGoods);

export const wholeProperty = (property: Partial<LegalIntellectualProperty>) => wholeOf(blankProperty, property);

/**
 * Goods are read from the property as given, because they may sit in either of two places. A
 * missing legal status starts as 有效.
 */
export function toPropertyForm(property: Partial<LegalIntellectualProperty>) {
  const whole = wholeProperty(property);
  return {
    archiveSubjectId: whole.archiveSubjectId,
    name: whole.name,
    categories: whole.categories,
    usageGoods: usageGoodsOf(property),
    legalStatus: whole.legalStatus || '有效',
    applicationNo: whole.applicationNo,
    registrationNo: whole.registrationNo,
    registrationDate: dateOf(whole.registrationDate),
    expiresAt: dateOf(whole.expiresAt),
    agency: whole.agency,
    description: whole.description,
    attachments: whole.attachments,
  };
}
type PropertyForm = ReturnType<typeof toPropertyForm>;

/**
 * The completed record goes first to supply the version and unshown fields. Cleared dates are sent
 * as null, not as empty text. Goods are written into `details`, where `usageGoodsOf` looks first,
 * so even an emptied text there wins over an older value beside it.
 */
export function toPropertyPayload(
  form: PropertyForm,
  property: Partial<LegalIntellectualProperty>,
  owner: { ownerUserId: string; ownerName: string; entityName: string },
) {
  return {
    ...wholeProperty(property),
    ...form,
    ...owner,
    name: form.name.trim(),
    registrationDate: form.registrationDate || null,
    expiresAt: form.expiresAt || null,
    details: { ...property.details, usageGoods: form.usageGoods },
  };
}

const holder = { section: '权利主体与名称', sectionHint: '明确产权归属及台账展示名称' };
const registration = { section: '登记与法律状态', sectionHint: '按照证书或受理文件填写，便于到期提醒' };
const papers = { section: '材料与备注', sectionHint: '可一次上传多份证书、受理书、缴费凭证等资料' };

/**
 * The type decides the name label, the class picker and whether goods are shown. The stored legal
 * status joins the usual ones as an option, so a value outside the list remains selectable; for a
 * new record it is undefined and `textChoices` drops it.
 */
export const propertyFields = (
  type: string,
  subjects: Choice[],
  stored: LegalIntellectualProperty | undefined,
  controls: {
    classes(field: FieldProps<string>): ReactNode;
    attachments(field: FieldProps<LegalAttachment[]>): ReactNode;
  },
): FieldDefinition<PropertyForm>[] => [
  { ...subjectField(subjects, stored), ...holder },
  { key: 'name', label: nameLabelOf(type), required: true, ...holder },
  { key: 'categories', label: '类别', ...(type === 'TRADEMARK' && { wide: true, control: controls.classes }), ...registration },
  { key: 'usageGoods', label: '适用商品', shown: () => type === 'TRADEMARK', ...registration },
  {
    key: 'legalStatus',
    label: '法律状态',
    type: 'select',
    clearable: false,
    options: textChoices([...legalPropertyStatuses, stored?.legalStatus]),
    ...registration,
  },
  { key: 'applicationNo', label: '申请号', ...registration },
  { key: 'registrationNo', label: '登记号', ...registration },
  { key: 'registrationDate', label: '登记日期', type: 'date', ...registration },
  { key: 'expiresAt', label: '到期日期', type: 'date', ...registration },
  { key: 'agency', label: '代理机构', ...registration },
  { key: 'description', label: '备注说明', type: 'long', ...papers },
  { key: 'attachments', label: '附件', wide: true, control: controls.attachments, ...papers },
];

/**
 * The entry is `false` when the name has text; a name of only spaces counts as missing.
 */
export const propertyProblems = (form: PropertyForm): Problems<PropertyForm> => [!form.name.trim() && ['name', '请填写产权名称']];
