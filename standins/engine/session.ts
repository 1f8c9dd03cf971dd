/*
 * Keeps each session as a folder of files: a JSON summary that marks the session as existing, and
 * append-only logs with one JSON record per line. Opening it settles the id and the folder once,
 * and the returned functions all work on that folder. Messages added with remember come back
 * through history, which first drops unreadable lines and then tool calls and results that don't
 * match up.
 */
import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import type { CommandLine } from './commandLine';
import { engineHome } from './configuration';
import type { Message } from './model';

export type Session = ReturnType<typeof openSession>;

/** Opens the session that the command line names; throws when it can't be resumed. */
export function openSession({ cwd, resume, sessionId, sandbox }: Pick<CommandLine, 'cwd' | 'resume' | 'sessionId' | 'sandbox'>) {
  const id = resume ?? sessionId ?? randomUUID();
  // The working folder is part of the path, encoded into a single name (/a/b becomes %2Fa%2Fb), so
  // a session is found again only from the folder it was started in.
  const folder = join(engineHome(), 'sessions', encodeURIComponent(resolve(cwd)), id);
  const file = (name: string) => join(folder, name);
  const summary = existsSync(file('summary.json')) ? JSON.parse(readFileSync(file('summary.json'), 'utf8')) : undefined;
  if (resume && !summary) throw new Error(`session ${id} not found`);
  if (resume && summary.sandbox !== sandbox) throw new Error(`cannot resume: session was created with sandbox ${summary.sandbox}`);
  // An id given without resume may only start a new session, so it can't append to an existing
  // conversation.
  if (!resume && summary) throw new Error(`session ${id} already exists`);
  if (!summary) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    writeFileSync(file('summary.json'), JSON.stringify({ id, cwd: resolve(cwd), sandbox }), { mode: 0o600 });
  }
  const append = (name: string, record: unknown) => appendFileSync(file(name), `${JSON.stringify(record)}\n`, { mode: 0o600 });
  return {
    id,
    /** The conversation so far. A line left incomplete by a crash is skipped. */
    history(): Message[] {
      if (!existsSync(file('chat_history.jsonl'))) return [];
      const lines = readFileSync(file('chat_history.jsonl'), 'utf8').split('\n').filter(Boolean);
      return completeTurns(lines.flatMap(parseLine));
    },
    remember: (message: Message) => append('chat_history.jsonl', message),
    lifecycle: (record: { type: string; [field: string]: unknown }) => append('events.jsonl', record),
    update: (update: { sessionUpdate: string; [field: string]: unknown }) =>
      append('updates.jsonl', { method: 'session/update', params: { sessionId: id, update } }),
  };
}

function parseLine(line: string): Message[] {
  try {
    return [JSON.parse(line)];
  } catch {
    return [];
  }
}

/** Removes tool calls that a stopped run left without results; a model would reject the whole conversation. */
function completeTurns(messages: Message[]): Message[] {
  const answered = new Set(messages.map(message => message.tool_call_id));
  const complete = messages.filter(message => !message.tool_calls || message.tool_calls.every(call => answered.has(call.id)));
  // Collected from the kept messages, not from all. If calls c1 and c2 were made and only c1 was
  // answered, the calling message is dropped, and c1's result must then go too.
  const called = new Set(complete.flatMap(message => message.tool_calls?.map(call => call.id) ?? []));
  return complete.filter(message => message.role !== 'tool' || called.has(message.tool_call_id!));
}
