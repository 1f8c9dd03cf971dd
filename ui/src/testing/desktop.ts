import { afterEach } from 'vitest';
import type { qiwuBridge } from '../../../common/bridge';
import type { BridgeAnswers } from '../../../common/bridge/contract';
import { fakeBridge } from '../../../common/bridge/fake';

// Makes the tested page believe that it runs in the desktop application. The page looks for the bridge once, while it loads, so import this
// file for its side effect before all others.

type Answers = BridgeAnswers<typeof qiwuBridge>;
type Lookup = Record<string, unknown>;

/** Every form reports its edits. */
const always: Lookup = { setUnsavedEdits() {} };
let given = always;

/** A proxy for a handler, or a group of handlers, that a test provides later. */
const late = (path: string[]): Lookup =>
  new Proxy((() => {}) as unknown as Lookup, {
    get: (_, name) => late([...path, String(name)]),
    apply(_, _self, args) {
      const answer = path.reduce<unknown>((group, name) => (group as Lookup | undefined)?.[name], given);
      if (typeof answer !== 'function') throw new Error(`The test gives no answer to ${path.join('.')}`);
      return answer(...args);
    },
  });

const fake = fakeBridge(late([]) as Answers);
(window as Window & { qiwu?: unknown }).qiwu = fake.qiwu;

/** The fake main process of this test file. `answer` sets its handlers until the end of the test. */
export const desktop = {
  ...fake,
  answer(answers: Answers) {
    const next = answers as Lookup;
    given = { ...given, ...next, browser: { ...(given.browser as object), ...(next.browser as object) } };
  },
  callsOf: (name: string) => fake.calls.filter(([called]) => called === name).map(([, ...args]) => args),
};

afterEach(() => {
  given = always;
  fake.calls.length = 0;
});
