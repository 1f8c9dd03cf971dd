/*
 * Turns raw inventory values into what the table shows: quantities, a picture address and an
 * expiry badge. Missing or unreadable input yields a plain fallback and not an error.
 */
import { type DecimalInput, isPositive } from '../../../../../common/decimal';
import type { InventorySummary } from '../../../api/supplyChain';
import type { Tone } from '../../../kit';

/**
 * Rounds to three decimals and groups thousands: 1234.5678 becomes 1,234.568. Null and text that
 * is not a number give 0.
 */
export function inventoryQuantityText(value: DecimalInput): string {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number.toLocaleString('zh-CN', { maximumFractionDigits: 3 }) : '0';
}

/** The first picture of an address, a list of addresses, or such a list as JSON text. */
export function firstImageUrl(value: string | string[] | undefined): string | undefined {
  if (Array.isArray(value)) return value[0];
  const text = value?.trim();
  // Text without a leading bracket is taken as the address itself; blank text gives undefined.
  if (!text?.startsWith('[')) return text || undefined;
  try {
    return JSON.parse(text)[0];
  } catch {
    return undefined;
  }
}

/** The badge for a row's most urgent expiry state. */
export function inventoryExpiryBadge(row: Partial<InventorySummary>): { label: string; tone: Tone } {
  // The order of the checks is the urgency: a row with both expired and nearly expired stock
  // reports only the expired quantity.
  if (isPositive(row.expiredQty)) return { label: `${inventoryQuantityText(row.expiredQty)} 件已过期`, tone: 'danger' };
  if (isPositive(row.nearExpiryQty)) return { label: `${inventoryQuantityText(row.nearExpiryQty)} 件快到期`, tone: 'attention' };
  if (isPositive(row.warningQty)) return { label: `${inventoryQuantityText(row.warningQty)} 件要留意`, tone: 'warning' };
  if (isPositive(row.noExpiryQty) && !isPositive(row.normalQty)) return { label: '没有效期', tone: 'neutral' };
  return { label: '正常', tone: 'success' };
}
