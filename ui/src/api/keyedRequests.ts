import { type AnyOperation, fillPath, keyHeader, type Sent } from '../../../common/api/contract';

/** A request with an idempotency key: it books, creates, sends, runs or charges, and must not do so twice. */
export interface KeyedRequest {
  /** Identifies the operation and the record that it is about. */
  subject: string;
  /** What is sent apart from the key. */
  content: object;
  /** Every server honours the key, so that sending the request again is safe. */
  honoured: boolean;
  /** Sends exactly this request, with its key, as often as it is called. */
  send(): Promise<unknown>;
}

/** An idempotency key. Repeated requests with the same one run once, on servers that honour keys. */
export const newRequestKey = (): string => `${Date.now()}-${randomText()}`;
export const randomText = (): string => Math.random().toString(36).slice(2, 12);

type Supervisor = (request: KeyedRequest) => Promise<unknown>;
const supervisors = new Map<string, Supervisor>();

/** Hands every request whose key contains `key` to the supervisor, which decides whether it is sent. Returns the function that ends this. */
export function superviseRequests(key: string, supervisor: Supervisor): () => void {
  supervisors.set(key, supervisor);
  return () => void supervisors.delete(key);
}

/** Sends a client's request, through the supervisor of its key if it has one. */
export function sendKeyed({ route, key: rule }: AnyOperation, sent: Sent, send: () => Promise<unknown>): Promise<unknown> {
  // Replacing or deleting something twice does no harm.
  if (!rule || !route.startsWith('POST ')) return send();
  const { [rule.field ?? '']: ownKey, ...body } = (sent.body ?? {}) as Record<string, unknown>;
  const key = String(ownKey ?? sent.headers?.[keyHeader] ?? '');
  const [, supervisor] = [...supervisors].find(([part]) => key.includes(part)) ?? [];
  if (!supervisor) return send();
  const subject = [route.split(' ')[0], fillPath(route, sent.path), ...(rule.record ?? []).map(field => body[field])].join(' ');
  return supervisor({ subject, content: { ...sent, headers: undefined, body }, honoured: rule.honoured === true, send });
}
