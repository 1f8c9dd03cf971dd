/*
 * Checks what happens to a payment whose outcome the user can't know, by running the save hooks
 * against an in-memory bank that fails on demand. A test sets a failure flag on the bank, sends
 * through a dialog, and then compares the stored amounts, which reveal both a lost payment and a
 * double one. The dialog sits on a page with a list of the same name, and reopening it discards
 * the hook's own state while the page stays. The tests differ in whether the bank honours request
 * keys, whether the content is the same, and whether the dialog was reopened.
 */
import { useState } from 'react';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { operation } from '../../../../common/api/contract';
import { createClient } from '../../api/client';
import { maybeOnlyOnce, sendAnyway } from '../../testing/network';
import { page, render, renderHook, see, until } from '../../testing/render';
import { useBooking } from './useBooking';
import { useLedger } from './useLedger';
import { type Save, type SaveCall, useSave } from './useSave';

interface Payment {
  orderId: string;
  amount: number;
}

const pay = operation('POST /payments').takes<Payment>();
const noConnection = () => new TypeError('Failed to fetch');

/** Stores every request that reaches it. */
function openBank({ honoured }: { honoured: boolean }) {
  // Holds one entry for each payment that took effect, so a payment that was booked twice shows up
  // as two amounts.
  const stored: Payment[] = [];
  const answers = new Map<string, object>();
  const bank = {
    stored,
    /** How many responses don't arrive. */
    lost: 0,
    /** How many requests don't arrive. */
    dropped: 0,
    unreachable: false,
    /** The next request is refused with this status. */
    refusal: 0,
    // Reads fail only through `unreachable`. A test can lose, drop or refuse a payment while the
    // list and the dialog still load.
    async paid() {
      if (bank.unreachable) throw noConnection();
      return stored.reduce((total, { amount }) => total + amount, 0);
    },
  };
  // The order of the steps decides what each failure means. A dropped or refused request ends
  // before the push, so nothing is stored. A lost one ends after it, so the payment counts
  // although the sender sees the same connection error.
  const json = async (_path: string, { body, headers }: { body?: unknown; headers?: Record<string, string> }) => {
    // While the bank is unreachable, the `||` stops early and `dropped` isn't used up. The
    // counters run below zero, so tests assign them instead of adding to them.
    if (bank.unreachable || bank.dropped-- > 0) throw noConnection();
    const status = bank.refusal;
    // Cleared before the throw, so that the next attempt gets through.
    bank.refusal = 0;
    if (status) throw Object.assign(new Error('被拒绝'), { status });
    const key = headers?.['Idempotency-Key'] ?? '';
    // The id is the new length of `stored`. With honoured keys, a first payment gets id 1, and a
    // repetition under its key gets the same answer without a second push. Otherwise the
    // repetition is stored too and gets id 2.
    const answer = (honoured && answers.get(key)) || { id: stored.push(body as Payment) };
    answers.set(key, answer);
    if (bank.lost-- > 0) throw noConnection();
    return answer;
  };
  const rule = { honoured, record: ['orderId' as const] };
  const table = {
    pay: pay.keyed(rule).returns<{ id: number }>(),
    book: pay.books({ ...rule, record: ['orderId'] }).returns<{ id: number }>(),
  };
  // Writes into `bank` itself, so the flags that a test sets on the result are those that `json`
  // and `paid` read. A copy would cut that link.
  return Object.assign(bank, createClient(table, { json, file: vi.fn(), form: vi.fn() }));
}
type Bank = ReturnType<typeof openBank>;

/** The hooks with which a dialog pays. */
const ways = {
  useSave: (bank: Bank) =>
    useSave('payments', (payment: Payment, { once, requestKey }: SaveCall) => once('pay', () => bank.pay(payment, requestKey)), {
      success: '已付款',
    }),
  useBooking: (bank: Bank) =>
    useBooking('payments', {
      opened: 0,
      read: bank.paid,
      // The sum is the whole record here, so any payment by someone else counts as a change.
      figures: paid => paid,
      send: (payment: Payment, key) => bank.book(payment, key),
      success: '已付款',
    }),
};

/** A page whose dialog can be closed and opened again, which forgets everything that the dialog remembers. */
async function openPage(bank: Bank, usePayment: (bank: Bank) => Save<Payment, { id: number }> & { record?: number } = ways.useSave) {
  // Each render puts the newest hook result here. Tests must go through `dialog.current`, because
  // a result kept from before a reopening belongs to the unmounted dialog.
  const dialog = { current: undefined as unknown as ReturnType<typeof usePayment> };
  function Dialog() {
    dialog.current = usePayment(bank);
    return null;
  }
  const shown = { paid: undefined as number | undefined };
  // The list has a single row whose id is the sum paid, which lets `shownPaid` tell what the page
  // displays.
  const load = async () => ({ items: [{ id: await bank.paid() }] });
  function Page() {
    const [opened, setOpened] = useState(0);
    shown.paid = useLedger('payments', load, {}).rows[0]?.id;
    return (
      <button type="button" onClick={() => setOpened(opened + 1)}>
        第 {opened} 次打开
        <Dialog key={opened} />
      </button>
    );
  }
  render(<Page />);
  await until(() => dialog.current && shown.paid !== undefined);
  /** The user presses only after the dialog shows what is stored. */
  const isCurrent = async () => {
    // While the bank is unreachable there is nothing to compare with, so the dialog's own record
    // is used and the wait ends at once. `useSave` has no record and doesn't wait either.
    const paid = await bank.paid().catch(() => dialog.current.record);
    await until(() => dialog.current.record === undefined || dialog.current.record === paid);
  };
  // Sends without waiting for current figures, which is how a test submits from an outdated
  // dialog.
  const press = (orderId: string, amount: number) => dialog.current.run({ orderId, amount });
  return {
    press,
    shownPaid: () => shown.paid,
    async run(orderId: string, amount: number) {
      await isCurrent();
      return press(orderId, amount);
    },
    async reopen() {
      // Taken before the click: a different `run` is the sign that the new key has mounted a fresh
      // dialog.
      const before = dialog.current.run;
      await page.getByRole('button', { name: '次打开' }).click();
      await until(() => dialog.current.run !== before);
    },
  };
}

const asked = page.getByText('仍要提交吗？', { exact: false });
const amounts = (bank: { stored: Payment[] }) => bank.stored.map(({ amount }) => amount);

const cancel = async () => {
  await expect.element(asked).toBeVisible();
  await page.getByRole('button', { name: '取消' }).click();
};

// One test replaces the timers. Left in place, they would stall later tests that wait for real
// time to pass.
afterEach(() => void vi.useRealTimers());

describe.each(Object.entries(ways))('%s, after a lost response', (_name, usePayment) => {
  test.each([
    ['in the same dialog', false, '已付款'],
    ['after the dialog was closed, which may mean a second one', true, maybeOnlyOnce],
  ])('repeats an honoured key without a question: %s', async (_where, closes, said) => {
    const bank = openBank({ honoured: true });
    const dialog = await openPage(bank, usePayment);
    bank.lost = 1;
    expect(await dialog.run('甲', 100)).toMatchObject({ ok: false, unknown: true });
    if (closes) await dialog.reopen();
    // Id 1 shows that the bank recognised the old key; a second booking would have returned 2.
    expect(await dialog.run('甲', 100)).toEqual({ ok: true, value: { id: 1 } });
    if (!closes) await see(/没有收到答复/);
    // The next toast waits until this one has gone.
    document.querySelector<HTMLElement>('[data-global-toast="error"] button')?.click();
    await see(said);
    expect(amounts(bank)).toEqual([100]);
  });

  test.each([
    ['an expired sign-in', 401],
    ['an overloaded server', 429],
  ])('still asks after %s, which says nothing about the first request', async (_what, status) => {
    const bank = openBank({ honoured: false });
    const dialog = await openPage(bank, usePayment);
    bank.lost = 1;
    await dialog.run('甲', 100);
    await dialog.reopen();
    const refused = dialog.run('甲', 100);
    // The unanswered question still holds the request back, so the refusal meets the one that
    // `sendAnyway` releases.
    bank.refusal = status;
    await sendAnyway();
    expect((await refused).ok).toBe(false);
    await dialog.reopen();
    const again = dialog.run('甲', 100);
    // `isFinal` excludes both statuses, so the first payment stays in doubt. The earlier consent
    // counted for its own attempt only, hence the second question.
    await cancel();
    expect((await again).ok).toBe(false);
    expect(amounts(bank)).toEqual([100]);
  });

  test('books once, although the line stays down for a minute', async () => {
    const bank = openBank({ honoured: true });
    const dialog = await openPage(bank, usePayment);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    bank.lost = 1;
    expect((await dialog.run('甲', 100)).ok).toBe(false);
    bank.unreachable = true;
    // `useBooking` already fails at its read and sends nothing, while the request from `useSave`
    // is turned away before the push. In both cases the first payment remains unfinished under its
    // old key.
    expect((await dialog.run('甲', 100)).ok).toBe(false);
    await vi.advanceTimersByTimeAsync(60_000);
    bank.unreachable = false;
    await until(() => dialog.shownPaid() === 100);
    expect((await dialog.run('甲', 100)).ok).toBe(true);
    expect(amounts(bank)).toEqual([100]);
  });
});

/**
 * Each entry pairs the flags to set with the amounts stored once the first payment of 100 has
 * failed.
 */
const failures = {
  'that never arrived': [{ dropped: 1 }, []],
  'whose response was lost': [{ lost: 1 }, [100]],
  'that ended in a fault of the server': [{ refusal: 500 }, []],
  'that was refused': [{ refusal: 400 }, []],
} satisfies Record<string, [Partial<Bank>, number[]]>;
/**
 * Combines two kinds of bank, four failures, two amounts and two dialogs into 32 cases.
 */
const cases = [true, false].flatMap(honoured =>
  Object.entries(failures).flatMap(([what, [failure, stored]]) =>
    [100, 60].flatMap(amount =>
      [false, true].map(reopens => {
        // A refusal with 400 is final, so nothing is left in doubt. Equal content under an
        // honoured key can't be booked twice, so it needs no question.
        const asks = what !== 'that was refused' && !(honoured && amount === 100);
        const repeats = honoured && amount === 100;
        // After a lost response, an honoured 100 leaves [100], whereas a changed 60 gives [100,
        // 60]. Without honoured keys, a confirmed 100 gives [100, 100].
        const after = repeats ? [100] : [...stored, amount];
        const name = [
          `${asks ? 'asks before' : 'sends'} ${amount === 100 ? 'equal' : 'changed'} content after a payment ${what}`,
          `in ${reopens ? 'a new' : 'the same'} dialog`,
          `where the key ${honoured ? 'is honoured' : 'may be ignored'}`,
        ].join(', ');
        return { name, honoured, failure, stored, amount, reopens, asks, after };
      }),
    ),
  ),
);
test.each(cases)('$name', async ({ honoured, failure, stored, amount, reopens, asks, after }) => {
  const bank = openBank({ honoured });
  const dialog = await openPage(bank);
  Object.assign(bank, failure);
  expect((await dialog.run('甲', 100)).ok).toBe(false);
  if (reopens) await dialog.reopen();
  if (asks) {
    // Cancelling must send nothing and settle nothing, so the next attempt has to ask again.
    const refused = dialog.run('甲', amount);
    await cancel();
    expect(await refused).toMatchObject({ ok: false, reported: true });
    expect(amounts(bank)).toEqual(stored);
  }
  const sent = dialog.run('甲', amount);
  if (asks) await sendAnyway();
  expect((await sent).ok).toBe(true);
  expect(amounts(bank)).toEqual(after);
  // Nothing is in doubt any more.
  expect((await dialog.run('甲', 60)).ok).toBe(true);
  // The success removed the record's unfinished requests, so a further 60 goes out unasked and
  // counts as a new payment, even after [100, 60].
  expect(amounts(bank)).toEqual([...after, 60]);
});

test('a booking is not sent when a colleague has changed its figures, which the dialog then shows', async () => {
  const bank = openBank({ honoured: false });
  const dialog = await openPage(bank, ways.useBooking);
  await dialog.run('甲', 100);
  bank.stored.push({ orderId: '甲', amount: 20 });
  // `press` skips the wait. The dialog has seen 100 at most, but the read before sending returns
  // 120, so the booking stops with nothing sent.
  expect(await dialog.press('甲', 60)).toMatchObject({ ok: false, unknown: false, error: '数据刚刚有变化，请核对后再确认' });
  expect(amounts(bank)).toEqual([100, 20]);
  // `run` waits until the dialog's record has reached 120, after which the figures match.
  expect((await dialog.run('甲', 60)).ok).toBe(true);
  expect(amounts(bank)).toEqual([100, 20, 60]);
});

test('another record is saved without a question, which leaves the first one in doubt', async () => {
  const bank = openBank({ honoured: false });
  const dialog = await openPage(bank);
  bank.lost = 1;
  await dialog.run('甲', 100);
  // Doubt is kept per operation and record, and a success clears just the records it got answers
  // for. Paying 乙 therefore leaves 甲 unfinished.
  expect((await dialog.run('乙', 100)).ok).toBe(true);
  const again = dialog.run('甲', 100);
  await expect.element(asked).toBeVisible();
  await page.getByRole('button', { name: '取消' }).click();
  expect((await again).ok).toBe(false);
  expect(amounts(bank)).toEqual([100, 100]);
});

test('when a later step of a save fails, the steps before it are not in doubt', async () => {
  const bank = openBank({ honoured: true });
  const laterStep = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const hook = await renderHook(() =>
    useSave('payments', async (payment: Payment, call) => {
      await call.once('pay', () => bank.pay(payment, call.requestKey));
      await laterStep();
    }),
  );
  expect((await hook.current.run({ orderId: '甲', amount: 100 })).ok).toBe(false);
  expect((await hook.current.run({ orderId: '甲', amount: 100 })).ok).toBe(true);
  // `answered` lasts over all attempts of a save, so the success before this clears the payment
  // even if that attempt didn't send it again. The changed amount then raises no question.
  expect((await hook.current.run({ orderId: '甲', amount: 60 })).ok).toBe(true);
  expect(amounts(bank)).toEqual([100, 60]);
});

test('a dialog closed after a later step lost its response leaves only the same content in doubt', async () => {
  const bank = openBank({ honoured: false });
  const laterStep = vi.fn().mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const dialog = await openPage(bank, bank =>
    useSave('payments', async (payment: Payment, { once, requestKey }) => {
      const answer = await once('pay', () => bank.pay(payment, requestKey));
      await laterStep();
      return answer;
    }),
  );
  expect((await dialog.run('甲', 100)).ok).toBe(false);
  await dialog.reopen();
  // The payment step of the 100 had ended, so different content can't be a repetition of it and is
  // sent unasked.
  expect((await dialog.run('甲', 60)).ok).toBe(true);

  // The first rejection was used up by the 100, so the mock is armed again. This time the same 5
  // is repeated, which does raise the question because the key may be ignored.
  laterStep.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  expect((await dialog.run('甲', 5)).ok).toBe(false);
  await dialog.reopen();
  const repeated = dialog.run('甲', 5);
  await expect.element(asked).toBeVisible();
  await page.getByRole('button', { name: '取消' }).click();
  expect((await repeated).ok).toBe(false);
  expect(amounts(bank)).toEqual([100, 60, 5]);
});

test('the list is read again after a lost response, until the server can be reached', async () => {
  const bank = openBank({ honoured: false });
  const load = vi.fn(async () => {
    if (bank.unreachable) throw new TypeError('Failed to fetch');
    return { items: bank.stored.map((_, id) => ({ id })) };
  });
  // The bank becomes unreachable as soon as the payment settles, so the reading that follows the
  // save fails as well.
  const hook = await renderHook(() => ({
    ledger: useLedger('payments', load, {}),
    save: useSave('payments', (payment: Payment, call) => bank.pay(payment, call.requestKey).finally(() => (bank.unreachable = true))),
  }));
  await until(() => hook.current.ledger.read);
  bank.lost = 1;
  await hook.current.save.run({ orderId: '甲', amount: 100 });
  await until(() => hook.current.ledger.error);
  // Only the save itself is reported, not also the reading after it.
  expect(document.querySelectorAll('[data-global-toast] .MuiAlert-message')).toHaveLength(1);
  bank.unreachable = false;
  // Ends the pause in `connectionOr` at once; without the event, the first one would take 3
  // seconds.
  window.dispatchEvent(new Event('online'));
  await until(() => hook.current.ledger.rows.length === 1);
});
