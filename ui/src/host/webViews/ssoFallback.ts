import type { SsoFallback } from '../../../../common/api/apps';
import { toast } from '../../kit';

/** Warns the user that a page opens without single sign-on, if the server reports that. */
export function warnOfSsoFallback(fallback: SsoFallback | undefined): void {
  if (fallback) toast.warning(`${fallback.message}（${fallback.requestId}）`);
}
