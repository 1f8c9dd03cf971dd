import type { EnterpriseSession } from '../api';

/** What the AI applications page gives a built-in application; each takes what it needs. */
export interface BuiltInAppProps {
  /** The name under which the team lists the application. */
  appName: string;
  session: EnterpriseSession;
  /** Owner, administrator or platform administrator. */
  isEnterpriseAdmin: boolean;
  /** Owner or administrator. */
  canManage: boolean;
  /** The record that a notice or link asks for, when it is meant for this application. */
  requestedTaskId?: string;
  /** Raised for every new link, also for one to the same record. */
  taskRequestVersion: number;
  /** Tells the member that the requested record is not theirs to see. */
  onTaskAccessDenied(): void;
  /** The application's last route, which the page keeps while the application is closed; empty at first. */
  route: string;
  onNavigate(route: string): void;
  embedded: true;
}
