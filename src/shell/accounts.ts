import type { Account } from '../../common/account';
import type { Store } from './store';

const textOf = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : '');

/** Who uses this computer. Before the product UI has reported it, that is the user to whom the computer is bound, in a team not yet known. */
export function createAccounts(store: Pick<Store, 'getState'>) {
  let reported: Account | undefined;

  function current(): Account | undefined {
    if (reported) return reported;
    const userId = store.getState().securityUserId;
    return userId ? { userId, enterpriseId: '' } : undefined;
  }

  return {
    current,
    /** Called at each sign-in, and without an account at a sign-out. Returns the account used before, and the new one. */
    enter(next?: Partial<Record<keyof Account, unknown>> | null): { before?: Account; now?: Account } {
      const before = current();
      const userId = textOf(next?.userId);
      reported = userId ? { userId, enterpriseId: textOf(next?.enterpriseId) } : undefined;
      return { before, now: reported };
    },
  };
}
export type Accounts = ReturnType<typeof createAccounts>;
