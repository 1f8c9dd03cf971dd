/*
 * Checks how the list records decide which items still need work when a site redraws, reorders or
 * shortens its list. A small simulated site keeps its rows in one array that the test cases change
 * in place. The simulation draws a page, takes the first open and wanted record, lets the site
 * react and draws again, turning the page once nothing is left. The order in which original texts
 * were worked on is then compared with the expected one. Two further tests cover pages that are
 * only read, and finished rows that return at the end.
 */
import { expect, test } from 'vitest';
import { rememberItems } from '../../../common/skill/listItems';
import { createListRecords } from './records';

/**
 * `name` keeps the original text while `text` changes, so a row worked on twice shows up as a
 * repeated name.
 */
interface Row {
  name: string;
  text: string;
}
interface Site {
  texts: string[];
  /** What the site does with a finished record. */
  finish(row: Row, rows: Row[]): void;
  /** What somebody else does after the third one. */
  colleague?(rows: Row[]): void;
  /**
   * Shows the first page again after each finished record.
   */
  returns?: boolean;
  /**
   * Lets the records know how many rows there were at first and how many there are now; otherwise
   * both numbers are 0.
   */
  counted?: boolean;
}

const change = (row: Row, from: string | RegExp, to: string) => void (row.text = row.text.replace(from, to));
const remove = (row: Row, rows: Row[]) => void rows.splice(rows.indexOf(row), 1);
const moveUp = (row: Row, rows: Row[]) => void rows.unshift(...rows.splice(rows.indexOf(row), 1));
const remind = (row: Row) => change(row, '待处理', '已催办');
/**
 * Adds 100 to the number at the end: 库存 3 becomes 库存 103, which none of the seven rows starts
 * with.
 */
const restock = (row: Row) => change(row, /\d+$/, String(Number(/\d+$/.exec(row.text)) + 100));
const leaves = [
  '张三 事假 1 天',
  '李四 病假 2 天',
  '王五 年假 3 天',
  '赵六 事假 1 天',
  '孙七 病假 2 天',
  '周八 年假 3 天',
  '吴九 事假 1 天',
];
const waiting = leaves.map(text => `${text} 待处理`);
const stocks = leaves.map((_, at) => `龙井 库存 ${at + 1}`);

/** Works on the records of a list on pages of three as a run does. Returns those that were worked on, by their original texts. */
function workOn({ texts, finish, colleague, returns = false, counted = false }: Site): string[] {
  const rows = texts.map(text => ({ name: text, text }));
  const size = 3;
  let page = 0;
  let drawn = 0;
  // Cut anew on each call, so removing 张三 from the first page pulls 赵六 up from the second.
  const shown = () => rows.slice(page * size, (page + 1) * size);
  // Ids go on counting across draws, so a row gets a new one each time and can't be recognised by
  // it.
  const draw = () =>
    rememberItems(
      {},
      shown().map(({ text }) => ({ id: String(++drawn), text })),
    );
  const records = createListRecords(() => (counted ? { first: texts.length, now: rows.length } : { first: 0, now: 0 }));
  const done: string[] = [];
  records.see(draw());
  // Stops a run that keeps repeating records; the longest case has 14.
  while (done.length < 20) {
    const next = records.open().find(records.isWanted);
    if (next) {
      // Found by position, which holds only while the records' items are those of the latest draw.
      // It must come before the site moves or removes the row.
      const row = shown()[records.items().indexOf(next.item)];
      records.work(next);
      done.push(row.name);
      finish(row, rows);
      if (done.length === 3) colleague?.(rows);
      if (returns) page = 0;
      if (shown().length > 0) records.see(draw());
    } else {
      records.leavePage('');
      page++;
      if (shown().length === 0) break;
      records.see(draw(), true);
    }
  }
  return done;
}

test.each<[string, Site, string[]?]>([
  ['differ only in a number that the work changes', { texts: stocks, finish: restock }],
  ['do so on a site that shows its first page again', { texts: stocks, finish: restock, returns: true }],
  ['get another status', { texts: waiting, finish: remind }],
  ['disappear', { texts: waiting, finish: remove }],
  ['disappear and say the same, with the list’s number', { texts: [...leaves, ...leaves].sort(), finish: remove, counted: true }],
  ['disappear and say the same, without it', { texts: [...leaves, ...leaves].sort(), finish: remove }],
  ['come first', { texts: leaves, finish: moveUp, returns: true }],
  [
    'are approved by somebody else',
    { texts: waiting, finish: () => {}, returns: true, colleague: ([first]) => change(first, '待处理', '已通过') },
  ],
  [
    'are followed by one that somebody else deletes',
    { texts: waiting, finish: remind, returns: true, colleague: rows => void rows.splice(3, 1) },
    waiting.toSpliced(3, 1),
  ],
  [
    'are followed by those that somebody else adds on top',
    { texts: leaves, finish: () => {}, returns: true, colleague: rows => void rows.unshift({ name: '新', text: '何新 病假 2 天' }) },
  ],
])('each record is worked on once where finished ones %s', (_, site, expected = site.texts) => expect(workOn(site)).toEqual(expected));

test('records that are only read are new on each page, whatever they have in common with earlier ones', () => {
  const records = createListRecords(() => ({ first: 0, now: 0 }));
  const pages = ['入库 5', '盘点 7', '出库 2'].map(what => [`WL20260001 龙井 ${what}`, `WL20260002 白茶 ${what}`, '合计']);
  const read = pages.map((texts, at) => {
    const items = rememberItems(
      {},
      texts.map((text, place) => ({ id: `${at} ${place}`, text })),
    );
    records.see(items, at > 0);
    const open = records.open().length;
    records.leavePage('');
    return open;
  });
  expect(read).toEqual([3, 3, 3]);
});

test('finished ones that come last with another number aren’t worked on again and again, although somebody else deletes one', () => {
  const finish = (row: Row, rows: Row[]) => {
    restock(row);
    rows.push(...rows.splice(rows.indexOf(row), 1));
  };
  const colleague = (rows: Row[]) => void rows.splice(2, 1);
  const done = workOn({ texts: stocks, counted: true, returns: true, finish, colleague });
  // After three records the rows are 4, 5, 6, 7, 101, 102, 103; the colleague deletes 6, so 1, 2,
  // 3, 4, 5, 7 are expected.
  expect(done.slice(0, 6)).toEqual(stocks.toSpliced(5, 1));
  // Six rows could be worked on, so one repetition is tolerated, but no more.
  expect(done.length).toBeLessThanOrEqual(stocks.length);
});
