/*
 * Renders tables, a dialog and a load failure, then checks what the browser laid out: positions,
 * scroll sizes, computed styles and attributes. The table tests set the viewport first, because
 * their results depend on the room around the table. Edge marks and pinned positions can settle
 * after rendering, as useTableRoom updates them from observers and scroll events, so those checks
 * go through eventually.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { eventually, page, render, until } from '../../testing/render';
import { type Column, DataTable, LoadFailure, ModulePage, OverlayFrame } from '..';

type Row = { id: string };
const rows: Row[] = Array.from({ length: 40 }, (_, index) => ({ id: `row ${index}` }));
/**
 * Four of these need 1200 pixels, more than the 1000 pixel viewport, so the table has to scroll
 * sideways.
 */
const wide = (title: string): Column<Row> => ({ title, key: title, width: 300, cell: () => title });
const box = () => until(() => document.querySelector<HTMLElement>('[data-table-box]'));
/**
 * Call it again after each change: a DOMRect is a snapshot and doesn't follow the element.
 */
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
  // The rows stay the same, so the new fit has to come from the resize observer, not from the
  // layout effect that runs when rows change.
  await page.viewport(1000, 500);
  await expect.element(page.getByText('共 40 条')).toBeInViewport({ ratio: 0.99 });
  // The browser limits this to the largest possible offset, which brings the last row into view.
  (await box()).scrollTop = 10_000;
  await expect.element(page.getByText('row 39')).toBeInViewport();
  await expect.element(page.getByRole('columnheader', { name: '名称' })).toBeInViewport({ ratio: 0.9 });
  expect(getComputedStyle(page.getByRole('cell', { name: 'row 39' }).element()).textAlign).toBe('left');
});

test('a status stays visible beside the actions, whose edge has a shadow while it hides columns', async () => {
  await page.viewport(1000, 700);
  // The last column has no key, so placeColumns recognises it as the status by the end of its
  // title.
  show([wide('甲'), wide('乙'), wide('丙'), wide('丁'), { title: '状态', cell: () => '履行中' }]);
  const table = await box();
  const hasShadow = () => getComputedStyle(table.parentElement!, '::after').boxShadow !== 'none';
  // A precision of -0.5 accepts a difference below 10^0.5 / 2, about 1.6 pixels, which leaves room
  // for borders and rounding.
  await eventually(() => expect(rectOf('状态').right).toBeCloseTo(rectOf('操作').left, -0.5));
  expect(hasShadow()).toBe(true);
  table.scrollLeft = 10_000;
  await eventually(() => expect(hasShadow()).toBe(false));
});

test('a status stays beside the actions when these take less room than before', async () => {
  const columns = [wide('甲'), wide('乙'), wide('丙'), wide('丁'), { title: '状态', cell: () => '待处理' }];
  function Requests() {
    const [done, setDone] = useState(false);
    const commands = () => [{ label: '通过并重新计算', hidden: done, onClick: () => setDone(true) }];
    return <DataTable rows={rows.slice(0, 1)} columns={columns} commands={commands} empty={{ title: '没有' }} />;
  }
  await page.viewport(1000, 700);
  render(<Requests />);
  await expect.element(page.getByRole('columnheader', { name: '操作' })).toBeVisible();
  const { width } = rectOf('操作');
  await page.getByRole('button', { name: '通过并重新计算' }).click();
  // Wait for the narrower column first. Otherwise the next check could pass on the layout from
  // before the click.
  await eventually(() => expect(rectOf('操作').width).toBeLessThan(width));
  await eventually(() => expect(rectOf('状态').right).toBeCloseTo(rectOf('操作').left, -0.5));
});

const tableOf = (columns: Column<Row>[], leastWidth: number) => (
  <DataTable
    equalWidth
    scroll={{ x: leastWidth }}
    rows={rows.slice(0, 1)}
    columns={columns}
    commands={() => [{ label: '查看', onClick() {} }]}
    empty={{ title: '没有' }}
  />
);

test('a wider table than its columns need gives them the rest, and has a bar to reach the hidden ones', async () => {
  await page.viewport(1000, 700);
  const name = '杭州梅家坞茶叶专业合作社';
  const short = ['甲', '乙', '丙', '丁', '戊', '己', '庚'].map((title): Column<Row> => ({ title, cell: () => '-' }));
  render(tableOf([{ title: '名称', cell: () => name }, ...short], 1700));
  const table = await box();
  expect(table.scrollWidth).toBe(1700);
  // Chromium ignores ::-webkit-scrollbar rules once scrollbar-width is anything but auto, so both
  // values are needed for the 10 pixel bar.
  expect(getComputedStyle(table).scrollbarWidth).toBe('auto');
  expect(getComputedStyle(table, '::-webkit-scrollbar').height).toBe('10px');
  const text = page.getByText(name).element();
  // Equal scroll and client sizes mean that the name is neither cut nor overflowing.
  expect([text.scrollWidth, text.scrollHeight]).toEqual([text.clientWidth, text.clientHeight]);
  table.scrollLeft = 10_000;
  await eventually(() => expect(rectOf('庚').right).toBeCloseTo(rectOf('操作').left, -0.5));
  expect(rectOf('庚').width).toBeGreaterThan(100);
});

// Both tables are wider than the viewport, so both hide something. hiddenColumns measures texts
// and controls rather than cells, so at 1050 only blank space is beyond the edge and no shadow is
// due.
test.each([
  ['only the empty end of a column is hidden', 1050, false],
  ['its text is hidden', 2400, true],
])('the shadow at the edge: %s', async (_case, leastWidth, shown) => {
  await page.viewport(1000, 700);
  render(
    tableOf(
      [
        { title: '名称', dataIndex: 'id' },
        { title: '备注', cell: () => '无' },
      ],
      leastWidth,
    ),
  );
  const table = await box();
  expect(table.scrollWidth).toBe(leastWidth);
  await eventually(() => expect(table.parentElement!.hasAttribute('data-hides-right')).toBe(shown));
});

test('a dialog with its own header keeps its name, and the keyboard can scroll its text', async () => {
  render(
    <OverlayFrame title="详情" header={<b>合同</b>} onClose={() => {}}>
      <div style={{ height: 3000 }}>正文</div>
    </OverlayFrame>,
  );
  await expect.element(page.getByRole('dialog', { name: '详情' })).toBeVisible();
  // Content 3000 pixels high overflows the body, which must then take focus for the arrow keys to
  // scroll it.
  await eventually(() => expect(document.querySelector<HTMLElement>('[data-overlay-body]')?.tabIndex).toBe(0));
});

test('a failed load does not look like an empty list', async () => {
  render(<LoadFailure onReload={() => {}} />);
  // Material icons carry their name in data-testid, which identifies the error icon here.
  expect((await until(() => document.querySelector('[role=alert] svg'))).getAttribute('data-testid')).toMatch(/^Error/);
});
