import { afterEach } from 'vitest';
import type { qiwuBridge } from '../../../common/bridge';
import type { BridgeAnswers } from '../../../common/bridge/contract';
import { fakeBridge } from '../../../common/bridge/fake';

// Shows the tested page that it runs in the desktop application. The page looks for the bridge once, while it loads: import
// this file for its effect, above all others.

type Answers = BridgeAnswers<typeof qiwuBridge>;
type Lookup = Record<string, unknown>;

let given: Lookup = {};

/** Stands for an answer, or for a group of answers, that a test gives later. */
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

/** The main process of this test file. `answer` says what it answers from now on, until the end of the test. */
export const desktop = {
  ...fake,
  answer(answers: Answers) {
    const next = answers as Lookup;
    given = { ...given, ...next, browser: { ...(given.browser as object), ...(next.browser as object) } };
  },
  callsOf: (name: string) => fake.calls.filter(([called]) => called === name).map(([, ...args]) => args),
};

afterEach(() => {
  given = {};
  fake.calls.length = 0;
});
