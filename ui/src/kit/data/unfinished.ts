import { createContext } from 'react';
import { type KeyedRequest, superviseRequests } from '../../api';
import { confirm } from '../overlay/questions';
import { isEqual } from './isEqual';
import { isUnanswered, statusOf } from './outcome';

/**
 * The requests that may have taken effect although their response was lost, by operation and record. They belong to the window, so that
 * they outlive the dialog that sent them.
 */
export type Unfinished = Map<string, KeyedRequest[]>;
export const UnfinishedContext = createContext<Unfinished>(new Map());

/** Thrown when the user decides not to send a request that may already have taken effect. */
class NotRepeated extends Error {}
export const isNotRepeated = (error: unknown): boolean =>
  error instanceof NotRepeated || (error instanceof Error && isNotRepeated(error.cause));

/** An earlier request has turned out to be stored, so the changed one was not sent on top of it. */
class StoredBefore extends Error {
  readonly status = 409;
}

/** Asks before something is sent again that may already have taken effect. */
export const askToRepeat = (): Promise<boolean> => confirm(question);

const question = {
  title: '上次的操作可能已经生效',
  message: '上次提交后没有收到服务器的答复，内容可能已经保存。请先核对最新数据，确认没有保存后再提交。仍要提交吗？',
  confirmText: '仍要提交',
  danger: true,
};

/**
 * Watches the keyed requests of one attempt to save. While an earlier request for the same operation and record is unfinished, it is first
 * repeated where every server honours its key; elsewhere the user is asked. `settle` is called with the error of a failed attempt.
 * `answered` collects the operations and records of all attempts at the save whose response has arrived: once it succeeds, they aren't in
 * doubt.
 */
export function superviseAttempt(unfinished: Unfinished, owner: string, key: string, answered: Set<string>) {
  const sent = new Map<string, KeyedRequest[]>();
  let confirmed: Promise<boolean> | undefined;

  async function allow(subject: string, earlier: KeyedRequest[], next: KeyedRequest): Promise<void> {
    if (!next.honoured) {
      confirmed ??= askToRepeat();
      if (!(await confirmed)) throw new NotRepeated();
    } else if (!earlier.some(({ content }) => isEqual(content, next.content))) {
      for (const request of earlier) await finish(subject, request);
    }
  }

  /** Repeats a request under its own key, which reveals whether it was stored. */
  async function finish(subject: string, request: KeyedRequest): Promise<void> {
    try {
      await request.send();
    } catch (cause) {
      if (!isFinal(cause)) throw cause;
      forget(unfinished, subject, [request]);
      // The server may still be working on the first one.
      if (statusOf(cause) === 409) throw cause;
      return;
    }
    forget(unfinished, subject, [request]);
    throw new StoredBefore('上次提交的内容已经保存，修改后的内容没有再次提交。请核对最新数据，需要时再提交一次');
  }

  const stop = superviseRequests(key, async request => {
    const subject = `${owner} ${request.subject}`;
    const earlier = unfinished.get(subject) ?? [];
    if (earlier.length > 0) await allow(subject, earlier, request);
    // The same content goes out under its old key, so that a server that honours keys runs it once.
    const first = earlier.find(({ content }) => isEqual(content, request.content)) ?? request;
    sent.set(subject, [...(sent.get(subject) ?? []), first]);
    const response = await first.send();
    answered.add(subject);
    return response;
  });

  return {
    hasSent: (): boolean => sent.size > 0,
    settle(cause?: unknown): void {
      stop();
      if (cause === undefined) {
        for (const subject of answered) unfinished.delete(subject);
        return;
      }
      for (const [subject, requests] of sent) {
        if (isFinal(cause)) forget(unfinished, subject, requests);
        else if (isUnanswered(cause)) unfinished.set(subject, [...new Set([...(unfinished.get(subject) ?? []), ...requests])]);
      }
    },
  };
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
