/*
 * Drives the question dialogs in a browser page through their buttons and keys, and checks both
 * what is shown and what the promises resolve to. The questions are asked by plain function calls,
 * without a component of their own.
 */
import { expect, test, vi } from 'vitest';
import { later, page, render, userEvent } from '../../testing/render';
import { askText, confirm } from './questions';

test('a confirmation stays busy until its action ends, and stays open when the action fails', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  // Settled by hand further down, so that the busy state lasts long enough to be checked.
  const run = later();
  const work = vi.fn(() => run.promise);
  const answer = confirm({ message: '确定删除“云溪”吗？', busyText: '删除中…' }, work);
  await page.getByRole('button', { name: '确定' }).click();
  await expect.element(page.getByRole('button', { name: '删除中…' })).toBeDisabled();
  // Must not close the busy dialog: if it did, the alert expected below could never appear.
  await userEvent.keyboard('{Escape}');
  run.reject(new Error('还有未付款的订单'));
  await expect.element(page.getByRole('alert')).toHaveTextContent('还有未付款的订单');

  // The same question is still open, so a second press runs the action again and settles the first
  // promise.
  work.mockResolvedValue(undefined);
  await page.getByRole('button', { name: '确定' }).click();
  expect(await answer).toBe(true);
  expect(work).toHaveBeenCalledTimes(2);
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();

  const refused = confirm('确定吗？', work);
  await page.getByRole('button', { name: '取消' }).click();
  expect(await refused).toBe(false);
  // Still the two calls from before, as cancelling runs nothing.
  expect(work).toHaveBeenCalledTimes(2);
});

test('a blank or cancelled text does nothing; Enter submits', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  const run = vi.fn(async () => {});
  const answer = askText({ message: '', label: '取消原因' }, run);
  // Two spaces trim to an empty string, which counts as blank.
  await page.getByLabelText('取消原因').fill('  ');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: '确定' })).toBeDisabled();
  expect(run).not.toHaveBeenCalled();
  await page.getByLabelText('取消原因').fill(' 客户改期 ');
  await userEvent.keyboard('{Enter}');
  expect(await answer).toBe('客户改期');
  // The action gets the trimmed text, the same that the promise resolves to.
  expect(run.mock.calls).toEqual([['客户改期']]);

  const cancelled = askText({ message: '', label: '取消原因' }, run);
  await page.getByRole('button', { name: '取消' }).click();
  expect(await cancelled).toBeUndefined();
});

test('a held Enter does not delete, and the focus returns to the control that opened the dialog', async () => {
  let answer: boolean | undefined;
  const ask = async () => {
    answer = await confirm({ message: '删除这份合同？', danger: true });
  };
  // Asked from a real button, so that there is an opener for the focus to return to.
  render(
    <button type="button" onClick={ask}>
      删除
    </button>,
  );
  await page.getByRole('button', { name: '删除' }).click();
  // Waits for the focus first, as the Enter below acts on whatever control has it.
  await expect.element(page.getByRole('button', { name: '取消' })).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: '删除' })).toHaveFocus();
  expect(answer).toBe(false);
});
