/*
 * Defines the booking date column shared by the journal and the monthly report: the day, with the
 * full time as its tooltip.
 */
import type { LedgerEntryRow } from '../../../api';
import type { Column } from '../../../kit';
import { bookingTime } from './ledgerRows';

export const bookingDayColumn: Column<LedgerEntryRow> = {
  title: '记账日期',
  cell(row) {
    const time = bookingTime(row);
    return time ? <span title={time.full}>{time.day}</span> : '--';
  },
};
