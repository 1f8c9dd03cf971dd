import { type AnyOperation, fillPath, type Sent } from '../../../common/api/contract';
import { RequestKey } from '../../../common/api/requestKey';

/** A key for a request outside `useSave`, whose caller handles a lost response itself. */
export const newRequestKey = (): RequestKey => new RequestKey(`${Date.now()}-${Math.random().toString(36).slice(2, 12)}`);

/** Sends a client's request, through the save that its key belongs to. */
export function sendKeyed({ route, key: rule }: AnyOperation, { key, ...content }: Sent, send: () => Promise<unknown>): Promise<unknown> {
  // Replacing or deleting something twice does no harm.
  if (!key?.guard || !route.startsWith('POST ')) return send();
  const fields = content.body as Record<string, unknown> | undefined;
  const subject = [route.split(' ')[0], fillPath(route, content.path), ...(rule?.record ?? []).map(field => fields?.[field])].join(' ');
  return key.guard({ subject, content, honoured: rule?.honoured === true, send });
}
