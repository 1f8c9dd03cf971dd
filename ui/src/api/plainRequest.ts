import type { ApiTable } from '../../../common/api/contract';
import { type Client, createClient, type Transport } from './client';
import { ApiError, fetchBlob, postFormData, readJson, serverOrigin, withOwn, withToken } from './request';

export type PlainRequestOptions = Parameters<Transport['json']>[1];

interface Refused {
  status: number;
  answer: Record<string, unknown>;
}

/**
 * A JSON request with the member's token that never signs the user out. `onRefused` may return the message for an error response that has
 * none.
 */
export async function plainRequest(
  path: string,
  { method, body, headers }: PlainRequestOptions,
  onRefused?: (refused: Refused) => string | undefined,
): Promise<unknown> {
  const sent = body === undefined ? undefined : JSON.stringify(body);
  const own = withOwn(withToken(sent ? { 'Content-Type': 'application/json' } : {}), headers);
  const response = await fetch(serverOrigin + path, { method, headers: own, body: sent });
  const answer = await readJson(response);
  if (response.ok) return answer;
  const fallback = onRefused?.({ status: response.status, answer });
  throw new ApiError({ ...answer, error: answer.error || fallback }, response.status);
}

export const plainTransport = (json: Transport['json'] = plainRequest): Transport => ({ json, file: fetchBlob, form: postFormData });

/** A client over `plainRequest`. If an error response has no message, the operation's own text is shown before the status. */
export function createPlainClient<Table extends ApiTable>(table: Table, failures: Record<keyof Table, string>): Client<Table> {
  const methods = Object.entries(table).map(([name, operation]) => {
    const json: Transport['json'] = (path, options) => plainRequest(path, options, ({ status }) => failures[name] + status);
    return createClient({ [name]: operation }, plainTransport(json));
  });
  return Object.assign({}, ...methods);
}
