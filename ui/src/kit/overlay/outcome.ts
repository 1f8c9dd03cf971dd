import { type Outcome, sentenceOf } from '../data/outcome';

/** Runs an action to its outcome: one that throws has failed, one that answers nothing has succeeded. */
export async function outcomeOf(work: () => Promise<Outcome | void>, failure = '操作失败，请重试'): Promise<Outcome> {
  try {
    return (await work()) ?? { ok: true, value: undefined };
  } catch (cause) {
    return { ok: false, error: sentenceOf(cause, failure), reported: false, cause };
  }
}
