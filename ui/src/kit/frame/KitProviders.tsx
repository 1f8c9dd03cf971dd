/*
 * Holds the state that the kit shares below one mounted tree: a query client, the locks and a map
 * of unfinished work, each handed down through its own provider. The state initializers run once
 * per mount, so a rerender with another session keeps these three objects. Only the owner string
 * and the wording follow the session, so what is kept for one account must be told apart by its
 * owner.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { type ReactNode, useLayoutEffect, useState } from 'react';
import type { EnterpriseSession } from '../../api';
import { useFreshDataOnFocus } from '../data/comingBack';
import { OwnerContext } from '../data/names';
import { type Unfinished, UnfinishedContext } from '../data/unfinished';
import { createLocks, LocksContext } from '../data/useLock';
import { deliverLostClicks } from '../input/lostClicks';
import { DesktopThemeProvider, GlobalToastHost } from '../layout';
import { KitOverlays } from '../overlay/KitOverlays';
import { openAccountStorage } from '../storage/accountStorage';
import { isPersonalSession } from './session';
import { WorkspaceWordingProvider } from './WorkspaceWording';

/** The providers that the kit's components need: once per window, and around tests and samples. */
export function KitProviders({ session, children }: { session?: EnterpriseSession; children: ReactNode }) {
  const [client] = useState(newQueryClient);
  useFreshDataOnFocus(client);
  useLayoutEffect(deliverLostClicks, []); // in place before anything on the page can be pressed
  const [locks] = useState(createLocks);
  const [unfinished] = useState((): Unfinished => new Map());
  // User `u1` in enterprise `e1` becomes `u1 e1`, so the same user in another team is another
  // owner. Without a session it is empty, and no account storage is opened.
  const owner = session ? `${session.user.id} ${session.enterpriseId}` : '';
  if (owner) openAccountStorage(owner); // the children read it while they are first rendered
  return (
    <DesktopThemeProvider>
      <GlobalToastHost />
      <QueryClientProvider client={client}>
        <OwnerContext value={owner}>
          <LocksContext value={locks}>
            <UnfinishedContext value={unfinished}>
              <WorkspaceWordingProvider personal={session !== undefined && isPersonalSession(session)}>
                <KitOverlays>{children}</KitOverlays>
              </WorkspaceWordingProvider>
            </UnfinishedContext>
          </LocksContext>
        </OwnerContext>
      </QueryClientProvider>
    </DesktopThemeProvider>
  );
}

/**
 * Each failure is reported at once instead of being retried. The mode `always` runs requests even
 * when the browser says it is offline, where the default would pause them.
 */
function newQueryClient(): QueryClient {
  const queries = { retry: false, refetchOnWindowFocus: false, refetchOnReconnect: false, networkMode: 'always' } as const;
  return new QueryClient({ defaultOptions: { queries, mutations: { retry: false, networkMode: 'always' } } });
}
