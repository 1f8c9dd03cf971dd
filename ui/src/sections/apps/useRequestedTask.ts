import { useState } from 'react';
import type { DeepLink } from './deepLink';

/**
 * The link's record, for as long as the panel that first received it stays mounted: an application that is reopened or refreshed
 * doesn't show the record again. `mountKey` is that of the linked application, and undefined while it isn't mounted.
 */
export function useRequestedTask({ requestedTaskId, taskRequestVersion: version }: DeepLink, mountKey: string | undefined) {
  const [delivery, setDelivery] = useState<{ version: number; mountKey: string; spent: boolean }>();
  if (delivery?.version !== version) {
    if (mountKey) setDelivery({ version, mountKey, spent: false });
    return requestedTaskId;
  }
  const spent = delivery.spent || delivery.mountKey !== mountKey;
  if (spent !== delivery.spent) setDelivery({ ...delivery, spent });
  return spent ? undefined : requestedTaskId;
}
