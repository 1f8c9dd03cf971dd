/*
 * Checks what a caller of `useSave` can rely on: `run` resolves to an outcome with `ok` instead of
 * rejecting, and repeating a save does not do finished work twice. The work functions are fakes
 * that follow a script, with one planned end per call, so a test can lose a response, refuse a
 * save or let it succeed at a chosen moment. Several tests run the same hook repeatedly, because
 * request keys and finished steps carry over from a failed run to the next.
 */
import { expect, test, vi } from 'vitest';
import { mayBeSaved } from '../../testing/network';
import { later, renderHook, until } from '../../testing/render';
import { useLedger } from './useLedger';
import { type SaveCall, useSave } from './useSave';

const refusal = (status: number, sentence: string) => Object.assign(new Error(sentence), { status });
const toasts = () => [...document.querySelectorAll('[data-global-toast] .MuiAlert-message')].map(item => item.textContent);

test('a second press joins the running save; another input waits for its turn', async () => {
  const answers = [later<string>(), later<string>()];
  // The current call is already counted in `mock.calls`, so the first call takes `answers[0]`.
  const work = vi.fn((_name: string) => answers[work.mock.calls.length - 1].promise);
  const hook = await renderHook(() => useSave('cars', work));
  // All three start before any of them ends. The first two have equal input and share one call of
  // `work`; the third is held back until that call is finished.
  const [first, second, third] = [hook.current.run('甲'), hook.current.run('甲'), hook.current.run('乙')];
  await until(() => hook.current.busy);
  expect(work).toHaveBeenCalledTimes(1);
  answers[0].resolve('一');
  expect(await Promise.all([first, second])).toEqual([
    { ok: true, value: '一' },
    { ok: true, value: '一' },
  ]);
  await until(() => work.mock.calls.length === 2);
  expect(hook.current.busy).toBe(true);
  answers[1].resolve('二');
  expect(await third).toEqual({ ok: true, value: '二' });
  await until(() => !hook.current.busy);
});

// Each case gives the cause, the `report` option, the expected outcome and the expected toasts.
// `unknown` is true just for the `TypeError`, where no response tells whether the change was
// stored.
test.each([
  [
    'the server’s sentence',
    refusal(409, '车牌号已存在'),
    undefined,
    { error: '车牌号已存在', unknown: false, reported: true },
    ['车牌号已存在'],
  ],
  [
    'its own fallback for an error without a text',
    new Error(),
    undefined,
    { error: '保存失败', unknown: false, reported: true },
    ['保存失败'],
  ],
  [
    'what is known without a response',
    new TypeError('Failed to fetch'),
    undefined,
    { error: mayBeSaved, unknown: true, reported: true },
    [mayBeSaved],
  ],

  [
    'nothing when the caller shows it',
    refusal(409, '车牌号已存在'),
    'caller' as const,
    { error: '车牌号已存在', unknown: false, reported: false },
    [],
  ],
])('a failure never rejects and reports %s', async (_what, cause, report, outcome, expectedToasts) => {
  // The success text is set in every case, so the exact comparison of the toasts also shows that a
  // failure does not announce it.
  const hook = await renderHook(() => useSave('cars', () => Promise.reject(cause), { failure: '保存失败', report, success: '已保存' }));
  expect(await hook.current.run('甲')).toEqual({ ok: false, cause, ...outcome });
  await until(() => !hook.current.busy && hook.current.error === outcome.error);
  if (expectedToasts.length > 0) await until(() => toasts().length > 0);
  expect(toasts()).toEqual(expectedToasts);
});

test('a repeated save carries the same request key while the last outcome is unknown', async () => {
  // One end per run: no response, 503, 400, then two successes. The first two leave the outcome
  // open, so runs 1 to 3 share a key. The 400 settles it, so run 4 gets a new key, and run 5
  // another after the success.
  const ends = [new TypeError('Failed to fetch'), refusal(503, '忙'), refusal(400, '无效'), undefined, undefined];
  const keys: string[] = [];
  const hook = await renderHook(() =>
    useSave('cars', async (_name: string, { requestKey }: SaveCall) => {
      // `push` returns the new length, so the first run reads `ends[0]`.
      const end = ends[keys.push(String(requestKey)) - 1];
      if (end) throw end;
    }),
  );
  for (const _ of ends) await hook.current.run('甲');
  const [lost, broken, refused, saved, next] = keys;
  expect(lost).toMatch(/^\d{13}-\w+$/);
  expect([broken, refused]).toEqual([lost, lost]);
  expect(new Set([lost, saved, next]).size).toBe(3);
});

test('a different input gets its own key, even after a lost response', async () => {
  const keys: string[] = [];
  const hook = await renderHook(() =>
    useSave('cars', async (_form: { plate: string }, { requestKey }: SaveCall) => {
      keys.push(String(requestKey));
      throw new TypeError('Failed to fetch');
    }),
  );
  // Each run gets a newly made object, so the equal keys of the first two show that inputs are
  // compared by content, not by identity.
  for (const plate of ['沪A1', '沪A1', '沪A2']) await hook.current.run({ plate });
  expect(keys[1]).toBe(keys[0]);
  expect(keys[2]).not.toBe(keys[0]);
});

// In the first run `create` succeeds and `upload` fails. The second run therefore passes the
// record to `update` with the new name instead of creating another. Once a run has succeeded the
// step is forgotten, and the third run creates again.
test('a step that succeeded is not done again when the save is repeated', async () => {
  const create = vi.fn(async (name: string) => ({ id: 'c1', name }));
  const update = vi.fn(async (made: { id: string }, name: string) => ({ ...made, name }));
  const upload = vi.fn(async () => {});
  upload.mockRejectedValueOnce(refusal(500, '上传失败'));
  const hook = await renderHook(() =>
    useSave('cars', async (name: string, { once }: SaveCall) => {
      const made = await once(
        'create',
        () => create(name),
        made => update(made, name),
      );
      await upload();
      return made;
    }),
  );
  expect((await hook.current.run('甲')).ok).toBe(false);
  expect(await hook.current.run('乙')).toEqual({ ok: true, value: { id: 'c1', name: '乙' } });
  expect([create.mock.calls.length, update.mock.calls.length]).toEqual([1, 1]);
  await hook.current.run('丙');
  expect(create).toHaveBeenCalledTimes(2);
});

test('a record is created once, even if its response was lost and the user has changed something since', async () => {
  const server = new Map<string, { id: number; name: string }>();
  const lost = new TypeError('Failed to fetch');
  const ends = [lost, undefined, refusal(400, '无效'), undefined];
  // Takes the next planned end for each response. Its argument is evaluated first, so the server
  // has already stored the change when the response is lost or refused.
  const answer = <Value,>(value: Value) => {
    const end = ends.shift();
    if (end) throw end;
    return value;
  };
  const hook = await renderHook(() =>
    useSave('cars', (name: string, { store }: SaveCall) =>
      store(
        undefined,
        async requestKey => {
          const key = String(requestKey);
          // The server recognises a repeated key and returns the record it already has. That
          // record still has the name from the first attempt, which is why an update must follow.
          if (!server.has(key)) server.set(key, { id: server.size + 1, name });
          return answer(server.get(key)!);
        },
        async record => answer(Object.assign(record, { name })),
      ),
    ),
  );
  // First the response is lost; then the record is found but the update is refused; then the update succeeds.
  for (const [name, ok] of [
    ['甲', false],
    ['乙', false],
    ['丙', true],
  ] as const)
    expect((await hook.current.run(name)).ok).toBe(ok);
  expect([...server.values()]).toEqual([{ id: 1, name: '丙' }]);
  await hook.current.run('丁');
  // The successful third run ends the use of the old key, so this save makes a second record.
  expect([...server.values()].map(({ name }) => name)).toEqual(['丙', '丁']);
});

// A 400 leaves the list as it is, while a 409 means that the rows on screen may be outdated, so
// only the second run leads to another read.
test('a save that is refused because the record has changed reads the list again', async () => {
  const list = vi.fn(async () => ({ items: [{ id: 'a' }] }));
  const hook = await renderHook(() => ({
    ledger: useLedger('cars', list, {}),
    save: useSave('cars', (status: number) => Promise.reject(refusal(status, '被拒绝'))),
  }));
  await until(() => hook.current.ledger.read);
  await hook.current.save.run(400);
  expect(list).toHaveBeenCalledTimes(1);
  await hook.current.save.run(409);
  await until(() => list.mock.calls.length === 2);
});

// With `idOf`, rows a and b are busy at the same time under their own ids. `push` and `pull` are
// separate hooks but share a lock name, so `pull` shows as busy while `push` runs.
test('rows are saved side by side, actions with one lock are not', async () => {
  const open = later();
  const hook = await renderHook(() => ({
    rows: useSave('cars', (_row: { id: string }) => open.promise, { idOf: row => row.id }),
    push: useSave('cars', () => open.promise, { lock: 'repository' }),
    pull: useSave('cars', async () => '不该运行', { lock: 'repository' }),
  }));
  void hook.current.rows.run({ id: 'a' });
  void hook.current.rows.run({ id: 'b' });
  const pushed = hook.current.push.run(undefined);
  await until(() => hook.current.rows.busyIds.size === 2 && hook.current.pull.busy);
  // The refused action resolves at once with `ok: false` rather than waiting for the lock. It
  // counts as reported, so the caller need not show anything.
  expect(await hook.current.pull.run(undefined)).toMatchObject({ ok: false, reported: true });
  open.resolve();
  await pushed;
  await until(() => !hook.current.pull.busy && hook.current.rows.busyIds.size === 0);
  expect(await hook.current.pull.run(undefined)).toEqual({ ok: true, value: '不该运行' });
});

// The response has no `car`, so building the message throws. The outcome must still be `ok`, since
// a failure would invite the user to repeat a change that is already stored.
test('a stored change counts as a success, even if its message cannot be built from the response', async () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const hook = await renderHook(() =>
    useSave('cars', async () => ({}) as { car: { plate: string } }, { success: ({ car }) => `${car.plate} 已保存` }),
  );
  expect(await hook.current.run(undefined)).toEqual({ ok: true, value: {} });
});
