/*
 * Checks the data hooks and page helpers in rendered components, with local functions and mocks in
 * place of a server. Where the order of events matters, a response is held back with `later` and
 * released by hand, and `until` or `expect.poll` waits for the renders that follow. Lists are
 * built from consecutive ids and compared as one string, so a missing, doubled or misplaced record
 * shows at once. Call counts serve as evidence too: they prove that something was not read again.
 */
import { type ReactNode, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { comeBackAfter, later, page, render, renderHook, until } from '../../testing/render';
import { OverlayHome } from '../overlay/OverlayHome';
import { RecordBody } from '../table';
import { useFreshDataWhenShown } from './comingBack';
import { LoadMoreSentinel } from './LoadMoreSentinel';
import type { Page } from './page';
import { readAllPages, readNextPage, readPage } from './page';
import { useInfiniteList } from './useInfiniteList';
import { useInstantSwitch } from './useInstantSwitch';
import { useLedger } from './useLedger';
import { useOncePerRequest } from './useOncePerRequest';
import { useRecord } from './useRecord';
import { useSave } from './useSave';
import { useStream } from './useStream';
import { useTaskPolling } from './useTaskPolling';

interface Item {
  id: string;
  text?: string;
}
/**
 * Both ends are included: from 3 to 5 gives the ids 3, 4 and 5.
 */
const items = (from: number, to: number): Item[] => Array.from({ length: to - from + 1 }, (_, index) => ({ id: String(from + index) }));
const idsOf = (list: Item[]) => list.map(item => item.id).join(' ');

// The total may stand in the answer itself, under `pagination` or under `data`. Other fields such
// as `page` are not carried over, and a null list becomes an empty one.
test.each([
  [
    { cars: [1], total: 3 },
    { items: [1], total: 3 },
  ],
  [
    { cars: [1], pagination: { total: 3, page: 1 } },
    { items: [1], total: 3 },
  ],
  [
    { cars: [1], data: { total: 3, hasMore: false } },
    { items: [1], total: 3, hasMore: false },
  ],
  [{ cars: null }, { items: [] }],
])('a page is read from %j', (answer, expected) => {
  expect(readPage(answer as { cars: number[] | null }, 'cars')).toEqual(expected);
});

test('all pages are read until the total is reached, and a list without a total is read once', async () => {
  // Pages 1 and 2 hold the ids 1 to 4 and page 3 is empty, so the total of 5 is never reached. The
  // three calls expected below show that an empty page ends the reading as well.
  const load = vi.fn(async (page: number): Promise<Page<Item>> => ({ items: page < 3 ? items(page * 2 - 1, page * 2) : [], total: 5 }));
  expect(idsOf(await readAllPages(load))).toBe('1 2 3 4');
  expect(load).toHaveBeenCalledTimes(3);
  expect(await readAllPages(async () => ({ items: items(1, 2) }))).toHaveLength(2);
});

// The columns are the title, how many records were deleted from the front, the ids expected next
// and the number of requests.
test.each([
  ['nothing', 0, '7 8 9', 2],
  ['one record', 1, '7 8 9 10', 2],
  ['more than a page', 4, '7 8 9 10 11 12 13', 3],
  ['everything before', 6, '7 8 9 10 11 12 13 14 15', 3],
])('the next page begins after the last loaded record when others have deleted %s', async (_what, deleted, expected, requests) => {
  const left = items(deleted + 1, 20);
  // Pages of three are cut from what is left. With one record deleted, page 2 holds 5 6 7 and page
  // 3 holds 8 9 10, so page 3 alone would miss 7. With four deleted, 7 has moved to page 1, which
  // takes a third request.
  const load = vi.fn(async (page: number) => ({ items: left.slice(3 * page - 3, 3 * page) }));
  const loaded = items(1, 6);
  const { items: next } = await readNextPage(load, 3, loaded);
  expect([idsOf(next), load.mock.calls.length]).toEqual([expected, requests]);
});

test('an endless list grows page by page, keeps what it has after a failure and drops responses for an earlier subject', async () => {
  const slow = later<Page<Item>>();
  let fails = true;
  const hook = await renderHook(() => {
    const [subject, setSubject] = useState('甲');
    const list = useInfiniteList<Item>({
      name: 'runs',
      resetKey: subject,
      errorMessage: '加载更多失败',
      fetchPage: async page => {
        if (subject === '乙') return { items: items(90, 91), total: 2 };
        if (page === 3) return slow.promise;
        if (page === 2 && fails) throw new TypeError('Failed to fetch');
        // Page 2 begins with id 3 again, as if a record had been added meanwhile. Three and three
        // records must therefore make five, not six.
        return { items: page === 1 ? items(1, 3) : items(3, 5), total: 9 };
      },
    });
    return { list, setSubject };
  });
  await until(() => hook.current.list.items.length === 3);
  hook.current.list.loadMore();
  // The second call comes before the first has been answered; the list must still end with its
  // first page intact.
  hook.current.list.loadMore();
  await until(() => hook.current.list.failed);
  expect(idsOf(hook.current.list.items)).toBe('1 2 3');
  fails = false;
  hook.current.list.loadMore();
  await until(() => hook.current.list.items.length === 5);
  // Id 2 is known and is replaced where it stands; id 0 is new and goes to the front, which makes
  // six.
  hook.current.list.put([{ id: '2', text: '变了' }, { id: '0' }]);
  await until(() => hook.current.list.items.length === 6);
  expect(idsOf(hook.current.list.items)).toBe('0 1 2 3 4 5');
  expect(hook.current.list.items[2].text).toBe('变了');
  // Page 3 is requested for the first subject and stays open while the subject changes.
  hook.current.list.loadMore();
  hook.current.setSubject('乙');
  await until(() => idsOf(hook.current.list.items) === '90 91');
  slow.resolve({ items: items(6, 9), total: 9 });
  // Gives the late page time to do harm: if it were accepted, the ids 6 to 9 would show up in the
  // new subject's list.
  await new Promise(resolve => setTimeout(resolve, 20));
  expect(hook.current.list).toMatchObject({ items: items(90, 91), hasMore: false, failed: false });
});

test('a first page that failed to load can be retried, and the list does not count as empty', async () => {
  let down = true;
  const Runs = () => {
    const list = useInfiniteList<Item>({
      name: 'runs',
      resetKey: '',
      errorMessage: '加载失败',
      fetchPage: async () => {
        if (down) throw new TypeError('Failed to fetch');
        return { items: items(1, 2), total: 2 };
      },
    });
    return (
      <>
        {idsOf(list.items)}
        {list.items.length === 0 && !list.loading && !list.hasMore && '没有记录'}
        <LoadMoreSentinel hasMore={list.hasMore} loading={list.loading} failed={list.failed} onLoad={list.loadMore} />
      </>
    );
  };
  const { box } = render(<Runs />);
  const again = page.getByRole('button', { name: '加载失败，点击重试' });
  await expect.element(again).toBeVisible();
  // The button shows that loading is over and there are no items, so this text is absent only
  // because `hasMore` stays true after the failure.
  expect(box.textContent).not.toContain('没有记录');
  down = false;
  await again.click();
  await until(() => box.textContent?.includes('1 2'));
});

test('the end of a list loads automatically while it is visible, and after a failure only on request', async () => {
  const load = vi.fn();
  const shown = render(<LoadMoreSentinel hasMore loading={false} onLoad={load} />);
  await until(() => load.mock.calls.length === 1);
  shown.rerender(<LoadMoreSentinel hasMore loading onLoad={load} />);
  await expect.element(page.getByText('正在加载…')).toBeVisible();
  // The row is still visible, but after a failure the observer waits for a scroll. As nothing
  // scrolls here, the second call must come from the click.
  shown.rerender(<LoadMoreSentinel hasMore loading={false} failed onLoad={load} />);
  await page.getByRole('button', { name: '加载失败，点击重试' }).click();
  expect(load).toHaveBeenCalledTimes(2);
  shown.rerender(<LoadMoreSentinel hasMore={false} loading={false} onLoad={load} />);
  await expect.element(page.getByRole('status')).not.toBeInTheDocument();
});

test('a record is never shown under another id, and is read again after a save', async () => {
  const reads: string[] = [];
  const hook = await renderHook(() => {
    const [id, setId] = useState<string | undefined>('1');
    // `push` returns the new length, so `count` tells how many reads there have been, whichever id
    // they were for.
    const record = useRecord('cars', id, async id => ({ id, count: reads.push(id) }));
    return { id, record, setId, save: useSave('cars', async () => {}) };
  });
  await until(() => hook.current.record.value);
  hook.current.setId('2');
  await until(() => hook.current.id === '2');
  // The value may still be undefined here or already belong to 2; only the previous record is
  // ruled out.
  expect(hook.current.record.value?.id).not.toBe('1');
  await until(() => hook.current.record.value?.id === '2');
  await hook.current.save.run(undefined);
  // The save uses the same name as the record, and that brings about the third read.
  await until(() => hook.current.record.value?.count === 3);
  hook.current.setId(undefined);
  await until(() => hook.current.record.value === undefined);
  // The undefined id at the end has added no read.
  expect(reads).toEqual(['1', '2', '2']);
});

test('a record that fails to load shows why, and is rendered once it loads', async () => {
  let gone = true;
  const Car = () => {
    const record = useRecord('cars', '1', async () => (gone ? Promise.reject(new Error('车辆已被删除')) : { plate: '沪A1' }));
    return <RecordBody record={record}>{car => <h1>{car.plate}</h1>}</RecordBody>;
  };
  render(<Car />);
  await expect.element(page.getByRole('alert')).toHaveTextContent('车辆已被删除');
  gone = false;
  await page.getByRole('button', { name: '重新加载' }).click();
  await expect.element(page.getByRole('heading', { name: '沪A1' })).toBeVisible();
});

test('a switch shows its new state immediately, reverts on failure and takes the state in the server’s response', async () => {
  const answers = { a: later<boolean>(), b: later<boolean>(), c: later<boolean>() };
  const save = vi.fn((id: string) => answers[id as 'a'].promise);
  let stored = false;
  const hook = await renderHook(() => {
    const [, redraw] = useState(0);
    const switches = useInstantSwitch('switches', save, { failure: '设置失败，已恢复原状态' });
    return { ...switches, now: (['a', 'b', 'c'] as const).map(id => switches.shown(id, stored)), redraw };
  });
  // `a` is turned twice, yet three saves are expected for four calls: a switch that is being saved
  // ignores another turn.
  for (const id of ['a', 'a', 'b', 'c']) hook.current.turn(id, true);
  await until(() => hook.current.now.every(Boolean));
  expect(save).toHaveBeenCalledTimes(3);
  answers.a.resolve(true);
  answers.b.reject(new TypeError('Failed to fetch'));
  answers.c.resolve(false);
  await until(() => !hook.current.busy('a') && !hook.current.busy('b') && !hook.current.busy('c'));
  // `a` keeps the confirmed state although `stored` is still false, `b` falls back after its
  // failure, and `c` takes the false in its response over the true that was asked for.
  await expect.poll(() => hook.current.now).toEqual([true, false, false]);
  // From here the stored value changes from outside. `b` follows it to true, and once it returns
  // to false even `a` no longer holds on to its earlier answer.
  stored = true;
  hook.current.redraw(1);
  await until(() => hook.current.now[1]);
  stored = false;
  hook.current.redraw(2);
  await until(() => !hook.current.now[1]);
  expect(hook.current.now).toEqual([false, false, false]);
});

test('tasks are polled until none is active, and only observed completions are reported', async () => {
  // One row for each response. Task 0 is done from the start, so its completion was not observed;
  // task 1 is seen running and then done.
  const states = [
    ['done', 'running'],
    ['done', 'running'],
    ['done', 'done'],
  ];
  const finished = vi.fn();
  const load = vi.fn(async () =>
    states[Math.min(load.mock.calls.length, states.length) - 1].map((state, index) => ({ id: String(index), state })),
  );
  const hook = await renderHook(() =>
    useTaskPolling(load, { resetKey: 'a', everyMs: 10, isActive: task => task.state === 'running', onFinished: task => finished(task.id) }),
  );
  await until(() => finished.mock.calls.length > 0);
  // Long enough for several more polls at 10 ms, so exactly three calls prove that polling has
  // ended.
  await new Promise(resolve => setTimeout(resolve, 60));
  expect(finished.mock.calls).toEqual([['1']]);
  expect(load).toHaveBeenCalledTimes(3);
  await expect.poll(() => hook.current.tasks.map(task => task.state)).toEqual(['done', 'done']);
});

test('polling is retried until the first response, and the failure stays on screen meanwhile', async () => {
  const load = vi.fn(async () => {
    if (load.mock.calls.length < 4) throw new Error('服务器正在维护');
    return [{ id: '1' }];
  });
  const errors = new Set<string | undefined>();
  const hook = await renderHook(() => {
    const polled = useTaskPolling(load, { resetKey: 'a', everyMs: 10, isActive: () => false });
    // Collects the error of each render between the second call and the first tasks. If the
    // message vanished during a retry, `undefined` would join the set.
    if (load.mock.calls.length > 1 && polled.tasks.length === 0) errors.add(polled.error);
    return polled;
  });
  await until(() => hook.current.tasks.length === 1);
  expect([...errors]).toEqual(['服务器正在维护']);
  expect(hook.current.error).toBeUndefined();
});

test('after a stream is stopped, the next can start immediately', async () => {
  const ends = [later<string>(), later<string>()];
  const work = vi.fn((_input: string) => ends[work.mock.calls.length - 1].promise);
  const hook = await renderHook(() => useStream(work, () => {}, '生成失败'));
  const first = hook.current.run('一');
  await until(() => work.mock.calls.length === 1);
  hook.current.stop();
  const second = hook.current.run('二');
  await until(() => work.mock.calls.length === 2);
  // The stopped run is answered only now, while the second is under way. It must neither count as
  // a success nor end `running`.
  ends[0].resolve('太晚了');
  expect(await first).toMatchObject({ ok: false, reported: true });
  expect(hook.current.running).toBe(true);
  ends[1].resolve('好');
  expect(await second).toEqual({ ok: true, value: '好' });
  await until(() => !hook.current.running);
});

test('a stream runs once, delivers its messages, and a stop is not a failure', async () => {
  const end = later<string>();
  const received: string[] = [];
  let send = (_text: string) => {};
  const work = vi.fn((_input: string, onMessage: (text: string) => void, signal: AbortSignal) => {
    send = onMessage;
    // Behaves like `fetch`, which rejects with an `AbortError` when its signal is aborted.
    signal.addEventListener('abort', () => end.reject(new DOMException('', 'AbortError')));
    return end.promise;
  });
  const hook = await renderHook(() => useStream(work, (text: string) => received.push(text), '生成失败'));
  const run = hook.current.run('写一段话');
  // Started while the first run is active, so it must not reach `work`; the single call is checked
  // below.
  void hook.current.run('写一段话');
  await until(() => hook.current.running);
  send('你好');
  hook.current.stop();
  send('太晚了');
  expect(await run).toMatchObject({ ok: false, reported: true, error: '' });
  await until(() => !hook.current.running);
  expect([received, work.mock.calls.length, hook.current.error]).toEqual([['你好'], 1, undefined]);
  work.mockImplementationOnce(async () => {
    throw new Error('余额不足');
  });
  // Unlike a stop, a real failure keeps its message and is left for the caller to report.
  expect(await hook.current.run('再来')).toMatchObject({ ok: false, reported: false, error: '余额不足' });
});

test('a link into the application is followed once for each request', async () => {
  const follow = vi.fn();
  const hook = await renderHook(() => {
    const [request, setRequest] = useState<string | undefined>(undefined);
    useOncePerRequest(request, () => follow(request));
    return { request, setRequest };
  });
  // The first request returns after a gap and must not be followed again. Waiting for each value
  // keeps React from merging two of them into one render.
  for (const request of ['任务 1', undefined, '任务 1', '任务 2'] as const) {
    hook.current.setRequest(request);
    await until(() => hook.current.request === request);
  }
  await until(() => follow.mock.calls.length === 2);
  expect(follow.mock.calls).toEqual([['任务 1'], ['任务 2']]);
});

test('who comes back to the window or to a hidden part of it sees new data; a failure says nothing', async () => {
  // Each response is as long as the number of its call, so a length on the screen tells which call
  // supplied it.
  const load = vi.fn(async (): Promise<Page<Item>> => ({ items: items(1, load.mock.calls.length), total: 9 }));
  const Lists = ({ name }: { name: string }) => {
    const ledger = useLedger('runs', load, {});
    const record = useRecord('run', '1', load, { failureText: '加载失败' });
    const list = useInfiniteList<Item>({ name: 'runs', resetKey: '', errorMessage: '加载失败', fetchPage: load });
    const errors = [ledger, record, list].map(({ error }) => error);
    // Errors are appended to the lengths, so any error that appears would break the exact
    // comparisons below.
    const text = [ledger.rows, record.value?.items, list.items].map(rows => rows?.length).join(' ') + errors.join('');
    return <output aria-label={name}>{text}</output>;
  };
  const parts = (hidden: boolean) => (
    <>
      <Lists name="甲" />
      <Kept hidden={hidden}>
        <Lists name="乙" />
      </Kept>
    </>
  );
  const { rerender } = render(parts(true));
  const text = (name: string) => page.getByLabelText(name, { exact: true }).element().textContent;
  // Two parts with three lists each make six calls. They are sorted because their order does not
  // matter.
  await expect.poll(() => [text('甲'), text('乙')].join(' ').split(' ').map(Number).sort()).toEqual([1, 2, 3, 4, 5, 6]);
  const [first, second] = [text('甲'), text('乙')];

  comeBackAfter(20_000);
  expect(load).toHaveBeenCalledTimes(6);
  // Together with the previous step this makes 40 seconds, past the limit of 30. Only the visible
  // part is read, by calls 7, 8 and 9.
  comeBackAfter(20_000);
  await expect.poll(() => text('甲')).toBe('7 8 9');
  expect([first === '7 8 9', text('乙')]).toEqual([false, second]);

  load.mockRejectedValue(new TypeError('Failed to fetch'));
  comeBackAfter(40_000);
  // Nine calls so far and three failed ones for the visible part; the hidden part still asks for
  // nothing.
  await expect.poll(() => load.mock.calls.length).toBe(12);
  await new Promise(done => setTimeout(done));
  expect(text('甲')).toBe('7 8 9');
  expect(page.getByRole('alert').query()).toBeNull();

  // The reset also clears the call count, so the three calls expected below are those of the part
  // now being shown.
  load.mockReset().mockResolvedValue({ items: items(1, 5) });
  rerender(parts(false));
  await expect.poll(() => text('乙')).toBe('5 5 5');
  expect(load).toHaveBeenCalledTimes(3);
});

function Kept({ hidden, children }: { hidden: boolean; children: ReactNode }) {
  useFreshDataWhenShown(!hidden);
  return (
    <div hidden={hidden}>
      <OverlayHome>{children}</OverlayHome>
    </div>
  );
}
