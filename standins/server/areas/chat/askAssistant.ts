import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { Caller } from '../../company';
import type { ServerKit } from '../../kit';
import { assistantReplies } from './replies';
import { chatStore } from './store';

/**
 * Sends a message for a user, as scheduled tasks do: into the given session once that is idle, or into a new one when it is gone.
 * `ended` resolves with the reply's outcome.
 */
export function askAssistant(
  kit: ServerKit,
  caller: Caller,
  { sessionId = '', title, text }: { sessionId?: string; title: string; text: string },
) {
  const [store, replies] = [chatStore(kit), assistantReplies(kit)];
  const session = store.lookUp(caller, sessionId) ?? store.create(caller, title);
  async function ask() {
    for (let busy = replies.runningIn(session); busy; busy = replies.runningIn(session)) await once(busy.signal, 'abort');
    const { run, reply } = replies.start(caller, session, { content: text }, `as-${randomUUID()}`);
    await once(run.signal, 'abort');
    return { status: reply.metadata.replyStatus!, content: reply.content, errorMessage: reply.metadata.errorMessage };
  }
  return { sessionId: session.id, ended: ask() };
}
