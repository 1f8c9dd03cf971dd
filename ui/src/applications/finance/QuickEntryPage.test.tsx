/*
 * Checks the quick entry page for someone who types without waiting, while the server answers
 * late, refuses or loses its answer. bookSlowly fills in an entry, confirms it and returns with
 * the request held back, so a test can type meanwhile and then resolve or reject it. The expected
 * amounts show which keystrokes went to which entry. A plain Error stands for a refusal by the
 * server, while a TypeError, as fetch throws it, leaves open whether the entry was saved. The last
 * tests cover batches read from vouchers and pasted files.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bookkeepingApi, enterpriseApi, setAuthToken } from '../../api';
import { holdBack, loseAnswer, mayBeSaved, maybeOnlyOnce, sendAnyway } from '../../testing/network';
import { eventually, page, pick, render, see, userEvent } from '../../testing/render';
import { saveLastPick } from './bookkeeping';
import { QuickEntryPage } from './QuickEntryPage';

beforeEach(async () => {
  setAuthToken('development-sign-in');
  // The page remembers the last picks in localStorage, so without this one test would preset the
  // fields of the next.
  localStorage.removeItem('finance.quickEntry.lastPick');
  await page.viewport(1280, 900);
});
afterEach(() => vi.restoreAllMocks());

/**
 * A locator searches when it is used, so both can be created here before a page has been rendered.
 */
const amount = page.getByRole('textbox', { name: '金额' });
const partner = page.getByRole('combobox', { name: '往来企业' });

/** Fills in an entry and books it; the server answers when the test says so. */
async function bookSlowly(confirm = () => userEvent.keyboard('{Control>}{Enter}{/Control}')) {
  const { partners } = await bookkeepingApi.getOptions();
  // Has to be in place before the entry is confirmed, or the request would get through at once.
  const booking = holdBack(bookkeepingApi, 'createEntry');
  await partner.fill(partners[0].name);
  for (const field of ['公司主体', '银行账户', '会计科目']) await pick(field);
  await confirm();
  // Waiting for the busy label makes sure that what the caller types next falls into the time of
  // the booking.
  await expect.element(page.getByRole('button', { name: '入账中…' })).toBeVisible();
  return booking;
}

test('what is typed while an entry is booked goes into the next one, also after a failure', async () => {
  render(<QuickEntryPage />);
  await amount.fill('500');
  const first = await bookSlowly();
  await userEvent.keyboard('12');
  first.reject(new Error('账期已关闭'));
  await see('账期已关闭');
  await userEvent.keyboard('34');
  // The refused entry is back in the form with its 500; neither the 12 typed before the failure
  // nor the 34 after it may be mixed into it.
  await expect.element(amount).toHaveValue('500');

  const second = await bookSlowly(() => page.getByRole('button', { name: '确认入账' }).dblClick());
  await userEvent.keyboard('12');
  second.resolve();
  await expect.element(page.getByRole('button', { name: '确认入账' })).toBeVisible();
  await userEvent.keyboard('34.56');
  // The 12 typed during the booking and the 34.56 typed after it form one number, although the
  // form was changed to the next entry in between.
  await expect.element(amount).toHaveValue('1234.56');
});

test('an entry that is confirmed while the one before it is booked follows it, once', async () => {
  render(<QuickEntryPage />);
  const booked = async () => (await bookkeepingApi.listLedgerEntries('')).list.map(entry => Number(entry.amount));
  const before = await booked();
  await amount.fill('701');
  const first = await bookSlowly();
  // The second press confirms nothing, since nothing was entered after the first.
  await userEvent.keyboard('{Control>}{Enter}{/Control}702{Control>}{Enter}{/Control}70');
  first.resolve();
  // Compares only amounts that were not in the ledger before. An entry booked twice would appear
  // twice, as in 701, 701, 702.
  await expect.poll(async () => (await booked()).filter(one => !before.includes(one)).sort()).toEqual([701, 702]);
  await expect.element(page.getByRole('button', { name: '确认入账' })).toBeEnabled();
  await userEvent.keyboard('3');
  // The 70 was typed while both entries were still under way and must survive two changes of the
  // form, so that the 3 completes it to 703.
  await expect.element(amount).toHaveValue('703');
});

test('after a lost response, resetting the entry shows the one that was confirmed behind it', async () => {
  render(<QuickEntryPage />);
  await amount.fill('711');
  const first = await bookSlowly();
  // Confirms 712 while 711 is still on its way, so it waits behind it.
  await userEvent.keyboard('712{Control>}{Enter}{/Control}');
  first.reject(new TypeError('Failed to fetch'));
  await see(mayBeSaved);
  // 711 may or may not be saved, so it returns to the form for a decision and 712 has to wait.
  await expect.element(amount).toHaveValue('711');
  await page.getByRole('button', { name: '重置' }).click();
  // The reset gives up 711 only; the waiting 712 comes forward, and a second reset clears that one
  // too.
  await expect.element(amount).toHaveValue('712');
  await page.getByRole('button', { name: '重置' }).click();
  await expect.element(amount).toHaveValue('');
});

test('confirming an entry that is typed blindly does not send the one that has just failed', async () => {
  render(<QuickEntryPage />);
  await amount.fill('731');
  const first = await bookSlowly();
  await userEvent.keyboard('73');
  first.reject(new TypeError('Failed to fetch'));
  await see(mayBeSaved);
  const second = holdBack(bookkeepingApi, 'createEntry');
  // Whoever types this still believes that 732 is in the form, but 731 has come back into it.
  // Confirming now would send the wrong entry.
  await userEvent.keyboard('2{Control>}{Enter}{/Control}');
  // Reads the page at once instead of waiting, so it checks that no booking has started by this
  // moment.
  expect(page.getByRole('button', { name: '入账中…' }).elements()).toHaveLength(0);
  // A click into the field shows that the user has seen the returned entry, and the same keys then
  // confirm it.
  await amount.click();
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(page.getByRole('button', { name: '入账中…' })).toBeVisible();
  second.resolve();
  // The 73 typed before the failure was kept for the next entry, while the 2 typed after it was
  // not.
  await expect.element(amount).toHaveValue('73');
});

test('an entry that has failed can be confirmed again, but not by typing the next one without looking', async () => {
  render(<QuickEntryPage />);
  await amount.fill('741');
  const first = await bookSlowly();
  first.reject(new Error('账期已关闭'));
  await see('账期已关闭');
  const second = holdBack(bookkeepingApi, 'createEntry');
  // Nothing was typed since the failure, so the keys can only mean the entry on display and send
  // it again.
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(page.getByRole('button', { name: '入账中…' })).toBeVisible();
  second.reject(new Error('账期仍未打开'));
  await see('账期仍未打开');
  // With 99 typed first, the confirmation is meant for a next entry and must not send the failed
  // 741.
  await userEvent.keyboard('99{Control>}{Enter}{/Control}');
  expect(page.getByRole('button', { name: '入账中…' }).elements()).toHaveLength(0);
  await expect.element(amount).toHaveValue('741');
  // The button needs no such caution: a click on it confirms the entry that is shown.
  await page.getByRole('button', { name: '确认入账' }).click();
  await see('已入账');
  await expect.element(amount).toHaveValue('');
});

test('the type and the subject that are chosen while an entry is booked stay with the next one', async () => {
  render(<QuickEntryPage />);
  await amount.fill('721');
  const first = await bookSlowly();
  await userEvent.keyboard('722');
  // Changed while 721 is still being booked, so type and subject belong to 722 and must not be
  // overwritten when the form moves on.
  await page.getByRole('radio', { name: '支出' }).click();
  await pick('会计科目', '管理费用');
  first.resolve();
  await expect.element(page.getByRole('button', { name: '确认入账' })).toBeVisible();
  await expect.element(amount).toHaveValue('722');
  await expect.element(page.getByRole('combobox', { name: '会计科目' })).toHaveValue('管理费用');
});

test('an entry whose response was lost is booked once, and the next one starts with its partner', async () => {
  const sent = loseAnswer(bookkeepingApi, 'createEntry');
  render(<QuickEntryPage />);
  await expect.element(amount).toHaveFocus();
  // The form is still empty, so this must send nothing; the count of one call further down
  // includes this attempt.
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await amount.fill('1280.507');
  // The third decimal is cut off while typing, not rounded: 1280.507 becomes 1280.50 and not
  // 1280.51.
  await expect.element(amount).toHaveValue('1280.50');
  // The time makes the name new on each run, so the partner has no record yet and the query at the
  // end finds this entry alone.
  const name = `晨光文具${Date.now()}`;
  await partner.fill(name);
  await expect.element(page.getByText('提交后自动新建档案')).toBeVisible();
  for (const field of ['公司主体', '银行账户', '会计科目']) await pick(field);
  // Also from a field whose options are open.
  await userEvent.keyboard('{ArrowDown}{Control>}{Enter}{/Control}');
  await eventually(() => expect(sent).toHaveBeenCalledTimes(1));
  await expect.element(amount).toHaveValue('1280.50');
  await see(mayBeSaved);
  await amount.click();
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await sendAnyway();
  await see(maybeOnlyOnce);
  await expect.element(amount).toHaveValue('');
  const booked = (await bookkeepingApi.listLedgerEntries(`counterparty=${encodeURIComponent(name)}`)).list;
  // The server had already saved the first request, so sending it again must leave a single entry.
  expect(booked.map(entry => entry.amount)).toEqual([1280.5]);
  await see(/已带出 \d 项常用设置/);
});

test('vouchers become a batch that is confirmed one by one, without the subject and the partner of the last entry', async () => {
  const { subjects, partners } = await bookkeepingApi.getOptions();
  // These remembered picks would preset a manual entry; an entry read from a voucher must leave
  // subject and partner empty for the user to choose.
  saveLastPick({ entryType: 'expense', subjectCode: subjects[0].code, counterpartyId: partners[0].id });
  // Has the recognition return one expense for each amount and runs the upload dialog with a note
  // in place of files.
  const read = async (...amounts: number[]) => {
    vi.spyOn(bookkeepingApi, 'recognize').mockResolvedValue(
      amounts.map(value => ({
        entryType: 'expense',
        amount: value,
        entryDate: '2026-01-02',
        voucherUrls: [],
        missingFields: [],
        confidence: 'high',
      })),
    );
    await page.getByRole('button', { name: '上传凭证识别' }).click();
    await page.getByRole('textbox', { name: '补充说明' }).fill('办公用品');
    await page.getByRole('button', { name: '开始识别' }).click();
  };
  render(<QuickEntryPage />);
  await read(12, 34);
  await expect.element(page.getByText('本次识别出 2 笔 · 正在确认第 1 笔')).toBeVisible();
  await expect.element(amount).toHaveValue('12');
  await expect.element(partner).toHaveValue('');
  await expect.element(page.getByRole('combobox', { name: '会计科目' })).toHaveValue('');
  // A second reading is confirmed after the first.
  await read(56);
  await expect.element(page.getByText('本次识别出 3 笔 · 正在确认第 1 笔')).toBeVisible();
  // The new voucher joins the end of the batch; the one being confirmed stays in the form.
  await expect.element(amount).toHaveValue('12');
  const booked = await bookSlowly();
  // The next form already belongs to the voucher of 34, so these digits must not end up in its
  // amount.
  await userEvent.keyboard('99');
  booked.resolve();
  await expect.element(page.getByText('本次识别出 3 笔 · 正在确认第 2 笔')).toBeVisible();
  await expect.element(amount).toHaveValue('34');
  await page.getByRole('button', { name: '跳过' }).click();
  await expect.element(amount).toHaveValue('56');
  // Gives up what is left of the batch and returns to an empty form.
  await page.getByRole('button', { name: '放弃这批' }).click();
  await expect.element(amount).toHaveValue('');
});

test('if one of the vouchers pasted into an entry fails, none is added and the failure is reported', async () => {
  // The real method is kept before the spy replaces it, so that the mock can pass on requests for
  // other files.
  const { createFileUploadCredential } = enterpriseApi;
  vi.spyOn(enterpriseApi, 'createFileUploadCredential').mockImplementation(async request => {
    if (request.fileName === '坏.pdf') throw new Error('文件已损坏');
    return createFileUploadCredential(request);
  });
  render(<QuickEntryPage />);
  await page.getByRole('button', { name: '补充信息' }).click();
  const paste = (...names: string[]) => {
    const clipboardData = new DataTransfer();
    for (const name of names) clipboardData.items.add(new File(['x'], name, { type: 'application/pdf' }));
    // Sent to the body rather than to a field: files pasted anywhere on the page have to reach the
    // entry.
    document.body.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  };
  paste('好.pdf', '坏.pdf');
  await see('文件已损坏');
  // The good file of the failed paste is not added either; the next paste shows that it is
  // accepted on its own.
  expect(page.getByRole('button', { name: '查看好.pdf' }).elements()).toHaveLength(0);
  paste('好.pdf');
  await expect.element(page.getByRole('button', { name: '查看好.pdf' })).toBeVisible();
});
