/*
 * Runs the form controls in a real page and checks what a user sees against what the owner of the
 * value is told. Most tests render a control inside a small component that holds its value, act
 * through the keyboard or mouse, and then compare the shown text with the recorded `onChange`
 * calls. Slow servers are played by promises that a test settles itself, so the order of typing
 * and answers is fixed instead of left to chance. Before checking that something did not happen,
 * several tests first wait for a visible sign that the step before it is over.
 */
import MenuItem from '@mui/material/MenuItem';
import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { later, page, render, see, until, userEvent } from '../../testing/render';
import { BeijingDateTimePicker } from './BeijingDateTimePicker';
import { cleanHtml, toLinkAddress } from './cleanHtml';
import type { Choice } from './fields';
import { NumberField, NumberTextField } from './NumberField';
import { RichTextField } from './RichTextField';
import { collectSelectOptions } from './SearchableSelectField';
import { SearchSelect, type SearchSelectProps } from './SearchSelect';
import { UnifiedTextField } from './UnifiedTextField';
import { useForm } from './useForm';

/**
 * Value and label are the same text here; tests that must tell them apart bring their own options.
 */
const options: Choice[] = ['ABC', '云溪'].map(label => ({ value: label, label }));
/**
 * Reads the list as it is at this moment, without waiting or retrying.
 */
const entries = () =>
  page
    .getByRole('option')
    .elements()
    .map(entry => entry.textContent);
/**
 * Holds the value as a page would, starting from `start`. `value` and `onChange` come after the
 * spread props, so the state stays in charge, and a given `onChange` is called in addition.
 */
function Select({ onChange, start = '', ...props }: Partial<SearchSelectProps> & { start?: string }) {
  const [value, setValue] = useState(start);
  const change = (next: string) => {
    setValue(next);
    onChange?.(next);
  };
  return <SearchSelect label="品牌" options={options} {...props} value={value} onChange={change} />;
}
/**
 * A locator searches the page each time it is used, so one can be shared by tests that render
 * later.
 */
const brand = page.getByRole('combobox', { name: '品牌' });

test('a new name can be created, one at a time; an existing one cannot', async () => {
  // Stays unsettled until the test resolves it, which leaves time to look at the field during the
  // creation.
  const made = later<Choice | undefined>();
  const onCreate = vi.fn(() => made.promise);
  const onChange = vi.fn();
  render(<Select onCreate={onCreate} onChange={onChange} />);
  // This is exactly the name of an option, so no entry for creating it is offered.
  await brand.fill('ABC');
  expect(entries()).toEqual(['ABC']);
  // The surrounding spaces belong neither to the offered name nor to the one passed to `onCreate`.
  await brand.fill(' abd ');
  expect(entries()).toEqual(['新建「abd」']);
  await page.getByRole('option').click();
  // The disabled field is what prevents a second creation while the first is running.
  await expect.element(brand).toBeDisabled();
  made.resolve({ value: '7', label: 'abd' });
  await expect.element(brand).toHaveValue('abd');
  await expect.element(brand).toHaveFocus();
  // The creator gets the typed name, while the owner gets the value `7` that came back and not the
  // label.
  expect([onCreate.mock.calls, onChange.mock.calls]).toEqual([[['abd']], [['7']]]);
});

test('a name whose creation got no response is not called failed, since it may exist, and can be typed again', async () => {
  // A `TypeError` is what `fetch` rejects with when no response arrives, so the outcome on the
  // server is unknown.
  render(<Select onCreate={() => Promise.reject(new TypeError('Failed to fetch'))} />);
  await brand.fill('abd');
  await page.getByRole('option').click();
  await see('没有收到答复，操作可能已生效，请先核对');
  await brand.click();
  // Real key presses would be added to any text left in the field, and the offered name would then
  // be `abdabd`.
  await userEvent.keyboard('abd');
  await expect.element(page.getByRole('option', { name: '新建「abd」' })).toBeVisible();
});

test('what is typed for another choice stays while the server is searched', async () => {
  const found: string[] = [];
  const search = async (typed: string) => {
    found.push(typed);
    // Each answer consists of new objects, so options that are equal are still not identical from
    // one search to the next.
    return options.filter(({ label }) => label.includes(typed)).map(option => ({ ...option }));
  };
  render(<Select start="ABC" chosenLabel="ABC" options={search} onCreate={async () => undefined} />);
  // The second round shows that the first one, left without a choice, does not disturb the next
  // text.
  for (const name of ['新一', '新二']) {
    await brand.click();
    await brand.fill(name);
    // The text must outlast the search, so the checks wait until this name has really been asked
    // for.
    await until(() => found.includes(name));
    await expect.element(page.getByRole('option', { name: `新建「${name}」` })).toBeVisible();
    await expect.element(brand).toHaveValue(name);
    await userEvent.tab();
  }
});

test('a free text can have several words although its owner trims it', async () => {
  const Trimmed = () => {
    const [name, setName] = useState('');
    // The owner turns `Blue ` into `Blue` as soon as the space is typed. A field that took its
    // text back from the value would end with `BlueSky`.
    return <SearchSelect freeText label="品牌" options={options} value={name} onChange={typed => setName(typed.trim())} />;
  };
  render(<Trimmed />);
  await brand.click();
  await userEvent.keyboard('Blue Sky');
  await expect.element(brand).toHaveValue('Blue Sky');
});

test('a stored value that is not listed stays and shows its name', async () => {
  const onChange = vi.fn();
  // `gone` matches no option, so the shown name can only come from `chosenLabel`.
  render(<Select start="gone" chosenLabel="一号仓（已停用）" onChange={onChange} />);
  await expect.element(brand).toHaveValue('一号仓（已停用）');
  await brand.click();
  // The shown name does not filter the list: opening it offers every option.
  expect(entries()).toEqual(['ABC', '云溪']);
  await userEvent.keyboard('{Escape}{Tab}');
  await expect.element(brand).toHaveValue('一号仓（已停用）');
  // Opening, closing and leaving must not replace or clear a value that the list does not know.
  expect(onChange).not.toHaveBeenCalled();
});

test('only the options fetched for the latest text are used, and a failure is shown', async () => {
  // One promise for each text, so that the answers can arrive in another order than the questions.
  const answers: Record<string, ReturnType<typeof later<Choice[]>>> = { '': later(), 云: later(), 云溪: later() };
  const asked: string[] = [];
  const load = (typed: string) => {
    asked.push(typed);
    return answers[typed].promise;
  };
  render(<Select options={load} />);
  await brand.click();
  // Each wait makes sure that the request was sent before the text changes again; otherwise there
  // would be no outdated answer to ignore.
  await until(() => asked.length === 1);
  await brand.fill('云');
  await until(() => asked.length === 2);
  await brand.fill('云溪');
  await until(() => asked.length === 3);
  answers.云溪.resolve([{ value: '1', label: '云溪智能' }]);
  await expect.element(page.getByRole('option', { name: '云溪智能' })).toBeVisible();
  // The answer for the shorter text arrives last. If it replaced the list, Enter would choose 云海.
  answers.云.resolve([{ value: '2', label: '云海' }]);
  await userEvent.keyboard('{Enter}');
  await expect.element(brand).toHaveValue('云溪智能');
  // Must exist before the text is typed, because `load` looks it up as soon as it is called.
  answers.x = later();
  await brand.fill('x');
  await until(() => asked.at(-1) === 'x');
  answers.x.reject(new Error('客户列表读取失败'));
  await expect.element(page.getByText('客户列表读取失败')).toBeVisible();
});

/**
 * The code `SP0007` is also the beginning of `SP00071`, and that product comes first. Taking the
 * first match would therefore choose the wrong one.
 */
const products: Choice[] = ['茶点 3000 号', '茶点 71 号', '茶点 7 号'].map((label, at) => {
  const code = ['SP3000', 'SP00071', 'SP0007'][at];
  return { value: code, label, names: [code] };
});

test.each([
  ['the product with exactly this code', 'SP0007', '{Enter}', '茶点 7 号'],
  ['the same after the field was left', 'SP0007', '{Enter}{Tab}', '茶点 7 号'],
  ['nothing for a part of a name', '71', '{Enter}', '71'],
  ['nothing without Enter', 'SP0007', '{Tab}', ''],
])('a text that is entered while the server searches chooses %s', async (_what, typed, keys, shown) => {
  const found = later<Choice[]>();
  const onChange = vi.fn();
  // The full list comes at once for an empty text, while any typed text waits for `found`.
  const load = vi.fn(async (text: string) => (text ? found.promise : products));
  render(<Select options={load} onChange={onChange} />);
  await brand.click();
  await expect.element(page.getByRole('option', { name: '茶点 3000 号' })).toBeVisible();
  await userEvent.keyboard(typed);
  // Once the old options are gone, the keys that follow are pressed while there is nothing to
  // choose from.
  await expect.element(page.getByRole('option', { name: '茶点 3000 号' })).not.toBeInTheDocument();
  await userEvent.keyboard(keys);
  // Enter alone decides nothing before the answer is there.
  expect(onChange).not.toHaveBeenCalled();
  // For `71` this leaves a single product, which is still not chosen, because the text is only a
  // part of its name.
  found.resolve(products.filter(({ label, value }) => `${label}${value}`.includes(typed)));
  await expect.element(brand).toHaveValue(shown);
  // Both rows that end with a product expect its code exactly once, and the other two expect no
  // report at all.
  expect(onChange.mock.calls).toEqual(shown.startsWith('茶点') ? [['SP0007']] : []);
});

/**
 * Name and code are searched as one text, as a server might do, so `SP0007` finds two products.
 */
const findProducts = async (typed: string) => products.filter(({ label, value }) => `${label}${value}`.includes(typed));

test.each([
  ['a code that is scanned while the one before it is still searched', false, 'SP0007'],
  ['a code that is scanned after the one before it was chosen', true, 'SP0007'],
  ['a name that an input method enters after a code was chosen', true, '茶点 7 号'],
])('%s replaces it', async (_what, waits, next) => {
  // The rows differ in whether the first product is already chosen when the second text arrives.
  // In both cases the new text must not be appended to what is there.
  render(<Select freeText options={findProducts} />);
  await brand.click();
  await userEvent.keyboard('SP3000{Enter}');
  if (waits) await expect.element(brand).toHaveValue('茶点 3000 号');
  await userEvent.keyboard(`${next}{Enter}`);
  await expect.element(brand).toHaveValue('茶点 7 号');
});

test('a free text that was left means the option with exactly this code', async () => {
  render(<Select freeText options={findProducts} />);
  await brand.click();
  // Leaving is enough with `freeText`; in the table further up, the same code followed by Tab
  // without Enter leaves a field without `freeText` empty.
  await userEvent.keyboard('SP0007{Tab}');
  await expect.element(brand).toHaveValue('茶点 7 号');
});

test.each([
  ['left', '{Tab}'],
  ['sent', '{Control>}{Enter}{/Control}'],
])('a free text that was %s does not come back when its form is emptied, not even as a new option', async (_how, keys) => {
  const onChange = vi.fn();
  // The value lives here so that the button can empty it from outside, without the field taking
  // part.
  const Entry = ({ names }: { names: string[] }) => {
    const [name, setName] = useState('');
    return (
      <>
        <SearchSelect
          freeText
          label="品牌"
          options={names.map(value => ({ value, label: value }))}
          value={name}
          onChange={typed => {
            setName(typed);
            onChange(typed);
          }}
        />
        <button type="button" onClick={() => setName('')}>
          下一笔
        </button>
      </>
    );
  };
  const { rerender } = render(<Entry names={['云溪']} />);
  await brand.click();
  // The name is not among the options yet, so it is kept as free text.
  await userEvent.keyboard(`晨光${keys}`);
  await page.getByRole('button', { name: '下一笔' }).click();
  await expect.element(brand).toHaveValue('');
  // Now the name left earlier is also an option. A remembered text would match it and be chosen on
  // leaving.
  rerender(<Entry names={['云溪', '晨光']} />);
  await brand.click();
  await expect.element(page.getByRole('option', { name: '晨光' })).toBeVisible();
  // Drops the reports from typing, so that the last check covers only opening and leaving.
  onChange.mockClear();
  await userEvent.tab();
  // Waits until the field has really been left, since a report on leaving could not have come
  // earlier.
  await expect.element(brand).not.toHaveFocus();
  expect(onChange).not.toHaveBeenCalled();
});

test('Enter prefers the option that is named exactly, but not to one chosen by the arrow keys', async () => {
  render(<Select options={products} />);
  // Finds 茶点 71 号 and 茶点 7 号, in this order; Enter skips the first for the exact code.
  await brand.fill('SP0007');
  await userEvent.keyboard('{Enter}');
  await expect.element(brand).toHaveValue('茶点 7 号');
  // The list has to be closed before the second half, which would otherwise start from the old
  // one.
  await expect.element(page.getByRole('listbox')).not.toBeInTheDocument();
  await brand.fill('SP0007');
  // The same text now leads to the other product, because the arrow key was used before Enter.
  await userEvent.keyboard('{ArrowUp}{Enter}');
  await expect.element(brand).toHaveValue('茶点 71 号');
});

test('options given as children: numbers match their text, and hidden icons do not count as text', async () => {
  const onChange = vi.fn();
  render(
    <UnifiedTextField
      select
      name="state"
      label="状态"
      value={5}
      onChange={change => onChange(change.target)}
      onCreateOption={async () => 7}
    >
      <MenuItem value="5">
        <i aria-hidden="true">!</i> 启用 <b>中</b>
      </MenuItem>
      <>
        <MenuItem value={0}>停用</MenuItem>
      </>
    </UnifiedTextField>,
  );
  const state = page.getByRole('combobox', { name: '状态' });
  // The number 5 finds the option whose value is the text `5`. Its name leaves out the hidden `!`
  // and joins the remaining pieces with single spaces.
  await expect.element(state).toHaveValue('启用 中');
  // This option sits inside a fragment and is found all the same.
  await state.fill('停');
  await userEvent.keyboard('{Enter}');
  // No option has this name, so Enter creates it through `onCreateOption`.
  await state.fill('新的');
  await userEvent.keyboard('{Enter}');
  // The creation is asynchronous, so its report comes after the key press.
  await until(() => onChange.mock.calls.length === 2);
  // Both values arrive as numbers, although the select works with text: 0 comes from the option,
  // and 7 from the creation, without ever being listed.
  expect(onChange.mock.calls).toEqual([[{ name: 'state', value: 0 }], [{ name: 'state', value: 7 }]]);
  // Plain text and numbers are no options, and an element without a value is only searched for
  // options inside it.
  expect(collectSelectOptions(['text', 3, <MenuItem key="1">no value</MenuItem>])).toEqual([]);
});

test('a number is left alone while it is typed and brought within its limits on leaving', async () => {
  const onChange = vi.fn();
  const Amount = () => {
    // Besides numbers the value may be the placeholder that `keepText` lets through, or null for
    // nothing usable.
    const [value, setValue] = useState<number | '{{count}}' | null>(3);
    const change = (next: typeof value) => {
      setValue(next);
      onChange(next);
    };
    return (
      <NumberField
        label="数量"
        value={value}
        onChange={change}
        min={10}
        max={500}
        decimals={2}
        keepText={typed => (typed === '{{count}}' ? typed : undefined)}
      />
    );
  };
  render(<Amount />);
  const field = page.getByLabelText('数量');
  // Each row is a typed text and what is shown after leaving. 5 rises to the minimum of 10, and
  // `9,999` is read as 9999 and lowered to 500. Full-width digits and points are understood, while
  // `¥ 1,2` is no number and stays as typed.
  for (const [typed, shown] of [
    ['5', '10'],
    ['１２．005', '12.01'],
    ['9,999', '500'],
    ['{{count}}', '{{count}}'],
    ['¥ 1,2', '¥ 1,2'],
    ['¥ 12。5', '12.5'],
    ['', ''],
  ]) {
    await field.fill(typed);
    // While the field has the focus, even a number outside the limits is left as it is.
    await expect.element(field).toHaveValue(typed);
    await userEvent.tab();
    await expect.element(field).toHaveValue(shown);
  }
  // Seven rows give seven reports, so 5 and 9999 never reached the owner. The unreadable text and
  // the empty one both report null.
  expect(onChange.mock.calls.flat()).toEqual([10, 12.01, 500, '{{count}}', null, 12.5, null]);
});

test('a click into a prefilled number selects it, and a third decimal of an amount is refused, not rounded', async () => {
  const onChange = vi.fn();
  const Amount = () => {
    const [value, setValue] = useState('800');
    return <NumberTextField label="金额" value={value} maxDecimals={2} onChange={next => (setValue(next), onChange(next))} />;
  };
  render(<Amount />);
  const field = page.getByLabelText('金额');
  // The first click selects all of `800`, so the keys replace it instead of extending it.
  await field.click();
  await userEvent.keyboard('20');
  await expect.element(field).toHaveValue('20');
  // The field already has the focus, so this click must not select again; `5` joins the two
  // digits, at a place that depends on where the click landed.
  await field.click();
  await userEvent.keyboard('5');
  expect((field.element() as HTMLInputElement).value).toHaveLength(3); // the second click places the cursor
  await userEvent.tab();
  (field.element() as HTMLElement).focus(); // as a dialog does with its first field
  await field.click();
  await userEvent.keyboard('40');
  await expect.element(field).toHaveValue('40');
  // JavaScript prints the second number as `1e-7`, which shows no decimals, so they have to be
  // counted in the typed text. The third ends in a zero and loses nothing at two decimals.
  for (const [typed, problem] of [
    ['12.345', '最多 2 位小数'],
    ['0.0000001', '最多 2 位小数'],
    ['12.340', undefined],
  ]) {
    await field.fill(typed!);
    await userEvent.tab();
    if (problem) await expect.element(page.getByText(problem)).toBeVisible();
    else await expect.element(page.getByText('位小数')).not.toBeInTheDocument();
  }
  // A refused amount is reported as empty, not as the nearest amount, and `12.340` arrives as
  // `12.34`.
  expect(onChange.mock.calls.flat().slice(-2)).toEqual(['', '12.34']);
});

test('the error of a field that is left takes no click from the button that is being pressed', async () => {
  const press = vi.fn();
  render(
    <>
      <NumberField label="数量" value={1} onChange={() => {}} />
      <button type="button" onClick={press}>
        添加
      </button>
    </>,
  );
  await page.getByLabelText('数量').fill('一');
  // Pressing the mouse button takes the focus from the field, which brings up the error. A browser
  // sends the click only if the release hits the same button, so the message must not push it away
  // in between.
  await page.getByRole('button', { name: '添加' }).click();
  await expect.element(page.getByText('请输入有效的数字')).toBeVisible();
  expect(press).toHaveBeenCalledOnce();
});

test('the date picker works from the keyboard and changes nothing until it is confirmed', async () => {
  const onChange = vi.fn();
  render(<BeijingDateTimePicker mode="date" label="执行日期" value="2025-03-05" min="2025-03-04" onChange={onChange} />);
  const field = page.getByRole('combobox', { name: '执行日期，北京时间' });
  await expect.element(field).toBeVisible();
  // Focus is set without a click, because a click would open the picker by itself, as it does
  // further down.
  (field.element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowDown}');
  // This day is one before `min`.
  await expect.element(page.getByRole('button', { name: '2025-03-03' })).toBeDisabled();
  (page.getByRole('button', { name: '2025-03-05，已选择' }).element() as HTMLElement).focus();
  // One day to the right and one week down lead from the 5th to the 13th, and Enter selects it
  // within the open picker only.
  await userEvent.keyboard('{ArrowRight}{ArrowDown}{Enter}');
  await expect.element(page.getByRole('button', { name: '2025-03-13，已选择' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // Escape drops the selected day, so the owner hears nothing of it.
  expect(onChange).not.toHaveBeenCalled();
  await field.click();
  await page.getByRole('button', { name: '选择月份' }).click();
  await page.getByRole('button', { name: '2025年12月' }).click();
  await page.getByRole('button', { name: '2025-12-31' }).click();
  await page.getByRole('button', { name: '确认' }).click();
  // Choosing the month and the day reported nothing; the single call comes from the confirmation.
  expect(onChange.mock.calls).toEqual([['2025-12-31']]);
});

test('a form store fills only what is empty, and one field can set others', async () => {
  // Set by each render of `Probe`, so the test can call the store and read its latest state from
  // outside.
  let form!: ReturnType<typeof useForm<{ kind: string; unit: string; count: number | null }>>;
  const Probe = () => {
    form = useForm(
      { kind: '', unit: '', count: 0 as number | null },
      { fields: [{ key: 'kind', label: '类型', also: kind => ({ unit: kind === '箱装' ? '箱' : '件' }) }] },
    );
    return <output>{JSON.stringify(form.values)}</output>;
  };
  render(<Probe />);
  // An `output` element has the role `status` without being given one.
  const shown = page.getByRole('status');
  await expect.element(shown).toBeInTheDocument();
  form.field('kind').onChange({ target: { name: 'kind', value: '箱装' } });
  // Called before a new render, so it has to see the change just made. `kind` is filled, `unit`
  // was set by `also`, and a count of 0 is a value and not empty, so nothing is taken over.
  form.fillEmpty({ kind: '散装', unit: '托', count: 5 });
  await expect.element(shown).toHaveTextContent('{"kind":"箱装","unit":"箱","count":0}');
  expect(form.changed).toBe(true);
  // Brings back the initial values, also for the unit that was only set through another field.
  form.reset();
  await expect.element(shown).toHaveTextContent('{"kind":"","unit":"","count":0}');
  expect(form.changed).toBe(false);
});

test('formatted text keeps its selection through the toolbar and lets no script through', async () => {
  const onChange = vi.fn();
  render(
    <RichTextField
      label="正文"
      value='<p onclick="x()">您好<img src=x onerror=x()><a href="javascript:x()">这里</a></p>'
      onChange={onChange}
      variables={[{ value: 'name', label: '姓名' }]}
    />,
  );
  const editor = page.getByRole('textbox', { name: '正文编辑器' });
  await expect.element(editor).toHaveTextContent('您好这里');
  // The handler, the image and the link's address are gone, while the text and the remaining tags
  // stay.
  expect(editor.element().innerHTML).toBe('<p>您好<a>这里</a></p>');
  // Selects the first two characters, which are the whole text before the link.
  getSelection()!.setBaseAndExtent(
    editor.element().querySelector('p')!.firstChild!,
    0,
    editor.element().querySelector('p')!.firstChild!,
    2,
  );
  (editor.element() as HTMLElement).focus();
  // A selection made by script sends no mouse events, so the one that ends a selection by mouse is
  // sent by hand.
  editor.element().dispatchEvent(new MouseEvent('mouseup', { bubbles: true }));
  await page.getByRole('button', { name: '加粗' }).click();
  // The click on the toolbar lies between selecting and formatting, yet exactly the selected text
  // has become bold.
  expect(onChange.mock.lastCall).toEqual(['<p><b>您好</b><a>这里</a></p>']);
  await page.getByText('姓名').click();
  expect(onChange.mock.lastCall?.[0]).toContain('{{name}}');
  // The script goes together with its content, and the link keeps its address but not its
  // `target`.
  expect(cleanHtml('<script>x</script><a href="mailto:a@b.cn" target="_top">信</a>')).toBe('<a href="mailto:a@b.cn">信</a>');
  expect(['example.com/a', 'a@b.cn', 'javascript:x()', 'https://x.cn'].map(toLinkAddress)).toEqual([
    'https://example.com/a',
    'mailto:a@b.cn',
    undefined,
    'https://x.cn',
  ]);
});
