/*
 * Drives one FormModal through a refused, a failing, an undecided and a successful submission,
 * with a mocked onOk whose successive answers decide how each ends.
 */
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { type Outcome, setToastSink } from '../../kit';
import { eventually, later, page, render, until } from '../../testing/render';
import { FormInput, FormModal, FormSelect } from './FormModal';

test('a form asks for what is required, sends once, and stays open with its values when that fails', async () => {
  const answer = later();
  const onOk = vi.fn(async (_values: object): Promise<Outcome | void> => {});
  // The first call stays pending until the test rejects it, which leaves time for the second click
  // of the double click.
  onOk.mockReturnValueOnce(answer.promise);
  const Account = () => {
    const [open, setOpen] = useState(true);
    return (
      <FormModal title="新增账户" open={open} onCancel={() => setOpen(false)} onOk={onOk} initialValues={{ balance: 0 }}>
        <FormInput label="名称" name="name" required />
        <FormInput label="期初余额" name="balance" type="number" required />
        <FormSelect
          label="类型"
          name="type"
          options={[{ value: 'bank', label: '银行' }]}
          onValueChange={(_, setField) => setField('currency', 'CNY')}
        />
      </FormModal>
    );
  };
  render(<Account />);
  const ok = page.getByRole('button', { name: '确定' });
  await ok.click();
  await expect.element(page.getByText('此字段为必填')).toBeVisible();
  expect(onOk).not.toHaveBeenCalled();

  await page.getByRole('textbox', { name: '名称' }).fill('招行');
  await expect.element(page.getByText('此字段为必填')).not.toBeInTheDocument();
  await page.getByRole('combobox', { name: '类型' }).click();
  await page.getByRole('option', { name: '银行' }).click();
  // The second click arrives while the first submission is pending and must not call onOk again;
  // the call list below would show it.
  await ok.dblClick();
  const messages: string[] = [];
  setToastSink(message => message && messages.push(message));
  answer.reject(new Error('名称已存在'));
  await eventually(() => expect(messages).toEqual(['名称已存在']));
  // Zero counts as a filled-in value, so the required balance passes untouched. The currency has
  // no field of its own: choosing the type set it.
  expect(onOk.mock.calls).toEqual([[{ name: '招行', balance: 0, type: 'bank', currency: 'CNY' }]]);
  // The user has decided not to send it, which is no failure.
  onOk.mockResolvedValueOnce({ ok: false, error: '', reported: true, cause: undefined });
  await ok.click();
  await until(() => onOk.mock.calls.length === 2);
  // The queued answers are used up, so onOk now resolves to undefined, which counts as success and
  // closes the dialog.
  await ok.click();
  await until(() => !document.querySelector('[role=dialog]'));
  expect(messages).toEqual(['名称已存在']);
});
