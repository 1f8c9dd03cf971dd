/*
 * Creates and copies the fields of an approval form and reads their loosely typed stored props.
 * New names are checked only against the fields passed in, so a caller must pass the whole form
 * for them to be unique there. The readers fall back to defaults when a setting is missing, so
 * older or partial fields can still be shown.
 */
import type { ApprovalFieldProps, ApprovalTemplateField } from '../api/approval';
import { type ApprovalControlType, allLeaveTypes, approvalControls } from './catalogue';
import { deepCopy } from './deepCopy';
import { freshId } from './freshId';

type Fields = readonly ApprovalTemplateField[];

export const isBusinessControl = (type: string) => type.startsWith('business_');
export const isSelectControl = (type: string) => type === 'single_select' || type === 'multi_select';
export const oneBusinessControlOnly = '一个模板只能添加一种假勤组件';

/** A form holds at most one business control. */
export const canAddApprovalField = (fields: Fields, type: string) =>
  !isBusinessControl(type) || !fields.some(field => isBusinessControl(field.type));

/** The controls that have a value, which a branch can compare. */
export const comparableFields = (fields: Fields) => fields.filter(field => field.type !== 'description');
export const memberFields = (fields: Fields) => fields.filter(field => field.type === 'member');

export function createApprovalField(type: ApprovalControlType, others: Fields = []): ApprovalTemplateField {
  const { label, placeholder } = approvalControls[type];
  return {
    ...freshNames(type, others),
    type,
    label,
    placeholder,
    required: false,
    printable: true,
    exportable: true,
    sensitiveVisibility: 'participants',
    props: startProps(type),
  };
}

/**
 * The fresh names must be spread after the copy, or the original's id and key would win.
 */
export const copyOfField = (field: ApprovalTemplateField, others: Fields): ApprovalTemplateField => ({
  ...deepCopy(field),
  ...freshNames(field.type, others),
  label: `${field.label}（副本）`,
});

export function optionsOf({ props }: ApprovalTemplateField): string[] {
  return Array.isArray(props?.options) ? props.options.filter(option => typeof option === 'string') : [];
}

/**
 * An unknown unit reads as `day` and an unknown calculation as `work_schedule`. Because of `||`, a
 * stored 0 hours also becomes 8.
 */
export function timeSettingsOf({ props }: ApprovalTemplateField) {
  return {
    unit: props?.unit === 'hour' ? ('hour' as const) : ('day' as const),
    durationCalculation: props?.durationCalculation === 'natural' ? 'natural' : 'work_schedule',
    hoursPerDay: props?.hoursPerDay || 8,
  };
}

/** The leave types that a leave control allows. Stored ids of unknown types stay among them. */
export function chosenLeaveTypeIds({ props }: ApprovalTemplateField, leaveTypes: readonly { id: string }[]): string[] {
  const stored = Array.isArray(props?.allowedLeaveTypeIds) ? props.allowedLeaveTypeIds.map(String) : [];
  // With the wildcard stored, the result is exactly the ids of the given types, whatever else was
  // stored beside it.
  return stored.includes(allLeaveTypes) ? leaveTypes.map(type => type.id) : stored;
}

function freshNames(type: string, others: Fields) {
  // Ids and keys share one pool, so a new id can't equal an existing key either.
  const taken = others.flatMap(field => [field.id, field.key]);
  return { id: freshId('field', taken), key: freshId(type, taken) };
}

function startProps(type: string): ApprovalFieldProps {
  // Keep these equal to the fallbacks in `timeSettingsOf`, so that a field without props reads
  // like a new one.
  const time = { unit: 'day', durationCalculation: 'work_schedule', hoursPerDay: 8 };
  if (type === 'business_leave') return { allowedLeaveTypeIds: [], ...time, showBalance: true };
  if (isBusinessControl(type)) return time;
  return isSelectControl(type) ? { options: ['选项一', '选项二'] } : {};
}
