import type { ServerKit } from '../kit';

export interface DeviceAccount {
  id: string;
  displayName: string;
  avatarUrl: string;
  enterpriseName: string;
}

const people: DeviceAccount[] = [
  { id: 'user-lin', displayName: '林晓', avatarUrl: '', enterpriseName: '栖梧科技' },
  { id: 'user-zhou', displayName: '周远', avatarUrl: '', enterpriseName: '栖梧科技' },
];

/** Everybody whom a device can be bound to. */
export const accounts = (_kit: ServerKit) => people;
export const findAccount = (kit: ServerKit, userId: string) => accounts(kit).find(account => account.id === userId);
/** Whose sign-in token this is. */
export const accountOf = (kit: ServerKit, token: string) => findAccount(kit, token.replace(/^sign-in-/, ''));
