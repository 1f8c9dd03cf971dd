/*
 * Drives `useLedger` against a fake server whose responses the test releases by hand, so it can
 * decide which request is answered first, last or not at all. Most tests follow one path: render
 * the hook, wait for request n, answer or fail it, wait until the hook shows the result, then
 * compare it. The numbering runs over the requests of one `askedServer`, so an extra or missing
 * request shifts the later steps. The remaining test uses a load that responds at once.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { closeToast, later, renderHook, until } from '../../testing/render';
import type { Page } from './page';
import { useLedger } from './useLedger';
import { useSave } from './useSave';

interface Row {
  id: string;
  name: string;
}
interface Query {
  keyword: string;
  page: number;
  pageSize: number;
}
/**
 * `rowsOf('1')` gives `{ id: '1', name: '车 1' }`. The id is part of the name, which the test with
 * `local` uses for its text search.
 */
const rowsOf = (...ids: string[]): Row[] => ids.map(id => ({ id, name: `车 ${id}` }));
const toasts = () => [...document.querySelectorAll('[data-global-toast] .MuiAlert-message')].map(item => item.textContent);

/** A server that responds when the test says so; each request waits in `asked`. */
function askedServer() {
  // Answered requests stay in the list, so an entry's position is the order in which it was asked,
  // and its length is the number of loads so far.
  const asked: { query: Query; answer(page: Page<Row>): void; fail(error: unknown): void }[] = [];
  const load = (query: Query) => {
    const { promise, resolve, reject } = later<Page<Row>>();
    asked.push({ query, answer: resolve, fail: reject });
    return promise;
  };
  // `count` starts at 1: `next(3)` waits until three requests have been made and returns the
  // third. It returns an earlier request as well, without waiting for a new one.
  const next = async (count: number) => {
    await until(() => asked.length >= count);
    return asked[count - 1];
  };
  return { asked, load, next };
}

afterEach(() => {
  vi.useRealTimers();
});

// Page 2 is still unanswered when the filter changes. Filters and page are part of the query key,
// so its late response belongs to a question that is no longer shown.
test('only the response to the latest request counts, and a changed filter leads to page 1', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => useLedger('cars', load, { keyword: '' }, { pageSize: 2 }));
  (await next(1)).answer({ items: rowsOf('1', '2'), total: 5 });
  await until(() => hook.current.rows.length === 2);
  hook.current.goTo(2);
  const second = await next(2);
  expect(second.query).toEqual({ keyword: '', page: 2, pageSize: 2 });
  // The same text again is no change, so the page must stay at 2 and no request may be added;
  // otherwise `next(3)` below would return the wrong query.
  hook.current.filter({ keyword: '' });
  await until(() => hook.current.page === 2);
  hook.current.filter({ keyword: '沪' });
  const third = await next(3);
  expect(third.query).toEqual({ keyword: '沪', page: 1, pageSize: 2 });
  third.answer({ items: rowsOf('9'), total: 1 });
  await until(() => hook.current.rows[0]?.id === '9');
  second.answer({ items: rowsOf('3', '4'), total: 5 });
  // The late response should change nothing, so there is no state to wait for. The short pause
  // gives a wrong update time to appear before the comparison.
  await new Promise(resolve => setTimeout(resolve, 20));
  expect(hook.current).toMatchObject({ rows: rowsOf('9'), page: 1, total: 1, narrowed: true, loading: false });
  hook.current.clearFilters();
  await next(4);
  expect(hook.current).toMatchObject({ narrowed: false, filters: { keyword: '' } });
});

// Covers both ways to read again: on page 1 the key stays the same and `search` has to call
// `reload`, while on page 2 the move to page 1 is itself a new question.
test('a search without a new text reads the first page again', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => useLedger('cars', load, { keyword: '' }, { pageSize: 2 }));
  (await next(1)).answer({ items: rowsOf('1', '2'), total: 4 });
  await until(() => hook.current.read);
  hook.current.search({ keyword: '' });
  (await next(2)).answer({ items: rowsOf('5', '1'), total: 5 });
  await until(() => hook.current.rows[0]?.id === '5');
  hook.current.goTo(2);
  (await next(3)).answer({ items: rowsOf('2', '3'), total: 5 });
  await until(() => hook.current.rows[0]?.id === '2');
  hook.current.search({ keyword: '' });
  expect((await next(4)).query).toMatchObject({ keyword: '', page: 1 });
});

// With 30 rows and the default page size of 20, page 2 exists. Its failure leaves the page number
// at 2 but the rows of page 1 on screen, because `held` still has the last answer.
test('a failed load is reported once, keeps the rows and can be retried', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => useLedger('cars', load, { keyword: '' }, { failureText: '读取车辆失败' }));
  (await next(1)).answer({ items: rowsOf('1'), total: 30 });
  await until(() => hook.current.read);
  hook.current.goTo(2);
  (await next(2)).fail(new TypeError('Failed to fetch'));
  await until(() => hook.current.error);
  expect(hook.current).toMatchObject({ rows: rowsOf('1'), error: '读取车辆失败', loading: false });
  await until(() => toasts().length > 0);
  expect(toasts()).toEqual(['读取车辆失败']);
  // Not awaited, because the promise settles only after the response that the next line gives.
  void hook.current.reload();
  (await next(3)).answer({ items: rowsOf('21'), total: 30 });
  await until(() => hook.current.rows[0].id === '21');
  expect(hook.current).toMatchObject({ error: undefined, page: 2, loading: false });
});

// Five rows at two per page make three pages. The response for page 3 says that only four are
// left, so the last page is ceil(4 / 2) = 2 and the ledger moves there by itself.
test('a page that no longer exists becomes the last one, without an empty list in between', async () => {
  const { load, next } = askedServer();
  const seen = new Set<number>();
  const hook = await renderHook(() => {
    const ledger = useLedger('cars', load, { keyword: '' }, { pageSize: 2 });
    // Collects the row count of every render after the first load. An empty list shown for just
    // one render would add 0 to the set and fail the last comparison.
    if (ledger.read) seen.add(ledger.rows.length);
    return ledger;
  });
  (await next(1)).answer({ items: rowsOf('1', '2'), total: 5 });
  await until(() => hook.current.read);
  hook.current.goTo(3);
  (await next(2)).answer({ items: [], total: 4 });
  const again = await next(3);
  expect(again.query.page).toBe(2);
  again.answer({ items: rowsOf('3', '4'), total: 4 });
  await until(() => hook.current.rows[0].id === '3');
  expect([...seen]).toEqual([2]);
});

// The 90 rows make five pages, so page 4 is valid and the return to page 1 can come only from the
// changed value. `narrowed` compares the user's changes with the given filters, and here the user
// has changed nothing.
test('an external value is a filter too: it leads to page 1 and does not count as narrowed', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => useLedger('cars', load, { keyword: 'A' }));
  (await next(1)).answer({ items: rowsOf('1'), total: 90 });
  await until(() => hook.current.read);
  hook.current.goTo(4);
  await next(2);
  hook.again(() => useLedger('cars', load, { keyword: 'B' }));
  expect((await next(3)).query).toEqual({ keyword: 'B', page: 1, pageSize: 20 });
  expect(hook.current.narrowed).toBe(false);
});

// Both lists share one `load`, and their requests arrive in the order of the hooks. If the third
// one came from `trucks`, answering it would never bring the `cars` list to two rows.
test('a save under its name reads the list again, silently', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => ({
    list: useLedger('cars', load, { keyword: '' }),
    other: useLedger('trucks', load, { keyword: '' }),
    save: useSave('cars', async (name: string) => name),
  }));
  (await next(1)).answer({ items: rowsOf('1'), total: 1 });
  (await next(2)).answer({ items: [], total: 0 });
  await until(() => hook.current.list.read && hook.current.other.read);
  await hook.current.save.run('新车');
  const third = await next(3);
  // The request is still open here, yet `loading` is false: with data present, only a reload that
  // was asked for by hand shows as loading.
  expect(hook.current.list).toMatchObject({ loading: false, rows: rowsOf('1') });
  third.answer({ items: rowsOf('2', '1'), total: 2 });
  await until(() => hook.current.list.rows.length === 2);
});

test('an auto-reloading list reports a lost connection once', async () => {
  const { asked, load, next } = askedServer();
  // While there are rows the list reloads after 10 ms; an empty list gives `false`, which ends the
  // reloading and lets the test count its requests.
  const hook = await renderHook(() => useLedger('cars', load, { keyword: '' }, { reloadEvery: rows => rows.length > 0 && 10 }));
  (await next(1)).answer({ items: rowsOf('1'), total: 1 });
  (await next(2)).fail(new Error('服务器正在维护'));
  // The ledger remembers the question whose failure it has reported, so this second failure of the
  // same question adds no toast. A successful answer would clear that memory.
  (await next(3)).fail(new Error('服务器正在维护'));
  (await next(4)).answer({ items: [], total: 0 });
  await until(() => hook.current.rows.length === 0);
  await until(() => toasts().length > 0);
  closeToast();
  await until(() => toasts().length === 0);
  expect(asked).toHaveLength(4);
});

// With `local`, the question sent to the server is built from the initial filters and page 1, so
// neither `goTo` nor `filter` changes the key.
test('with `local` everything is read once, then filtered and paged on the client', async () => {
  const { asked, load, next } = askedServer();
  const hook = await renderHook(() =>
    useLedger('cars', load, { keyword: '' }, { pageSize: 2, local: (row, { keyword }) => row.name.includes(keyword) }),
  );
  (await next(1)).answer({ items: rowsOf('1', '2', '12', '3', '21') });
  await until(() => hook.current.read);
  hook.current.goTo(3);
  await until(() => hook.current.page === 3);
  expect(hook.current).toMatchObject({ rows: rowsOf('21'), total: 5 });
  // The names of 2, 12 and 21 contain the text, so the total is 3 and the first page holds two of
  // them. The page falls from 3 to 1 with the filter.
  hook.current.filter({ keyword: '2' });
  await until(() => hook.current.total === 3);
  expect(hook.current).toMatchObject({ rows: rowsOf('2', '12'), page: 1, narrowed: true });
  expect(asked).toHaveLength(1);
});

// The response has no `total` and more rows than fit on a page, so `asOnePage` cuts it. Page 3
// takes the slice from 4 to 6, which leaves row 5, and the total is the full length of 5.
test('the rows of a server that returns everything at once are paged on the client', async () => {
  const everything = rowsOf('1', '2', '3', '4', '5');
  const hook = await renderHook(() => useLedger('cars', async () => ({ items: everything }), {}, { pageSize: 2 }));
  await until(() => hook.current.read);
  expect(hook.current).toMatchObject({ rows: rowsOf('1', '2'), total: 5 });
  hook.current.goTo(3);
  await until(() => hook.current.rows[0].id === '5');
  expect(hook.current).toMatchObject({ rows: rowsOf('5'), total: 5, page: 3 });
});

test('a save during the list’s first load requests it again, since that response may be stale', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => ({
    list: useLedger('cars', load, { keyword: '' }),
    save: useSave('cars', async (name: string) => name),
  }));
  const early = await next(1);
  await hook.current.save.run('新车');
  (await next(2)).answer({ items: rowsOf('new', '1'), total: 2 });
  // The older response comes last on purpose: it must not overwrite the list that was read after
  // the save.
  early.answer({ items: rowsOf('1'), total: 1 });
  await until(() => hook.current.list.read);
  expect(hook.current.list).toMatchObject({ rows: rowsOf('new', '1'), total: 2 });
});

// `replace` cancels the running read before it changes the cached row, and then asks again because
// a read was under way. That is why a third request follows.
test('a replaced row is not undone by a response that was in flight', async () => {
  const { load, next } = askedServer();
  const hook = await renderHook(() => useLedger('cars', load, { keyword: '' }));
  (await next(1)).answer({ items: rowsOf('1', '2'), total: 2 });
  await until(() => hook.current.read);
  void hook.current.reload();
  const stale = await next(2);
  hook.current.replace({ id: '2', name: '新名字' });
  await until(() => hook.current.rows[1].name === '新名字');
  stale.answer({ items: rowsOf('1', '2'), total: 2 });
  await next(3);
  expect(hook.current.rows[1].name).toBe('新名字');
});
