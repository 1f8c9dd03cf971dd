import type { AgentProgressEvent } from '../../common/webAgent';

/** Links a page to the task that controls it. */
interface AgentRoute {
  /** Unique to the task. */
  token: symbol;
  deviceToken: string;
  onProgress?(event: AgentProgressEvent): void;
  /** Called with each response of the model. */
  onReply?(body: string): void;
  /** Resolves to whether the agent stays on the page, once that is decided and the page isn't waiting for another document. */
  staysOnPage(): Promise<boolean>;
  stopped: boolean;
}

/** The pages in which web agents are running; messages from other pages are refused. */
export function createAgentRoutes() {
  const routes = new Map<number, AgentRoute>();
  const of = (token: symbol) => [...routes].filter(([, route]) => route.token === token);
  return {
    register(pageId: number, route: Omit<AgentRoute, 'stopped'>) {
      routes.set(pageId, { ...route, stopped: false });
    },
    get: (pageId: number) => routes.get(pageId),
    unregisterToken(token: symbol) {
      for (const [pageId] of of(token)) routes.delete(pageId);
    },
    markStopped(token: symbol) {
      for (const [, route] of of(token)) route.stopped = true;
    },
  };
}
export type AgentRoutes = ReturnType<typeof createAgentRoutes>;
