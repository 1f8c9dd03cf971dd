import { createHash } from 'node:crypto';
import { type Call, Reply } from './kit';
import type { Records } from './records';

interface FirstAnswer {
  key: string;
  answer: unknown;
}

const keptAnswers = 500;

/**
 * Makes requests idempotent: a repeat with the same `Idempotency-Key` from the same sign-in gets the first response, even if both are in
 * flight. A refused attempt doesn't count.
 */
export function createRepeats(records: Records) {
  const answers = records.list<FirstAnswer>('firstAnswers');
  const running = new Map<string, Promise<unknown>>();

  async function work(key: string, run: () => unknown) {
    const answer = await run();
    if (answer instanceof Reply) return answer;
    answers.push({ key, answer: structuredClone(answer) });
    if (answers.length > keptAnswers) answers.shift();
    records.save('firstAnswers');
    return answer;
  }

  return ({ request, method, path, token }: Pick<Call, 'request' | 'method' | 'path' | 'token'>, run: () => unknown): unknown => {
    const sent = request.headers['idempotency-key'];
    if (!sent || method === 'GET') return run();
    const key = createHash('sha256').update([token, method, path, sent].join('\n')).digest('hex');
    const first = answers.find(entry => entry.key === key);
    if (first) return first.answer;
    const started = running.get(key) ?? work(key, run).finally(() => running.delete(key));
    running.set(key, started);
    return started;
  };
}
