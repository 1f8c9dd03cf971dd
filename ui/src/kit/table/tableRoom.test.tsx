import { expect, test } from 'vitest';
import { eventually, page, render, until } from '../../testing/render';
import { type Column, DataTable, LoadFailure, ModulePage, OverlayFrame } from '..';

type Row = { id: string };
const rows: Row[] = Array.from({ length: 40 }, (_, index) => ({ id: `row ${index}` }));
const wide = (title: string): Column<Row> => ({ title, key: title, width: 300, cell: () => title });
const box = () => until(() => document.querySelector<HTMLElement>('[data-table-box]'));
const rectOf = (name: string) => page.getByRole('columnheader', { name }).element().getBoundingClientRect();

function show(columns: Column<Row>[]) {
  render(
    <ModulePage title="台账">
      <DataTable rows={rows} columns={columns} commands={() => [{ label: '查看', onClick() {} }]} empty={{ title: '没有' }} />
      <p>共 40 条</p>
    </ModulePage>,
  );
}

test('the rows scroll between header and what follows the table, also after the window has shrunk', async () => {
  await page.viewport(1000, 700);
  show([{ title: '名称', dataIndex: 'id' }]);
  await page.viewport(1000, 500);
  await expect.element(page.getByText('共 40 条')).toBeInViewport({ ratio: 1 });
  (await box()).scrollTop = 10_000;
  await expect.element(page.getByText('row 39')).toBeInViewport();
  await expect.element(page.getByRole('columnheader', { name: '名称' })).toBeInViewport({ ratio: 0.9 });
  expect(getComputedStyle(page.getByRole('cell', { name: 'row 39' }).element()).textAlign).toBe('left');
});

test('a status stays visible beside the actions, whose edge has a shadow while it hides columns', async () => {
  await page.viewport(1000, 700);
  show([wide('甲'), wide('乙'), wide('丙'), wide('丁'), { title: '状态', cell: () => '履行中' }]);
  const table = await box();
  const hasShadow = () => getComputedStyle(table.parentElement!, '::after').boxShadow !== 'none';
  await eventually(() => expect(rectOf('状态').right).toBeCloseTo(rectOf('操作').left, -0.5));
  expect(hasShadow()).toBe(true);
  table.scrollLeft = 10_000;
  await eventually(() => expect(hasShadow()).toBe(false));
});

test('columns that share the width show a long name whole, and a minimum width pushes none of them out of sight', async () => {
  await page.viewport(1000, 700);
  const name = '杭州梅家坞茶叶专业合作社';
  const short = ['甲', '乙', '丙', '丁', '戊', '己', '庚'].map((title): Column<Row> => ({ title, cell: () => '-' }));
  render(
    <DataTable
      equalWidth
      spareCell="whileScrolling"
      scroll={{ x: 1700 }}
      rows={rows.slice(0, 1)}
      columns={[{ title: '名称', cell: () => name }, ...short]}
      commands={() => [{ label: '查看', onClick() {} }]}
      empty={{ title: '没有' }}
    />,
  );
  expect((await box()).scrollWidth).toBe(1700);
  await eventually(() => expect(rectOf('庚').right).toBeLessThan(rectOf('操作').left));
  const text = page.getByText(name).element();
  expect([text.scrollWidth, text.scrollHeight]).toEqual([text.clientWidth, text.clientHeight]);
});

test('a dialog with its own header keeps its name, and the keyboard can scroll its text', async () => {
  render(
    <OverlayFrame title="详情" header={<b>合同</b>} onClose={() => {}}>
      <div style={{ height: 3000 }}>正文</div>
    </OverlayFrame>,
  );
  await expect.element(page.getByRole('dialog', { name: '详情' })).toBeVisible();
  await eventually(() => expect(document.querySelector<HTMLElement>('[data-overlay-body]')?.tabIndex).toBe(0));
});

test('a failed load does not look like an empty list', async () => {
  render(<LoadFailure onReload={() => {}} />);
  expect((await until(() => document.querySelector('[role=alert] svg'))).getAttribute('data-testid')).toMatch(/^Error/);
});
