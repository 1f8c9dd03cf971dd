import type { SsoFallback } from '../../../../common/api/apps';
import { toast } from '../../kit';

/** Tells the user that a page opens without the sign-on, when the server has said so. */
export function warnOfSsoFallback(fallback: SsoFallback | undefined): void {
  if (fallback) toast.warning(`${fallback.message}（${fallback.requestId}）`);
}
