import type { Call, ServerKit } from './kit';

interface FirstAnswer {
  key: string;
  answer: unknown;
}

const keptAnswers = 500;

/**
 * Does the work of a request once: a repetition with the same `Idempotency-Key` (or given key) gets the first answer
 * again. A failed attempt does not count.
 */
export function createRepeats({ records }: ServerKit) {
  const answers = records.list<FirstAnswer>('firstAnswers');
  return <Answer>({ request, path }: Pick<Call, 'request' | 'path'>, owner: string, work: () => Answer, givenKey?: string): Answer => {
    const sent = givenKey ?? request.headers['idempotency-key'];
    if (!sent) return work();
    const key = `${owner} ${path} ${sent}`;
    const first = answers.find(entry => entry.key === key);
    if (first) return first.answer as Answer;
    const answer = work();
    answers.push({ key, answer });
    if (answers.length > keptAnswers) answers.shift();
    records.save();
    return answer;
  };
}
