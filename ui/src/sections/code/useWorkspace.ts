/*
 * Hands the code workspace from a React context to components and re-renders them when the state
 * they read changes. Outside a provider the hook throws, so callers never have to handle a missing
 * workspace.
 */
import { createContext, useCallback, useContext, useSyncExternalStore } from 'react';
import { isReplying, type Workspace, type WorkspaceState } from './store/workspace';

export const WorkspaceContext = createContext<Workspace | undefined>(undefined);

export function useWorkspace(): Workspace {
  const ws = useContext(WorkspaceContext);
  if (!ws) throw new Error('This piece belongs inside the code workspace');
  return ws;
}

/** One part of the workspace's state. `pick` must return a primitive or an object that the state holds. */
export function useWorkspaceState<Part>(pick: (state: WorkspaceState) => Part): Part {
  const ws = useWorkspace();
  return useSyncExternalStore(ws.subscribe, () => pick(ws.get()));
}

export function useReplying(sessionId: string): boolean {
  const ws = useWorkspace();
  // isReplying reads both stores, so a change in either must trigger the check; useCallback keeps
  // React from resubscribing on each render.
  const subscribe = useCallback(
    (listener: () => void) => {
      const removers = [ws.subscribe(listener), ws.live.subscribe(listener)];
      return () => {
        for (const remove of removers) remove();
      };
    },
    [ws],
  );
  return useSyncExternalStore(subscribe, () => isReplying(ws, sessionId));
}
