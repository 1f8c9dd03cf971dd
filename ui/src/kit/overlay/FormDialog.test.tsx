/*
 * Drives the form dialog in a browser with real typing, clicks and focus, and checks what reaches
 * `onSubmit` and `onClose`. Many cases render through `dialog`, which supplies defaults that each
 * case overrides, and act through the shared locators `name` and `save`; the others render a form
 * of their own. Promises made with `later` hold a save, a search or an upload open until the test
 * resolves them, so the state in between can be examined. `start` is shared, and cases that need
 * other values spread it into a new object.
 */
import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import { later, page, render, until, userEvent } from '../../testing/render';
import { type Outcome, useSave } from '../data';
import { ImageUploadField } from '../files';
import { type Choice, DefinedFields, type FieldDefinition, type FormStore, NumberField, SearchSelect } from '../form';
import { ViewportDeferred } from '../layout';
import { FormDialog, type FormDialogProps } from './FormDialog';

const start = { name: '', count: 1 as number | null, note: '' };
type Form = typeof start;
/**
 * `note` is shown, and therefore required, only while the name is 其他; with another name an empty
 * note doesn't prevent saving.
 */
const fields: FieldDefinition<Form>[] = [
  { key: 'name', label: '名称', required: '请填写名称' },
  { key: 'count', label: '数量', type: 'number', control: field => <NumberField {...field} max={99} /> },
  { key: 'note', label: '备注', type: 'long', required: '请填写备注', shown: form => form.name === '其他' },
];
const saved: Outcome = { ok: true, value: undefined };
/**
 * The given props are spread last, so each replaces its default. `onClose` does nothing by
 * default, so the dialog stays rendered even after a successful save.
 */
const dialog = (props: Partial<FormDialogProps<Form>>) =>
  render(<FormDialog title="新增" start={start} fields={fields} onSubmit={async () => saved} onClose={() => {}} {...props} />);
const name = page.getByLabelText('名称');
/**
 * The pattern matches both 保存 and 保存中…, so the same locator finds the button before and during a
 * save.
 */
const save = page.getByRole('button', { name: /保存/ });
/**
 * Tries both ways to leave without a button: the Escape key and a click on the container around
 * the dialog's paper.
 */
const dismissals = async () => {
  await userEvent.keyboard('{Escape}');
  (document.querySelector('.MuiDialog-container') as HTMLElement).click();
};

test('saving can be neither repeated nor dismissed, and a failure keeps what was typed', async () => {
  const answer = later<Outcome>();
  const onSubmit = vi.fn(() => answer.promise);
  const onClose = vi.fn();
  dialog({ onSubmit, onClose, ctrlEnter: true });
  await name.fill('云溪');
  // Both presses happen while Control is held, so each could request a submit. The call list
  // checked below must still hold a single entry.
  await userEvent.keyboard('{Control>}{Enter}{Enter}{/Control}');
  await expect.element(save).toBeDisabled();
  await expect.element(save).toHaveTextContent('保存中…');
  await dismissals();
  expect(onClose).not.toHaveBeenCalled();

  answer.resolve({ ok: false, error: '名称“云溪”已存在', reported: false, cause: undefined });
  await expect.element(page.getByRole('alert')).toHaveTextContent('名称“云溪”已存在');
  await expect.element(name).toHaveValue('云溪');
  // The form is inert during the save, which takes the focus from the field; it has to return
  // there before the next typing.
  await until(() => document.activeElement === name.element());
  expect(onSubmit.mock.calls).toEqual([[{ name: '云溪', count: 1, note: '' }]]);

  // Typed without clicking the field first, so this also relies on the restored focus. The changed
  // value is what removes the message.
  await userEvent.keyboard('二');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  onSubmit.mockResolvedValue(saved);
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await until(() => onClose.mock.calls.length);
});

test("a failure stays while others' changes are taken over, until the user changes something", async () => {
  const stored = { ...start, name: '云溪', note: '旧' };
  const onSubmit = vi.fn(async (): Promise<Outcome> => ({ ok: false, error: '请先上传附件', reported: false, cause: undefined }));
  // Each call builds a new `start` that differs only in `count`. The stored record already has
  // another note, 新 instead of 旧, as if someone else had edited it.
  const shown = (count: number) => (
    <FormDialog
      title="编辑"
      start={{ ...stored, count }}
      followsStart
      stored={{ read: () => new Promise<Form>(resolve => setTimeout(() => resolve({ ...stored, count, note: '新' }))) }}
      fields={fields}
      onSubmit={onSubmit}
      onClose={() => {}}
    />
  );
  const { rerender } = render(shown(1));
  await save.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('请先上传附件');
  // The new `start` changes the form's values from outside. The message is cleared only when
  // values change under the same `start`, so it must survive this step and disappear with the
  // typed name below.
  rerender(shown(2));
  await expect.element(page.getByLabelText('数量')).toHaveValue('2');
  await expect.element(page.getByRole('alert')).toHaveTextContent('请先上传附件');
  await name.fill('云溪二');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('while something is in progress the dialog can be neither saved nor closed', async () => {
  const onSubmit = vi.fn(async () => saved);
  const onClose = vi.fn();
  // The name is filled in so that `waiting` alone, and not a missing required value, keeps the
  // dialog from saving.
  dialog({ start: { ...start, name: '云溪' }, waiting: true, onSubmit, onClose });
  await expect.element(save).toBeDisabled();
  await expect.element(page.getByRole('button', { name: '取消' })).toBeDisabled();
  await dismissals();
  expect([onSubmit.mock.calls.length, onClose.mock.calls.length]).toEqual([0, 0]);
});

test('a failure that a save has already reported is not reported again', async () => {
  const Supplier = () => {
    // The rejected save is reported by `useSave` itself, and its outcome is passed on to the
    // dialog through `saving.run`.
    const saving = useSave('suppliers', (_: Form) => Promise.reject(Object.assign(new Error('额度不足'), { status: 409 })));
    return <FormDialog title="新增" start={{ ...start, name: '云溪' }} fields={fields} onSubmit={saving.run} onClose={() => {}} />;
  };
  render(<Supplier />);
  await save.click();
  await expect.element(page.getByText('额度不足')).toBeInTheDocument();
  // A second match would mean that the dialog had repeated the message above its buttons.
  expect(page.getByText('额度不足').elements()).toHaveLength(1);
  await expect.element(save).toBeEnabled();
});

test('problems are reported in field order; a hidden field requires nothing', async () => {
  const onSubmit = vi.fn(async () => saved);
  // `problemsOf` may return false in place of a problem, so a rule can be written as a condition
  // followed by `&&`.
  dialog({ onSubmit, problemsAs: 'field', problemsOf: form => [form.name === '甲' && ['name', '名称至少两个字']] });
  await save.click();
  await expect.element(page.getByText('请填写名称')).toBeInTheDocument();
  await name.fill('甲');
  // No second click on save is needed: after the first check the field shows its current problem
  // as the value changes.
  await expect.element(page.getByText('名称至少两个字')).toBeInTheDocument();
  await name.fill('其他');
  await save.click();
  await expect.element(page.getByText('请填写备注')).toBeInTheDocument();
  expect(onSubmit).not.toHaveBeenCalled();
  // This name hides the note again, so its requirement no longer applies and the next save goes
  // through.
  await name.fill('云溪');
  await save.click();
  expect(onSubmit).toHaveBeenCalledOnce();
});

test('a problem shown in a line is named there only, and disappears as soon as it is fixed', async () => {
  dialog({ problemsAs: 'line' });
  await save.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('请填写名称');
  // The field is marked as invalid but doesn't repeat the text, which is why the count below is
  // one.
  await expect.element(name).toHaveAttribute('aria-invalid', 'true');
  expect(page.getByText('请填写名称').elements()).toHaveLength(1);
  await name.fill('云溪');
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
});

test('Enter saves from the last field only, so that no form is saved half filled in', async () => {
  const onSubmit = vi.fn(async () => saved);
  dialog({ onSubmit, fields: fields.filter(({ key }) => key !== 'note') });
  await name.fill('云溪');
  // Enter moves from the name to the count, where 3 replaces the initial 1; the saved count is 3,
  // not 13.
  await userEvent.keyboard('{Enter}3');
  expect(onSubmit).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  await until(() => onSubmit.mock.calls.length);
  expect(onSubmit.mock.calls).toEqual([[{ name: '云溪', count: 3, note: '' }]]);
});

// With a single field, Enter would normally save, since that field is also the last. Two things
// prevent it: `onSubmit` being a booking object with `run`, and a deferred section in the form,
// which makes it impossible to tell whether more fields follow.
test.each([
  ['a booking', { onSubmit: { run: async () => saved, busy: false, busyIds: new Set<string>(), record: start } }],
  [
    'a document with lines',
    {
      children: (form: FormStore<Form>) => (
        <ViewportDeferred atOnce>
          <DefinedFields form={form} fields={fields.slice(0, 1)} />
        </ViewportDeferred>
      ),
    },
  ],
])('%s is sent only by its button', async (_what, props) => {
  const onClose = vi.fn();
  dialog({ fields: fields.slice(0, 1), onClose, ...props });
  await name.fill('云溪');
  await userEvent.keyboard('{Enter}');
  await expect.element(save).toBeEnabled();
  expect(onClose).not.toHaveBeenCalled();
  await save.click();
  await until(() => onClose.mock.calls.length);
});

test('Enter goes from field to field, also into lines that are not drawn yet, and chooses nothing on its way', async () => {
  const onSubmit = vi.fn(async () => saved);
  // The shop is empty while the day is already filled in, and neither they nor the switch may be
  // altered by Enter passing through.
  const empty = { first: null, second: null, third: null, shop: '', day: '2025-03-05', checked: false };
  const number = (key: keyof typeof empty): FieldDefinition<typeof empty> => ({ key, label: key, type: 'number' });
  render(
    <FormDialog title="收货" start={empty} onSubmit={onSubmit} onClose={() => {}}>
      {form => (
        <>
          <DefinedFields
            form={form}
            fields={[
              number('first'),
              { key: 'shop', label: '门店', type: 'select', options: [{ value: 'west', label: '西湖店' }] },
              { key: 'day', label: '日期', type: 'date' },
              { key: 'checked', label: '质检', type: 'switch' },
            ]}
          />
          {(['second', 'third'] as const).map(key => (
            <ViewportDeferred key={key}>
              <div style={{ paddingTop: 3000 }}>
                <DefinedFields form={form} fields={[number(key)]} />
              </div>
            </ViewportDeferred>
          ))}
        </>
      )}
    </FormDialog>,
  );
  await page.getByLabelText('first').click();
  // Two presses lead from `first` to `second`, so there is at most one stop among the three
  // controls between them. The 3000 pixels of padding push the later number fields far down, so
  // Enter has to reach beyond what is visible.
  await userEvent.keyboard('10{Enter}{Enter}20{Enter}30{Enter}');
  await save.click();
  // Exactly one call, from the button: the Enter after 30 didn't save, although it was pressed in
  // the last field.
  expect(onSubmit.mock.calls).toEqual([[{ ...empty, first: 10, second: 20, third: 30 }]]);
});

test('a second Enter goes on while an item is still being found, and the price that it brings is replaced by the typed one', async () => {
  const onSubmit = vi.fn(async () => saved);
  const found = later<Choice[]>();
  // Empty text finds nothing at once; any typed text waits for `found`, which keeps the search
  // pending across both presses of Enter.
  const search = async (typed: string) => (typed ? found.promise : []);
  render(
    <FormDialog
      title="新增"
      start={{ item: '', price: null as number | null }}
      fields={[
        { key: 'item', label: '商品', also: () => ({ price: 7 }), control: field => <SearchSelect {...field} options={search} /> },
        { key: 'price', label: '单价', type: 'number' },
      ]}
      onSubmit={onSubmit}
      onClose={() => {}}
    />,
  );
  const price = page.getByLabelText('单价');
  await page.getByRole('combobox', { name: '商品' }).click();
  // The first Enter asks for the item that is still being searched for, and the second moves on to
  // the price without waiting.
  await userEvent.keyboard('龙井{Enter}{Enter}');
  await expect.element(price).toHaveFocus();
  found.resolve([{ value: 'tea', label: '龙井' }]);
  await expect.element(price).toHaveValue('7');
  // The price 7 arrives while its field already has the focus. Typing must replace it, giving 45.8
  // and not 745.8.
  await userEvent.keyboard('45.8');
  await save.click();
  expect(onSubmit.mock.calls).toEqual([[{ item: 'tea', price: 45.8 }]]);
});

test('Enter that ends a Chinese word does not save', async () => {
  const onSubmit = vi.fn(async () => saved);
  dialog({ onSubmit, fields: fields.slice(0, 1) });
  await name.click();
  // Composition can't be produced with ordinary key presses, so the input method's events are sent
  // through the browser's debugging protocol.
  const keyboard = cdp() as unknown as { send(method: string, parameters: object): Promise<unknown> };
  await keyboard.send('Input.imeSetComposition', { text: 'yun', selectionStart: 3, selectionEnd: 3 });
  // While text is being composed, the browser reports the key as `Process`, and Enter is
  // recognizable only by its `code`. It belongs to the input method and must not submit.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', code: 'Enter', windowsVirtualKeyCode: 229 });
  await keyboard.send('Input.insertText', { text: '云' });
  await expect.element(name).toHaveValue('云');
  expect(onSubmit).not.toHaveBeenCalled();
  // Composition has ended, so this Enter is an ordinary one, and in the only field it saves.
  await userEvent.keyboard('{Enter}');
  expect(onSubmit).toHaveBeenCalledOnce();
});

test('Ctrl+Enter saves the number that is still being typed, brought within its limits', async () => {
  const onSubmit = vi.fn(async () => saved);
  dialog({ onSubmit, start: { ...start, name: '云溪' }, ctrlEnter: true });
  // The first digit is full-width. The text is read as 120 and then limited to the field's maximum
  // of 99, although the field is never left before saving.
  await page.getByLabelText('数量').fill('１20');
  await userEvent.keyboard('{Control>}{Enter}{/Control}');
  await until(() => onSubmit.mock.calls.length);
  expect(onSubmit.mock.calls).toEqual([[{ name: '云溪', count: 99, note: '' }]]);
});

test('changes are discarded only after a confirmation, which appears only when there are any', async () => {
  const onClose = vi.fn();
  dialog({ onClose, askBeforeDiscard: { message: '关闭后修改会丢失。' } });
  // Nothing has been changed yet, so the dialog closes without a question. The mocked `onClose`
  // doesn't remove it, which lets the test continue with the same dialog.
  await page.getByRole('button', { name: '取消' }).click();
  expect(onClose).toHaveBeenCalledOnce();
  await name.fill('云溪');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('关闭后修改会丢失。')).toBeVisible();
  // This Escape dismisses only the question; the form stays open and the close count remains one.
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('关闭后修改会丢失。')).not.toBeInTheDocument();
  expect(onClose).toHaveBeenCalledOnce();
  await page.getByRole('button', { name: '关闭' }).click();
  await page.getByRole('button', { name: '放弃修改' }).click();
  expect(onClose).toHaveBeenCalledTimes(2);
});

test('nothing is saved while an image is still being uploaded', async () => {
  const stored = later<string>();
  const onSubmit = vi.fn(async () => saved);
  render(
    <FormDialog
      title="新增"
      start={{ logo: [] as string[] }}
      fields={[
        { key: 'logo', label: 'Logo', control: field => <ImageUploadField {...field} category="logos" upload={() => stored.promise} /> },
      ]}
      onSubmit={onSubmit}
      onClose={() => {}}
    />,
  );
  const chosen = new DataTransfer();
  chosen.items.add(new File(['x'], 'logo.png', { type: 'image/png' }));
  // Stands in for the browser's file chooser, which a test can't operate: the next click on an
  // input puts the file in place and announces the change. A `function` is needed so that `this`
  // is that input.
  vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
    this.files = chosen.files;
    this.dispatchEvent(new Event('change'));
  });
  await page.getByRole('button', { name: '上传图片' }).click();
  await expect.element(page.getByRole('button', { name: '上传中' })).toBeVisible();
  // The click does reach the form, but `submit` stops at the element marked as busy and shows a
  // warning instead of sending a record without the image.
  await save.click();
  await expect.element(page.getByText('文件正在上传，请稍候')).toBeVisible();
  expect(onSubmit).not.toHaveBeenCalled();
  stored.resolve('data:image/gif;base64,R0lGODlhAQABAAAAACw=');
  // The delete button shows that the uploaded image has become part of the form's value, so the
  // next save can include it.
  await expect.element(page.getByRole('button', { name: '删除Logo 1' })).toBeVisible();
  await save.click();
  expect(onSubmit.mock.calls).toEqual([[{ logo: ['data:image/gif;base64,R0lGODlhAQABAAAAACw='] }]]);
});
