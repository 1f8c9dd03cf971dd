import { createContext } from 'react';
import { type KeyedRequest, newRequestKey, RequestKey } from '../../api';
import { confirm } from '../overlay/questions';
import { isEqual } from './isEqual';
import { isUnanswered, statusOf } from './outcome';

/**
 * The requests that may have taken effect although their response was lost, by operation and record. They belong to the window, so that
 * they outlive the dialog that sent them.
 */
export type Unfinished = Map<string, KeyedRequest[]>;
export const UnfinishedContext = createContext<Unfinished>(new Map());

/** Those whose step had ended before a later one failed: only the same content sent again could be a repetition. */
const ended = new WeakSet<KeyedRequest>();

/** Thrown when the user decides not to send a request that may already have taken effect. */
class NotRepeated extends Error {}
export const isNotRepeated = (error: unknown): boolean =>
  error instanceof NotRepeated || (error instanceof Error && isNotRepeated(error.cause));

/** Asks before something is sent again that may already have taken effect. */
const askToRepeat = (): Promise<boolean> => confirm(question);

const question = {
  title: '上次的操作可能已经生效',
  message: '上次提交后没有收到服务器的答复，内容可能已经保存。请先核对最新数据，确认没有保存后再提交。仍要提交吗？',
  note: '只会提交现在填写的内容。',
  confirmText: '仍要提交',
  danger: true,
};

/**
 * Watches the keyed requests of one save, over all attempts at it. While an earlier request for the same operation and record is
 * unfinished, only the same content under a key that every server honours is sent without asking the user.
 */
export function superviseSave(unfinished: Unfinished) {
  /** The operations and records whose response has arrived: once the save succeeds, they aren't in doubt. */
  const answered = new Set<string>();
  const own = new Set<KeyedRequest>();
  let attempt: Attempt | undefined;
  const guard = (request: KeyedRequest) => (attempt ? sendIn(attempt, request) : request.send());

  async function sendIn(current: Attempt, request: KeyedRequest): Promise<unknown> {
    const subject = `${current.owner} ${request.subject}`;
    const isInDoubt = (old: KeyedRequest) => !ended.has(old) || isEqual(old.content, request.content);
    const earlier = (unfinished.get(subject) ?? []).filter(isInDoubt);
    const same = earlier.find(({ content }) => isEqual(content, request.content));
    if (earlier.length > 0 && !(same && request.honoured)) {
      current.confirmed ??= askToRepeat();
      if (!(await current.confirmed)) throw new NotRepeated();
    }
    // Sending again from an open dialog means the same booking, which an honoured key makes sure of.
    current.repeats ||= same !== undefined && !(same.honoured && own.has(same));
    // The same content goes out under its old key, so that a server that honours keys runs it once.
    const first = same ?? request;
    own.add(first);
    current.sent.set(subject, [...(current.sent.get(subject) ?? []), first]);
    const response = await first.send();
    answered.add(subject);
    current.received.add(first);
    return response;
  }

  return {
    newKey: (): RequestKey => new RequestKey(String(newRequestKey()), guard),
    start(owner: string) {
      const current: Attempt = { owner, sent: new Map(), received: new Set(), repeats: false };
      attempt = current;
      return {
        hasSent: (): boolean => current.sent.size > 0,
        /** Something was sent again under its old key, so that it may have taken effect only once. */
        repeats: (): boolean => current.repeats,
        /** A step of the save has succeeded. */
        endStep(): void {
          for (const request of current.received) ended.add(request);
        },
        /** The attempt has ended, with this error if it failed. */
        settle(cause?: unknown): void {
          attempt = undefined;
          if (cause === undefined) {
            for (const subject of answered) unfinished.delete(subject);
            return;
          }
          for (const [subject, requests] of current.sent) {
            if (isFinal(cause)) forget(unfinished, subject, requests);
            else if (isUnanswered(cause)) unfinished.set(subject, [...new Set([...(unfinished.get(subject) ?? []), ...requests])]);
          }
        },
      };
    },
  };
}

interface Attempt {
  owner: string;
  sent: Map<string, KeyedRequest[]>;
  received: Set<KeyedRequest>;
  /** The user's answer, which holds for all requests of the attempt. */
  confirmed?: Promise<boolean>;
  repeats: boolean;
}

function forget(unfinished: Unfinished, subject: string, requests: KeyedRequest[]): void {
  const rest = (unfinished.get(subject) ?? []).filter(request => !requests.includes(request));
  if (rest.length > 0) unfinished.set(subject, rest);
  else unfinished.delete(subject);
}

/** The server has decided on the request. An expired sign-in or an overload says nothing about an earlier attempt. */
function isFinal(cause: unknown): boolean {
  const status = statusOf(cause);
  return status !== undefined && status < 500 && ![401, 408, 429].includes(status);
}
