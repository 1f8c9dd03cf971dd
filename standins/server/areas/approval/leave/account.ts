// One employee's balance of one leave type. The available quantity changes only through `book`, so it always equals the ledger's sum.
import { randomUUID } from 'node:crypto';
import type { HrLeaveBalanceLedgerEntry, HrLeaveBalanceLot } from '../../../../../common/api/approval';
import { Refusal } from '../../../kit';
import { toQuantity } from './quantities';

/**
 * Amounts are whole numbers in ten-thousandths of a day or hour, so 1.5 days is 15000. `granted`
 * and `adjusted` record what came into a lot, the other five where it is now; both sides have the
 * same sum, apart from rounding in `convert`. A new amount also needs a place in `addLot` and
 * `toLot`.
 */
const amounts = ['granted', 'adjusted', 'available', 'held', 'suspended', 'consumed', 'expired'] as const;

/** `held`: reserved for a pending request. `suspended`: frozen while the type is disabled. */
type Lot = Record<(typeof amounts)[number], number> & LotSource & { id: string };
type LotSource = Pick<HrLeaveBalanceLot, 'sourceType' | 'sourceId' | 'grantedAt' | 'expiresAt' | 'policyVersion'>;

export interface Account {
  id: string;
  lots: Lot[];
  /** Newest first. */
  ledger: HrLeaveBalanceLedgerEntry[];
  /** The quantity that each pending request has reserved from each lot. */
  holds: { requestId: string; lotId: string; count: number }[];
}

interface Movement {
  entryType: string;
  reason: string;
  createdAt?: string;
}

export const totalOf = (account: Account, amount: (typeof amounts)[number]) => account.lots.reduce((sum, lot) => sum + lot[amount], 0);

/**
 * The computed key comes after `empty` and so replaces one of its zeros: 11000 as `adjusted` gives
 * `adjusted` 11000, `available` 11000 and zero elsewhere. Lots are appended, which keeps them in
 * booking order.
 */
export function addLot(account: Account, source: LotSource, as: 'granted' | 'adjusted', count: number, movement: Movement): void {
  const empty = { granted: 0, adjusted: 0, available: 0, held: 0, suspended: 0, consumed: 0, expired: 0 };
  book(account, movement, () => account.lots.push({ id: randomUUID(), ...source, ...empty, [as]: count, available: count }));
}

/**
 * Raises `granted` along with `available`, because the next grant check compares the amount due
 * with `granted`: 25000 due against 20000 granted books 5000, however much has been used.
 */
export function topUp(account: Account, lot: Lot, count: number, movement: Movement): void {
  book(account, movement, () => {
    lot.granted += count;
    lot.available += count;
  });
}

/**
 * Takes a positive count and lowers `adjusted` too, which may go negative: 10000 off an untouched
 * grant of 50000 leaves `adjusted` -10000 and `available` 40000.
 */
export function deduct(account: Account, count: number, movement: Movement): void {
  book(account, movement, () => takeEarliestFirst(account, count, (lot, taken) => (lot.adjusted -= taken)));
}

/**
 * A request that spans several lots gets one `holds` entry for each, so that `endHold` can return
 * every part to the lot it came from.
 */
export function hold(account: Account, requestId: string, count: number, movement: Movement): void {
  book(account, movement, () =>
    takeEarliestFirst(account, count, (lot, taken) => {
      lot.held += taken;
      account.holds.push({ requestId, lotId: lot.id, count: taken });
    }),
  );
}

/** Consumes or releases the quantity that a request has reserved. */
export function endHold(account: Account, requestId: string, into: 'consumed' | 'available', movement: Movement): void {
  const holds = account.holds.filter(entry => entry.requestId === requestId);
  // A request without a hold leaves no ledger entry, so ending the same hold twice changes
  // nothing.
  if (holds.length === 0) return;
  account.holds = account.holds.filter(entry => entry.requestId !== requestId);
  book(account, movement, () => {
    for (const { lotId, count } of holds) {
      const lot = account.lots.find(entry => entry.id === lotId)!;
      lot.held -= count;
      // Consuming leaves `available` as it was, so that entry has quantity 0; the deduction was
      // already booked by `hold`.
      lot[into] += count;
    }
  });
}

/** Moves all of one amount of the given lots into another amount; books nothing when it is zero. */
export function shift(
  account: Account,
  lots: Lot[],
  from: keyof Lot & ('available' | 'suspended'),
  to: (typeof amounts)[number],
  movement: Movement,
) {
  // `accountOf` calls this on every read; without the check each read would add an empty ledger
  // entry.
  if (!lots.some(lot => lot[from] > 0)) return;
  book(account, movement, () => {
    for (const lot of lots) {
      lot[to] += lot[from];
      lot[from] = 0;
    }
  });
}

/** Converts every amount to another unit. */
export function convert(account: Account, factor: number, movement: Movement): void {
  book(account, movement, () => {
    for (const entry of account.holds) entry.count = Math.round(entry.count * factor);
    for (const lot of account.lots) {
      for (const amount of amounts) lot[amount] = Math.round(lot[amount] * factor);
      // Summed from the rounded holds, not rounded by itself: two holds of 4 at factor 0.125
      // become 1 each, while their total of 8 would also become 1, and ending both holds would
      // leave `held` at -1.
      lot.held = account.holds.reduce((sum, entry) => sum + (entry.lotId === lot.id ? entry.count : 0), 0);
    }
  });
}

/**
 * Sorts a copy, so the account keeps its booking order. Lots without an expiry come last, and lots
 * with equal expiry keep their order, the older first.
 */
export const byExpiry = (lots: Lot[]) => [...lots].sort((one, other) => (one.expiresAt ?? '9999').localeCompare(other.expiresAt ?? '9999'));

export function toLot({ held, suspended, granted, adjusted, available, consumed, expired, ...source }: Lot): HrLeaveBalanceLot {
  // The first positive state in this order wins: a lot with 10000 available and 40000 held is
  // shown as 可用.
  const states = { 可用: available, 已冻结: held + suspended, 已过期: expired };
  return {
    ...source,
    lotStatus: Object.entries(states).find(([, count]) => count > 0)?.[0] ?? '已用完',
    granted: toQuantity(granted),
    adjusted: toQuantity(adjusted),
    available: toQuantity(available),
    frozen: toQuantity(held + suspended),
    consumed: toQuantity(consumed),
    expired: toQuantity(expired),
  };
}

function takeEarliestFirst(account: Account, count: number, onTaken: (lot: Lot, taken: number) => void): void {
  const available = totalOf(account, 'available');
  // Refuses before any lot is touched; the error also leaves `book` before it writes an entry.
  if (count > available) throw new Refusal(409, `可用余额不足，当前可用 ${Number(toQuantity(available))}`, 'INSUFFICIENT_LEAVE_BALANCE');
  let missing = count;
  for (const lot of byExpiry(account.lots)) {
    const taken = Math.min(lot.available, missing);
    // Passes over empty lots and, once nothing is missing, the rest, so no hold of zero is
    // recorded.
    if (taken === 0) continue;
    lot.available -= taken;
    missing -= taken;
    onTaken(lot, taken);
  }
}

/**
 * The default date also applies when `createdAt` is passed as undefined, as a grant does for an
 * account that already has entries.
 */
function book(account: Account, { createdAt = new Date().toISOString(), ...movement }: Movement, change: () => void): void {
  const before = totalOf(account, 'available');
  change();
  const after = totalOf(account, 'available');
  const quantities = { quantity: toQuantity(after - before), availableBefore: toQuantity(before), availableAfter: toQuantity(after) };
  account.ledger.unshift({ id: randomUUID(), ...movement, ...quantities, createdAt });
}
