/*
 * Turns a stored asset unit into form texts and those texts into the changes to send, and gives
 * its status a label and a tone. The form keeps the raw text, so unitProblemsOf has to pass before
 * toUnitChanges is used; otherwise a text such as '很多' would be converted to NaN.
 */
import type { AssetUnit, AssetUnitChanges } from '../../../../common/api/assets';
import type { Problems, Tone } from '../../kit';

export function assetUnitStatusView({ status, currentUserName }: Pick<AssetUnit, 'status' | 'currentUserName'>): {
  label: string;
  tone: Tone;
} {
  switch (status) {
    case 'damaged':
      return { label: '已损坏', tone: 'danger' };
    case 'pending_return':
      return { label: '归还审批中', tone: 'warning' };
    case 'assigned':
      return { label: currentUserName ? `使用中 · ${currentUserName}` : '使用中', tone: 'info' };
    // Any status without a case of its own ends here, so a newly added one reads as idle until it
    // gets a case.
    default:
      return { label: '空闲在库', tone: 'neutral' };
  }
}

export const isIdle = (unit: AssetUnit) => unit.status === 'idle';

export interface UnitForm {
  /** The raw text of the field, which may not be a valid number. */
  unitValue: string;
  unitCode: string;
  isAvailable: boolean;
}

export const toUnitForm = ({ unitValue, unitCode, isAvailable }: AssetUnit): UnitForm => ({
  unitValue: unitValue === null || unitValue === undefined ? '' : String(unitValue),
  unitCode: unitCode ?? '',
  isAvailable,
});

export const toUnitChanges = ({ unitValue, unitCode, isAvailable }: UnitForm): AssetUnitChanges => ({
  unitCode: unitCode.trim() || null,
  unitValue: unitValue.trim() ? Number(unitValue) : null,
  isAvailable,
});

export const unitProblemsOf = ({ unitValue }: UnitForm): Problems<UnitForm> => {
  // Blank text converts to 0 and therefore passes; toUnitChanges sends null for it, not 0.
  const value = Number(unitValue);
  return [!(Number.isFinite(value) && value >= 0) && ['unitValue', '资产价值必须是大于或等于 0 的数字']];
};
