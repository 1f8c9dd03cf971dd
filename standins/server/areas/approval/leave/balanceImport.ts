/*
 * Imports leave balances in bulk: it hands out an empty sheet, checks an uploaded one, and books a
 * checked one. The check stores the rows under a token only when none is wrong. Applying takes
 * that token and runs the same check again on the current balances, then books row by row in file
 * order. A batch remembers that it was applied, so a repeated call only reports the count again.
 */
import { type HrLeaveImportError, type HrLeaveImportRow, leaveTable } from '../../../../../common/api/approval';
import { beijingDay } from '../../../beijingDay';
import type { Team } from '../../../company';
import { Refusal, type ServerKit } from '../../../kit';
import { makeSheet, readUploadedSheet, sheetReply } from '../../../sheets';
import { teamRecords } from '../../../teamRecords';
import type { ApprovalAccess } from '../seed';
import { totalOf } from './account';
import { bookAdjustment, type LeaveBooks, leaveBooks } from './books';
import { expiryProblem, quantityProblem, toCount } from './quantities';

/**
 * The template prints these and `readRows` unpacks cells in this order, so a change here must be
 * matched in its destructuring.
 */
const headings = ['工号', '姓名', '假期编码', '额度', '到期日期', '原因'];

/** A validated file. It is booked once, whatever key a repeated request carries. */
interface Batch {
  id: string;
  rows: HrLeaveImportRow[];
  applied: boolean;
}

export function serveLeaveImport(kit: ServerKit, access: ApprovalAccess): void {
  const books = leaveBooks(kit);
  const batches = teamRecords<Batch>(kit, 'leave-imports', '校验结果');

  kit.serve(leaveTable, {
    downloadHrLeaveBalanceImportTemplate(call) {
      access.manager(call);
      return sheetReply(makeSheet('假期余额导入', [headings]));
    },
    async validateHrLeaveBalanceImport(call) {
      const { team } = access.manager(call);
      const { bookings, errors } = checkRows(books, team, readRows(await readUploadedSheet(call.form?.get('file'))));
      // Holds the rows that passed, with names filled in, even when others failed.
      const rows = bookings.map(({ row }) => row);
      const valid = errors.length === 0;
      return { valid, rows, errors, validationToken: valid ? batches.add(team, { rows, applied: false }).id : '' };
    },
    applyHrLeaveBalanceImport(call) {
      const { team, member } = access.manager(call);
      const batch = batches.find(team, call.body?.validationToken);
      if (batch.applied) return { appliedCount: batch.rows.length };
      // Balances may have changed since the check; once every row passes again, none of the bookings can fail.
      const { bookings, errors } = checkRows(books, team, batch.rows);
      // Thrown before the first booking, so one outdated row keeps the whole batch out.
      if (errors.length > 0) throw new Refusal(409, `第 ${errors[0].rowNumber} 行：${errors[0].message}，整批未入账`, 'IMPORT_OUTDATED');
      for (const { row, account, type } of bookings) {
        // An empty expiry becomes null, which means the lot never expires. A negative quantity is
        // later deducted from existing lots, and its expiry is ignored.
        const adjustment = { count: toCount(row.quantity), expiresAt: row.expiresAt || null, reason: row.reason };
        bookAdjustment(account, type, { ...adjustment, entryType: '批量导入', operatorName: member.displayName });
      }
      // No `await` separates this from the test of `applied`, so a second request cannot slip in
      // between and book the rows again.
      batches.change(team, batch.id, { applied: true });
      return { appliedCount: bookings.length };
    },
  });
}

/**
 * An empty file has no heading row; the default turns that into the missing headings error.
 */
function readRows([head = [], ...lines]: string[][]): HrLeaveImportRow[] {
  const missing = ['工号', '假期编码', '额度'].filter(heading => !head.includes(heading));
  if (missing.length > 0) throw new Refusal(400, `表头缺少“${missing.join('”“')}”，请使用导入模板`, 'WRONG_HEADINGS');
  const rows = lines.flatMap((cells, index) => {
    if (!cells.some(Boolean)) return [];
    // Cells are found by heading, so columns may stand in any order. An optional column that is
    // absent yields an empty text.
    const [employeeNo, employeeName, leaveTypeCode, quantity, expiresAt, reason] = headings.map(
      heading => cells[head.indexOf(heading)] ?? '',
    );
    // Row numbers match the sheet: the headings are row 1 and the index starts at 0. Blank rows
    // are dropped but still counted, so a row after a blank row 3 is reported as 4.
    return [{ rowNumber: index + 2, employeeNo, employeeName, leaveTypeCode, leaveTypeName: '', quantity, expiresAt, reason }];
  });
  if (rows.length === 0) throw new Refusal(400, '文件中没有可导入的数据', 'EMPTY_SHEET');
  return rows;
}

function checkRows(books: LeaveBooks, team: Team, rows: HrLeaveImportRow[]) {
  const errors: HrLeaveImportError[] = [];
  /** The balance of each account after the preceding rows are booked. */
  const running = new Map<string, number>();
  const bookings = rows.flatMap(row => {
    // Returns an empty list so that `flatMap` drops the row; each row therefore reports only its
    // first problem.
    const refuse = (field: string, message: string): [] => {
      errors.push({ rowNumber: row.rowNumber, field, message });
      return [];
    };
    const employee = books.staffOf(team).find(entry => entry.employeeNo === row.employeeNo);
    const type = books.listTypes(team).find(entry => entry.typeCode === row.leaveTypeCode);
    if (!employee) return refuse('工号', `找不到工号为“${row.employeeNo}”的在职员工`);
    if (row.employeeName && row.employeeName !== employee.realName) return refuse('姓名', `该工号属于${employee.realName}`);
    if (type?.typeStatus !== 'active') return refuse('假期编码', `找不到已启用的假期“${row.leaveTypeCode}”`);
    if (type.limitMode !== 'balance') return refuse('假期编码', `${type.typeName}不限额，无需导入余额`);
    if (!books.appliesTo(type, employee)) return refuse('', `${employee.realName}不在${type.typeName}的适用范围内`);
    const [wrongQuantity, wrongExpiry] = [quantityProblem(row.quantity), expiryProblem(row.expiresAt, beijingDay(Date.now()))];
    if (wrongQuantity) return refuse('额度', wrongQuantity);
    if (wrongExpiry) return refuse('到期日期', wrongExpiry);
    const account = books.accountOf(employee, type);
    // Rows for the same account build on each other: with 50000 available, a row of -4 leaves
    // 10000 and a second one would reach -30000 and is refused. An earlier addition can likewise
    // cover a later deduction, since booking follows the same order.
    const after = (running.get(account.id) ?? totalOf(account, 'available')) + toCount(row.quantity);
    if (after < 0) return refuse('额度', '扣减额度超过可用余额');
    running.set(account.id, after);
    return [{ account, type, row: { ...row, employeeName: employee.realName, leaveTypeName: type.typeName } }];
  });
  return { bookings, errors };
}
