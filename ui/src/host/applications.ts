import type { EnterpriseSession } from '../api';

/** The props that the AI applications page passes to a built-in application. */
export interface BuiltInAppProps {
  /** The name under which the team lists the application. */
  appName: string;
  session: EnterpriseSession;
  /** Owner, administrator or platform administrator. */
  isEnterpriseAdmin: boolean;
  /** Owner or administrator. */
  canManage: boolean;
  /** The record requested by a notice or link, if it is meant for this application. */
  requestedTaskId?: string;
  /** Incremented for every new link, even one to the same record. */
  taskRequestVersion: number;
  /** Informs the member that they may not see the requested record. */
  onTaskAccessDenied(): void;
  /** The application's last route, which the page keeps while the application is closed; empty at first. */
  route: string;
  onNavigate(route: string): void;
  embedded: true;
}
