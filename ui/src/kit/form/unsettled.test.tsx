/*
 * Renders forms and single fields, then types, clicks and tabs as a user would, to check which
 * text counts as a value and which blocks saving. The locators below are shared by the tests and
 * look up their element when used, so they can be declared before anything is rendered. Tests
 * about saving call `openForm`, act on its dialog and then read the calls of the mock that it
 * returned.
 */
import { expect, test, vi } from 'vitest';
import { eventually, page, render, userEvent } from '../../testing/render';
import { Button, type Choice, FormDialog, FormFooter, ModulePage, readNumber, SearchSelect, TextField } from '..';

/**
 * Value and label differ, so a test can tell whether the option's value or merely the typed text
 * was saved.
 */
const suppliers: Choice[] = ['云溪茶园', 'abc公司'].map(label => ({ value: `id ${label}`, label }));
const amount = page.getByRole('textbox', { name: '金额' });
const supplier = page.getByRole('combobox', { name: '供应商' });
const save = page.getByRole('button', { name: '保存' });

function openForm() {
  const saved = vi.fn(async (_form: object) => ({ ok: true as const, value: undefined }));
  render(
    <FormDialog<{ name: string; amount: number | null; supplier: string }>
      title="合同"
      ctrlEnter
      start={{ name: '采购', amount: 5, supplier: 'id 云溪茶园' }}
      fields={[
        { key: 'name', label: '名称', required: '请填写名称' },
        { key: 'amount', label: '金额', type: 'number' },
        { key: 'supplier', label: '供应商', type: 'select', options: suppliers },
      ]}
      onSubmit={saved}
      onClose={() => {}}
    />,
  );
  return saved;
}

// `undefined` means refused. Blanks around a number, currency signs and full-width digits are
// accepted, but a blank inside is not: `10 20` must not become 1020. A comma has to separate
// thousands, so `1,234.50` is read and `1,2` is refused.
test.each([
  ['¥860,000.00', 860_000],
  [' ￥ １２。５ ', 12.5],
  ['\u202d￥1,234.50\u202c', 1234.5],
  ['-¥3', -3],
  ['12\t\n', 12],
  ['10 20', undefined],
  ['10\t200', undefined],
  ['26.8万', undefined],
  ['1,2', undefined],
  ['1e3', undefined],
  ['0x10', undefined],
  ['.', undefined],
])('the text %s is the number %s', (text, number) => {
  expect(readNumber(text)).toBe(number);
});

test('text that is not a number stays, is marked and blocks saving', async () => {
  const saved = openForm();
  await amount.clear();
  await userEvent.type(amount, '26.8万');
  await save.click();
  await expect.element(page.getByText('金额不是有效的数字')).toBeVisible();
  await expect.element(amount).toHaveValue('26.8万');
  await expect.element(amount).toHaveAccessibleDescription('请输入有效的数字');
  expect(saved).not.toHaveBeenCalled();
  await amount.fill('¥268,000.00');
  await save.click();
  // The array must match in length too: exactly one call, so the earlier click on the button saved
  // nothing.
  await eventually(() => expect(saved.mock.calls).toMatchObject([[{ amount: 268_000 }]]));
});

// `abc` is only the beginning of a label and is refused, although the form started with a valid
// supplier; the full label `abc公司` is saved as its option's value without a choice from the list.
test('the shortcut saves the option whose name was typed, and nothing for another text', async () => {
  const saved = openForm();
  await supplier.fill('abc');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await expect.element(page.getByText('请从列表中选择供应商')).toBeVisible();
  expect(saved).not.toHaveBeenCalled();
  await supplier.fill('abc公司');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await eventually(() => expect(saved.mock.calls).toMatchObject([[{ supplier: 'id abc公司' }]]));
});

test('every option is offered, and a name that differs in case can be created', async () => {
  // The last of these is `客户299`, which would be missing if the list were cut off at some length.
  const many = Array.from({ length: 300 }, (_, index) => ({ value: `${index}`, label: `客户${index}` }));
  render(<SearchSelect label="供应商" value="" onChange={() => {}} options={[...suppliers, ...many]} onCreate={async () => undefined} />);
  await supplier.click();
  await expect.element(page.getByText('客户299')).toBeInTheDocument();
  await supplier.fill('ABC公司');
  await expect.element(page.getByText('新建「ABC公司」')).toBeVisible();
});

test('a field that fails the check shows its message, under a label of 12 pixels', async () => {
  openForm();
  const name = page.getByRole('textbox', { name: '名称' });
  await name.clear();
  await save.click();
  await expect.element(name).toHaveAccessibleDescription('请填写名称');
  const { transform, fontSize } = getComputedStyle(document.querySelector('label')!);
  // The label is shrunk by a transform, so its visible size is the font size times the horizontal
  // scale: 16 pixels at 0.75 give 12.
  expect(new DOMMatrix(transform).a * Number.parseFloat(fontSize)).toBeCloseTo(12);
});

test('no focused field is hidden by the sticky footer', async () => {
  await page.viewport(900, 500);
  render(
    <ModulePage title="录入">
      <div style={{ display: 'grid', gap: 16 }}>
        {Array.from({ length: 14 }, (_, index) => (
          <TextField key={index} label={`第 ${index} 项`} />
        ))}
        <FormFooter issues={[]}>
          <Button variant="contained">保存</Button>
        </FormFooter>
      </div>
    </ModulePage>,
  );
  await page.getByRole('textbox', { name: '第 0 项' }).click();
  // Thirteen tabs lead from field 0 to field 13, the last one. Another would reach the button
  // inside the footer, which cannot end above the footer's top.
  for (let step = 0; step < 13; step++) {
    await userEvent.tab();
    const footerTop = document.querySelector('[data-form-footer]')!.getBoundingClientRect().top;
    expect(document.activeElement!.getBoundingClientRect().bottom).toBeLessThanOrEqual(footerTop);
  }
});

test('a select that locks while it creates the typed name sets no state during its rendering', async () => {
  // React reports a state update during rendering through `console.error`, so the spy has to be in
  // place before the first render.
  const warned = vi.spyOn(console, 'error');
  const onChange = vi.fn();
  // The promise never settles, which keeps the select locked while the expectations run.
  render(<SearchSelect label="供应商" value="" options={suppliers} onChange={onChange} onCreate={() => new Promise(() => {})} />);
  await supplier.fill('临安竹器厂');
  await page.getByRole('option', { name: '新建' }).click();
  await expect.element(supplier).toBeDisabled();
  await expect.element(supplier).toHaveValue('');
  expect(warned).not.toHaveBeenCalled();
});
