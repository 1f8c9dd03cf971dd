import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { operation } from '../../../../common/api/contract';
import { createClient } from '../../api/client';
import { page, render, renderHook, until } from '../../testing/render';
import { useLedger } from './useLedger';
import { type SaveCall, useSave } from './useSave';

interface Payment {
  orderId: string;
  amount: number;
}

const pay = operation('POST /payments').takes<Payment>();

/** Stores every request that reaches it; `lost` says how many responses don't arrive. */
function openBank({ honoured }: { honoured: boolean }) {
  const stored: Payment[] = [];
  const answers = new Map<string, object>();
  const bank = { stored, lost: 0, unreachable: false };
  const json = async (_path: string, { body, headers }: { body?: unknown; headers?: Record<string, string> }) => {
    if (bank.unreachable) throw new TypeError('Failed to fetch');
    const key = headers?.['Idempotency-Key'] ?? '';
    const answer = (honoured && answers.get(key)) || { id: stored.push(body as Payment) };
    answers.set(key, answer);
    if (bank.lost-- > 0) throw new TypeError('Failed to fetch');
    return answer;
  };
  const table = { pay: pay.keyed({ honoured, record: ['orderId'] }).returns<{ id: number }>() };
  return Object.assign(bank, createClient(table, { json, file: vi.fn(), form: vi.fn() }));
}

/** A page whose dialog can be closed and opened again, which forgets everything that the dialog remembers. */
async function openPage(bank: ReturnType<typeof openBank>) {
  const dialog = { current: undefined as unknown as ReturnType<typeof useSave<Payment, { id: number }>> };
  function Dialog() {
    dialog.current = useSave('payments', (payment: Payment, call: SaveCall) => bank.pay(payment, call.requestKey), { success: '已付款' });
    return null;
  }
  function Page() {
    const [opened, setOpened] = useState(0);
    return (
      <button type="button" onClick={() => setOpened(opened + 1)}>
        第 {opened} 次打开
        <Dialog key={opened} />
      </button>
    );
  }
  render(<Page />);
  await until(() => dialog.current);
  return {
    run: (orderId: string, amount: number) => dialog.current.run({ orderId, amount }),
    async reopen() {
      const before = dialog.current.run;
      await page.getByRole('button', { name: '次打开' }).click();
      await until(() => dialog.current.run !== before);
    },
  };
}

const asked = page.getByText('仍要提交吗？', { exact: false });
const amounts = (bank: { stored: Payment[] }) => bank.stored.map(({ amount }) => amount);

test.each([
  ['in the same dialog', false],
  ['after the dialog was closed', true],
])('an honoured key is repeated without a question: %s', async (_where, closes) => {
  const bank = openBank({ honoured: true });
  const dialog = await openPage(bank);
  bank.lost = 1;
  expect((await dialog.run('甲', 100)).ok).toBe(false);
  if (closes) await dialog.reopen();
  expect(await dialog.run('甲', 100)).toEqual({ ok: true, value: { id: 1 } });
  expect(amounts(bank)).toEqual([100]);
});

test('a changed input is not booked on top of an earlier one that turns out to be stored; the next press books it', async () => {
  const bank = openBank({ honoured: true });
  const dialog = await openPage(bank);
  bank.lost = 1;
  await dialog.run('甲', 100);
  await dialog.reopen();
  expect(await dialog.run('甲', 60)).toMatchObject({ ok: false, error: expect.stringContaining('上次提交的内容已经保存') });
  expect(amounts(bank)).toEqual([100]);
  expect((await dialog.run('甲', 60)).ok).toBe(true);
  expect(amounts(bank)).toEqual([100, 60]);
});

test.each([
  ['the same input', 100],
  ['a changed input', 60],
])('where a server may ignore the key, %s is sent again only if the user says so', async (_what, amount) => {
  const bank = openBank({ honoured: false });
  const dialog = await openPage(bank);
  bank.lost = 1;
  await dialog.run('甲', 100);
  await dialog.reopen();

  const refused = dialog.run('甲', amount);
  await expect.element(asked).toBeVisible();
  await page.getByRole('button', { name: '取消' }).click();
  expect(await refused).toMatchObject({ ok: false, reported: true });
  expect(amounts(bank)).toEqual([100]);

  const sent = dialog.run('甲', amount);
  await page.getByRole('button', { name: '仍要提交' }).click();
  expect((await sent).ok).toBe(true);
  expect(amounts(bank)).toEqual([100, amount]);
  await dialog.run('甲', 5);
  expect(amounts(bank)).toEqual([100, amount, 5]);
});

test('another record is saved without a question, which leaves the first one in doubt', async () => {
  const bank = openBank({ honoured: false });
  const dialog = await openPage(bank);
  bank.lost = 1;
  await dialog.run('甲', 100);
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
  expect((await hook.current.run({ orderId: '甲', amount: 60 })).ok).toBe(true);
  expect(amounts(bank)).toEqual([100, 60]);
});

test('the list is read again after a lost response, until the server can be reached', async () => {
  const bank = openBank({ honoured: false });
  const load = vi.fn(async () => {
    if (bank.unreachable) throw new TypeError('Failed to fetch');
    return { items: bank.stored.map((_, id) => ({ id })) };
  });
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
  window.dispatchEvent(new Event('online'));
  await until(() => hook.current.ledger.rows.length === 1);
});
