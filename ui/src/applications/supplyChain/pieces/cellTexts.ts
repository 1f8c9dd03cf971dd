import type { DecimalInput } from '../../../../../common/decimal';
import { type Column, currentBeijingValue, formatDecimal, formatExact, formatLocalDateTime, formatMoney } from '../../../kit';

const amountFields = new Set(
  'amount creditLimit discountAmount inventoryAmount lineAmount materialCost orderAmount outputUnitCost paidAmount plannedAmount purchaseAmount referenceCost taxAmount totalAmount unitCost unitPrice unpaidAmount'.split(
    ' ',
  ),
);

export const isAmountField = (key: string): boolean => amountFields.has(key);
export const today = (): string => currentBeijingValue('date');
export const moneyText = (value: DecimalInput): string => formatMoney(value, '¥0.00');
export const quantityText = (value: DecimalInput): string => formatExact(value, '0');

/** Formats a record's field; its name determines whether it is an amount, a quantity, a date or a time. */
export function fieldText(record: object, key: string): string {
  const value: DecimalInput = Reflect.get(record, key);
  if (value === undefined || value === null || value === '') return '-';
  if (isAmountField(key)) return formatDecimal(value);
  if (/(Qty|Quantity)$/.test(key)) return formatExact(value);
  if (key.endsWith('Date')) return String(value).slice(0, 10);
  return key.endsWith('At') ? formatLocalDateTime(value) : String(value);
}

/** Columns that show fields with `fieldText`, from a map of keys to titles. Numbers are right-aligned. */
export function fieldColumns<Row extends object>(titles: Partial<Record<keyof Row & string, string>>): Column<Row>[] {
  return Object.entries(titles).map(([key, title]) => ({
    key,
    title: title as string,
    align: isAmountField(key) || key.endsWith('Qty') ? 'right' : undefined,
    cell: row => fieldText(row, key),
  }));
}
