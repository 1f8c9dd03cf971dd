import { sentenceOf } from '../data/errorTexts';
import type { Outcome } from '../data/outcome';

/** Runs an action and returns its outcome: throwing is a failure, and returning nothing is a success. */
export async function tryAction(work: () => Promise<Outcome | void>, failure = '操作失败，请重试'): Promise<Outcome> {
  try {
    return (await work()) ?? { ok: true, value: undefined };
  } catch (cause) {
    return { ok: false, error: sentenceOf(cause, failure), reported: false, cause };
  }
}
