/*
 * Tests the table, its search field and the functions that turn archives into trees, in a real
 * browser, because scrolling, focus and computed styles matter here. Most tests render generated
 * cars and compare the rows that are actually in the document, which in a long table are fewer
 * than those passed in. Where something takes effect later, the tests poll for it before they
 * compare.
 */
import { expect, test, vi } from 'vitest';
import { page, render, see, until, userEvent } from '../../testing/render';
import { readPage, useLedger } from '../data';
import { toast } from '../layout';
import { buildArchiveTree, filterArchiveTreeWithAncestors, flattenArchiveTree, withoutBranch } from './archiveTree';
import { DataTable } from './DataTable';
import { SearchField } from './SearchField';

interface Car {
  id: string;
  plate: string;
  owner?: string | null;
}
/**
 * Id and plate count from 1, so the last of `cars(300)` has the id '300' and the plate 沪A300. No
 * owner is set, which the table shows as a dash.
 */
const cars = (count: number): Car[] => Array.from({ length: count }, (_, index) => ({ id: String(index + 1), plate: `沪A${index + 1}` }));
const columns = [
  { title: '车牌号', dataIndex: 'plate' as const },
  { title: '使用人', dataIndex: 'owner' as const },
];
const empty = { title: '还没有车辆' };
/**
 * Gives one string for each data row in the document, its cells joined as in '沪A1|-|编辑'. The head
 * has no `data-row`, so the length is the number of rows rendered.
 */
const texts = () =>
  [...document.querySelectorAll('tbody tr[data-row]')].map(row => [...row.querySelectorAll('td')].map(cell => cell.textContent).join('|'));

test('a click on a command does not open the row, and the row also opens by keyboard', async () => {
  const open = vi.fn();
  const edit = vi.fn();
  render(
    <DataTable
      rows={cars(2)}
      columns={columns}
      empty={empty}
      onRowClick={car => open(car.id)}
      commands={car => [{ label: '编辑', onClick: () => edit(car.id) }]}
    />,
  );
  await page.getByRole('button', { name: '编辑' }).first().click();
  expect([edit.mock.calls, open.mock.calls]).toEqual([[['1']], []]);
  await page.getByText('沪A2').click();
  // The row itself must accept focus; Enter then opens it as a click does.
  document.querySelector<HTMLElement>('tr[data-row="1"]')?.focus();
  await userEvent.keyboard('{Enter}');
  expect(open.mock.calls).toEqual([['2'], ['1']]);
  expect(texts()[0]).toBe('沪A1|-|编辑');
});

test('a failure offers a retry and never shows the empty state; changing the page size leads to page 1', async () => {
  // Records failed queries too, so the four entries expected below are the failure, the retry,
  // page 3 and the new page size.
  const asked: unknown[] = [];
  let down = true;
  const Cars = () => {
    const ledger = useLedger(
      'cars',
      async query => {
        asked.push([query.page, query.pageSize]);
        if (down) throw new TypeError('Failed to fetch');
        // Plays the server's paging: page 3 with 20 rows takes the indexes 40 to 59 and so begins
        // with 沪A41.
        return readPage({ cars: cars(100).slice((query.page - 1) * query.pageSize, query.page * query.pageSize), total: 100 }, 'cars');
      },
      {},
    );
    return <DataTable ledger={ledger} columns={columns} empty={empty} />;
  };
  render(<Cars />);
  const reload = page.getByRole('button', { name: '重新加载' });
  await expect.element(reload).toBeVisible();
  expect(document.body.textContent).not.toContain(empty.title);
  down = false;
  await reload.click();
  await expect.element(page.getByText('沪A20')).toBeVisible();
  await page.getByRole('button', { name: '第 3 页' }).click();
  await expect.element(page.getByText('沪A41')).toBeVisible();
  await page.getByRole('combobox', { name: '每页条数' }).click();
  // The ledger stands on page 3 here. With 50 rows that page would begin at row 101 of 100, which
  // is why the change has to lead back to page 1.
  await page.getByRole('option', { name: '50 条/页' }).click();
  await expect.element(page.getByText('沪A50')).toBeInTheDocument();
  expect(asked).toEqual([
    [1, 20],
    [1, 20],
    [3, 20],
    [1, 50],
  ]);
});

test('ten thousand rows: only the visible ones are rendered, and the last one can be reached', async () => {
  render(<DataTable rows={cars(10_000)} columns={columns} empty={empty} />);
  await expect.element(page.getByText('沪A1', { exact: true })).toBeVisible();
  // A loose bound, since the number depends on the height of the container; without virtual
  // rendering it would be 10,000.
  expect(texts().length).toBeLessThan(60);
  const box = document.querySelector<HTMLElement>('[data-table-box]')!;
  // Scrolls again on each try, because the scroll height may change as further rows are drawn.
  await until(() => {
    box.scrollTop = box.scrollHeight;
    return document.body.textContent?.includes('沪A10000');
  });
  await expect.element(page.getByText('沪A10000')).toBeVisible();
});

test('a long table that a filter shortens still renders only the visible rows, and a short one all of them', async () => {
  const table = (count: number) => <DataTable rows={cars(count)} columns={columns} empty={empty} />;
  const shown = render(table(10_000));
  await expect.element(page.getByText('沪A1', { exact: true })).toBeVisible();
  // 120 rows are too few to make a table virtual, which takes more than 200, but too many to end
  // it, which takes 50 or fewer. The table therefore stays virtual, and 40 rows end it.
  shown.rerender(table(120));
  // The 120 rows and the head.
  await until(() => document.querySelector('table')?.getAttribute('aria-rowcount') === '121');
  expect(texts().length).toBeLessThan(60);
  shown.rerender(table(40));
  await expect.poll(() => texts().length).toBe(40);
});

// The two lengths lie on either side of the 200 rows at which a table becomes virtual, so both
// kinds of table body are covered.
test.each([
  ['short', 3],
  ['long', 300],
])('the last row of a %s table has no line below it, the others have one', async (_length, count) => {
  render(<DataTable rows={cars(count)} columns={columns} empty={empty} />);
  await expect.element(page.getByText('沪A1', { exact: true })).toBeVisible();
  const box = document.querySelector<HTMLElement>('[data-table-box]')!;
  // Scrolls to the end first, because a virtual table has its last rows in the document only
  // there. Gives null while the row is not drawn, which keeps the poll below waiting.
  const lineBelow = (id: number) => {
    box.scrollTop = box.scrollHeight;
    const cell = document.querySelector(`tr[data-row="${id}"] > td`);
    return cell && getComputedStyle(cell).borderBottomWidth;
  };
  await until(() => lineBelow(count) === '0px');
  expect(lineBelow(count - 1)).toBe('1px');
});

test('branches of a tree fold, and keep the state of what is inside', async () => {
  const rows = [{ id: 'a', plate: '甲', children: [{ id: 'b', plate: '乙', children: [{ id: 'c', plate: '丙' }] }] }];
  render(<DataTable<Car> treeData rows={rows} columns={columns} empty={empty} />);
  // The first character of each row is its plate here, so an open tree reads 甲乙丙.
  const shown = () =>
    texts()
      .map(text => text[0])
      .join('');
  await expect.element(page.getByText('丙')).toBeVisible();
  const toggles = page.getByRole('button');
  // The buttons follow the order of the rows, so this one folds 乙. Folding 甲 and opening it again
  // must then show 乙 still folded, with 丙 hidden.
  await toggles.nth(1).click();
  expect(shown()).toBe('甲乙');
  await toggles.nth(0).click();
  expect(shown()).toBe('甲');
  await toggles.nth(0).click();
  expect(shown()).toBe('甲乙');
});

test('a search is sent by Enter but not while an input method composes, and cleared by its button', async () => {
  const search = vi.fn();
  const shown = render(<SearchField value="" onSearch={search} placeholder="搜索车牌号" />);
  const field = page.getByRole('searchbox');
  await field.fill(' 沪A ');
  const input = field.element() as HTMLInputElement;
  // While an input method composes, Enter confirms its candidate and must not count as the end of
  // the input.
  input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, isComposing: true }));
  expect(search).not.toHaveBeenCalled();
  await userEvent.keyboard('{Enter}');
  // Plays the parent that takes over the trimmed search. Clearing then has to report '' and to
  // empty the field.
  shown.rerender(<SearchField value="沪A" onSearch={search} placeholder="搜索车牌号" />);
  await page.getByRole('button', { name: '清空搜索' }).click();
  expect(search.mock.calls).toEqual([['沪A'], ['']]);
  expect(input.value).toBe('');
});

test('typing searches after a pause, once', async () => {
  const search = vi.fn();
  render(<SearchField value="" onSearch={search} apply="typing" waitMs={40} />);
  const field = page.getByRole('searchbox');
  await expect.element(field).toBeVisible();
  const input = field.element() as HTMLInputElement;
  for (const text of ['a', 'ab', 'abc']) {
    // React keeps track of the value on the element itself and drops an input event whose value it
    // already knows. Calling the prototype's setter goes around that, so the change is noticed.
    // The three events follow each other without a pause, so only the last text outlasts the 40
    // ms.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(input, text);
    input.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }
  await until(() => search.mock.calls.length > 0);
  expect(search.mock.calls).toEqual([['abc']]);
});

/**
 * Covers the awkward links: a parent code with spaces around it, a parent that does not exist, two
 * entries that are each other's parent, and one that is its own.
 */
const archive = [
  { code: '1', parentCode: '', value: '1', label: '总公司' },
  { code: '11', parentCode: ' 1 ', value: '11', label: '华东' },
  { code: '111', parentCode: '11', value: '111', label: '上海' },
  { code: '2', parentCode: '404', value: '2', label: '孤立' },
  { code: 'x', parentCode: 'y', value: 'x', label: '环一' },
  { code: 'y', parentCode: 'x', value: 'y', label: '环二' },
  { code: 'z', parentCode: 'z', value: 'z', label: '自己' },
];

test('archives linked by code become a tree in which each appears once, including those in a loop', () => {
  // The dots show the depth. An entry without a known parent, or with itself as parent, becomes a
  // root; the loop is opened at its first entry, 环一, and comes after the ordinary roots.
  expect(flattenArchiveTree(archive).map(option => `${'.'.repeat(option.depth)}${option.label}`)).toEqual([
    '总公司',
    '.华东',
    '..上海',
    '孤立',
    '自己',
    '环一',
    '.环二',
  ]);
  expect(buildArchiveTree(archive)[0].children[0].children[0].label).toBe('上海');
  // Only 111 matches, but its ancestors 11 and 1 stay too, so that the path to it remains visible.
  expect(filterArchiveTreeWithAncestors(archive, ({ code }) => code === '111').map(({ code }) => code)).toEqual(['1', '11', '111']);
  // Removing 11 takes 111 below it along; the loop must neither be removed nor keep the search for
  // descendants running.
  const rest = withoutBranch(
    archive,
    '11',
    ({ code }) => code,
    ({ parentCode }) => parentCode.trim(),
  );
  expect(rest.map(({ code }) => code)).toEqual(['1', '2', 'x', 'y', 'z']);
});

test('a row whose command opens a toast or dialog is not opened by what happens there', async () => {
  const open = vi.fn();
  // React events bubble from a portal to the component that rendered it. Without a guard, clicks
  // in the question and its buttons would count as clicks on the row, although they lie outside it
  // on the screen.
  render(
    <DataTable
      rows={cars(1)}
      columns={columns}
      empty={empty}
      onRowClick={open}
      commands={() => [{ label: '删除', ask: '确定删除吗？', onClick: () => toast.success('已删除') }]}
    />,
  );
  await page.getByRole('button', { name: '删除' }).click();
  await page.getByText('确定删除吗？').click();
  await page.getByRole('button', { name: '确定' }).click();
  await see('已删除');
  expect(open).not.toHaveBeenCalled();
});
