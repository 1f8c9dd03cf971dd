/*
 * Turns a table of operations into an object of callable functions with matching types. A call
 * packs its arguments, goes through `sendKeyed`, and is then handed to the supplied transport as a
 * file, form or JSON request. The network is reached through that transport, so the same code
 * serves clients that handle failures differently.
 */
import { type AnyOperation, type ApiTable, fillPath, type Operation, type Sent, withKey } from '../../../common/api/contract';
import { sendKeyed } from './keyedRequests';
import { statusOf } from './request';

/** The functions that pages call, generated from a table. */
export type Client<Table> = {
  /**
   * An entry that is not an `Operation` becomes `never`, so calling it does not compile.
   */
  readonly [Name in keyof Table]: Table[Name] extends Operation<infer Args, infer _Input, infer Answer, infer Kind>
    ? (...args: Args) => Promise<Kind extends 'file' ? Blob : Answer>
    : never;
};

/** How a client sends its requests. */
export interface Transport {
  json(path: string, options: { method: string; body?: unknown; headers?: Record<string, string> }): Promise<unknown>;
  file(path: string): Promise<Blob>;
  form(path: string, form: FormData, headers?: Record<string, string>): Promise<unknown>;
}

export function createClient<Table extends ApiTable>(table: Table, { json, file, form }: Transport): Client<Table> {
  const transmit = async (operation: AnyOperation, packed: Sent) => {
    const sent = withKey(operation, packed);
    const path = requestPath(operation, sent);
    if (operation.kind === 'file') return file(path);
    if (sent.form) return form(path, toFormData(sent.form), sent.headers);
    const [method] = operation.route.split(' ');
    const answer = json(path, {
      method,
      ...(sent.body !== undefined && { body: sent.body }),
      ...(sent.headers && { headers: sent.headers }),
    });
    // Only a DELETE turns a 404 into an empty answer; for other methods it still rejects.
    return method === 'DELETE' ? answer.catch(emptyIfGone) : answer;
  };
  const call = async (operation: AnyOperation, args: unknown[]) => {
    const sent = operation.pack(...args);
    // Packing happens once per call, outside the closure, so every run of the closure starts from
    // the same `sent`.
    return sendKeyed(operation, sent, () => transmit(operation, sent));
  };
  return Object.fromEntries(
    Object.entries(table).map(([name, operation]) => [name, (...args: unknown[]) => call(operation, args)]),
  ) as unknown as Client<Table>;
}

/** What is already gone counts as deleted: the response to an earlier attempt may have been lost. */
export function emptyIfGone(error: unknown): object {
  if (statusOf(error) === 404) return {};
  throw error;
}

export function requestPath(operation: Pick<AnyOperation, 'route'>, { path, query, alwaysQuery }: Sent): string {
  const text = toQuery(query);
  return fillPath(operation.route, path) + (text || alwaysQuery ? `?${text}` : '');
}

/** Without the "?". Absent and empty values are left out; a list becomes one parameter for each entry. */
export function toQuery(values: unknown = {}): string {
  const query = new URLSearchParams();
  // `{ a: [1, ''], b: '', c: 0 }` gives `a=1&a=&c=0`: list entries are not filtered, and an empty
  // list adds nothing.
  for (const [name, value] of Object.entries(values ?? {})) {
    if (Array.isArray(value)) for (const entry of value) query.append(name, String(entry));
    else if (value !== undefined && value !== null && value !== '') query.append(name, String(value));
  }
  return query.toString();
}

function toFormData(values: object): FormData {
  const form = new FormData();
  // A `Blob` must be appended as it is, because `String` would destroy its content. Unlike in
  // `toQuery`, empty strings are kept.
  for (const [name, value] of Object.entries(values))
    if (value instanceof Blob) form.append(name, value);
    else if (value !== undefined && value !== null) form.append(name, String(value));
  return form;
}
