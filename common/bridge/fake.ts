/*
 * Plays the main process for a test. The real `createBridgeApi` builds the page's API over an
 * in-memory channel; `answered` then wraps its requests and messages to record them and call the
 * test's functions, while subscriptions keep their normal path through `unpack`. `calls` and
 * `listeners` belong to one `fakeBridge` call, so two bridges share neither.
 */
import { type BridgeAnswers, type BridgeApi, type BridgeTable, createBridgeApi, isMethod, type ListenMethod } from './contract';
import { qiwuBridge } from './index';

/**
 * The window bridge of a test. `qiwu` is what the page gets; `push` sends events as the main process; `calls` lists the page's calls, such
 * as `['browser.navigate', 'tab-1', 'https://…']`.
 */
export function fakeBridge(answers: BridgeAnswers<typeof qiwuBridge> = {}) {
  const calls: [name: string, ...args: unknown[]][] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const api = createBridgeApi(qiwuBridge, {
    // Not reached through `qiwu`, because `answered` replaces every invoke and send member.
    invoke: async () => undefined,
    send: () => undefined,
    listen(channel, callback) {
      const callbacks = listeners.get(channel) ?? new Set();
      listeners.set(channel, callbacks.add(callback));
      return () => callbacks.delete(callback);
    },
  });

  function answered(table: BridgeTable, group: object, given: object, path: string): object {
    return Object.fromEntries(
      Object.entries(table).map(([name, entry]) => {
        const member = (group as Record<string, object>)[name];
        const answer = (given as Record<string, unknown>)[name];
        // The path grows with each group: 'browser.' plus 'navigate' is recorded as
        // 'browser.navigate'. A group without answers gets {}, so its methods still exist.
        if (!isMethod(entry)) return [name, answered(entry, member, (answer as object) ?? {}, `${path}${name}.`)];
        if (entry.kind === 'listen') return [name, member];
        const call = (...args: unknown[]) => {
          // Recorded before answering, so a call that throws is listed too.
          calls.push([path + name, ...args]);
          if (typeof answer === 'function') return answer(...args);
          if (entry.kind === 'invoke') throw new Error(`The test gives no answer to ${path}${name}`);
        };
        // The async wrapper turns a missing answer into a rejected promise. A send without an
        // answer just returns undefined.
        return [name, entry.kind === 'invoke' ? async (...args: unknown[]) => call(...args) : call];
      }),
    );
  }

  return {
    qiwu: answered(qiwuBridge, api, answers, '') as BridgeApi<typeof qiwuBridge>,
    calls,
    push<Payload>(method: ListenMethod<Payload, readonly unknown[], unknown>, payload: Payload) {
      // Iterates over a copy, so a callback that subscribes or unsubscribes doesn't change who
      // hears this payload.
      for (const callback of [...(listeners.get(method.channel) ?? [])]) callback(payload);
    },
  };
}
