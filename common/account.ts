/** A user in one of their teams. */
export interface Account {
  userId: string;
  enterpriseId: string;
}

/**
 * Whether something that was stored with its account belongs to this one. Without a team it belongs to its user in every team; without a user
 * to the time in which nobody is signed in.
 */
export const isOwnedBy = (account: Partial<Account> | undefined, { userId, enterpriseId }: Partial<Account>): boolean =>
  (userId ?? '') === (account?.userId ?? '') &&
  (!enterpriseId || !account?.enterpriseId || String(enterpriseId) === String(account.enterpriseId));
