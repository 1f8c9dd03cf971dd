/*
 * Checks, stores and summarizes profile values, guided by the type, role and key of each
 * configured field. Run validateProfileValues before toProfileFields, which converts number texts
 * without checking them.
 */
import {
  type MemberProfileField,
  type MemberProfileFields,
  type MemberProfileRecord,
  type MemberProfileValue,
  profileValueText,
} from '../../../api/library';

export type ProfileValues = Record<string, MemberProfileValue>;

export const maxProfileTextLength = 500;

export const isUploadedFileUrl = (value: MemberProfileValue): boolean => /^(https?|wxfile|cloud):/i.test(profileValueText(value).trim());

/**
 * If several fields share a role, the first one wins.
 */
const withRole = (fields: MemberProfileField[], role: MemberProfileField['listRole']) => fields.find(field => field.listRole === role);

/** What a record's card shows. */
export function summarizeProfileRecord({ title: storedTitle, profileValues = {} }: MemberProfileRecord, fields: MemberProfileField[]) {
  const textOf = (field?: MemberProfileField) => (field ? profileValueText(profileValues[field.key]) : '');
  const [primary, secondary] = [withRole(fields, 'primary'), withRole(fields, 'secondary')];
  const title = textOf(primary) || storedTitle || '未命名拓展信息';
  // Filtering comes before the cut, so blank values do not use up any of the five places.
  const lines = fields
    .filter(field => field.fieldType !== 'image' && field !== primary && field !== secondary && textOf(field).trim())
    .slice(0, 5)
    .map(field => ({ key: field.key, label: field.label, value: textOf(field) }));
  // Spreading the title splits it by code point, so a leading emoji is not cut in half.
  return {
    title,
    subtitle: textOf(secondary),
    avatarUrl: textOf(withRole(fields, 'avatar')),
    avatarLetter: [...title.trim()][0] ?? '资',
    lines,
  };
}

/**
 * Returns false for a valid value. Boolean matters here: an undefined required would otherwise end
 * the search in validateProfileValues and hide the faults of later fields.
 */
function faultOf({ key, label, required, fieldType }: MemberProfileField, values: ProfileValues): string | false {
  if (!key?.trim()) return '字段配置异常';
  const text = profileValueText(values[key]);
  if (!text.trim()) return Boolean(required) && `请填写${label}`;
  if (fieldType === 'image') return !isUploadedFileUrl(text) && `${label}需上传图片`;
  // Number accepts 1e3 and surrounding spaces; 12kg gives NaN and is refused, as is Infinity.
  if (fieldType === 'number') return !Number.isFinite(Number(text)) && `${label}需填写数字`;
  return text.length > maxProfileTextLength && `${label}最多 ${maxProfileTextLength} 字`;
}

/** The first validation error, in field order. */
export const validateProfileValues = (fields: MemberProfileField[], values: ProfileValues): string | undefined =>
  fields.map(field => faultOf(field, values)).find(fault => fault !== false);

function buildProfileValues(fields: MemberProfileField[], values: ProfileValues): ProfileValues {
  const stored = ({ key, fieldType }: MemberProfileField) => {
    if (fieldType !== 'number') return values[key] ?? '';
    const text = profileValueText(values[key]).trim();
    // An empty text stays '' instead of becoming 0, while ' 12 ' is stored as 12.
    return text && Number(text);
  };
  // Only configured fields with a usable key are written, so values under other keys are dropped.
  return Object.fromEntries(fields.filter(field => field.key?.trim()).map(field => [field.key, stored(field)]));
}

export function toProfileFields(fields: MemberProfileField[], values: ProfileValues): MemberProfileFields {
  const primary = withRole(fields, 'primary');
  return { title: primary ? profileValueText(values[primary.key]).trim() : '', profileValues: buildProfileValues(fields, values) };
}
