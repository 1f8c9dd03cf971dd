/**
 * Turns raw ambassador values into what is displayed: the month, a customer's name, a level's
 * badge and label, and the promotion view to open.
 */
export type PromotionView = 'customer' | 'agent';

/**
 * Adding eight hours makes the UTC text read as Beijing time, whatever the device's zone.
 */
export const currentBeijingMonth = (): string => new Date(Date.now() + 8 * 3_600_000).toISOString().slice(0, 7);

/** Prefers the secondary name for a personal customer, and the primary name for any other. */
export function customerDisplayName(primary?: string, secondary?: string, subjectType?: string): string {
  const names = subjectType === 'personal' ? [secondary, primary] : [primary, secondary];
  // A blank name is trimmed to an empty string, which find(Boolean) skips.
  return names.map(name => name?.trim()).find(Boolean) ?? '客户';
}

const levelColors = new Map([
  ['V1', '#FF7A1A, #FF4D00'],
  ['V2', '#10B981, #0E7490'],
  ['V3', '#8B5CF6, #DB2777'],
  ['V4', '#F59E0B, #B45309'],
]);

const levelKey = (level?: string) => (level || 'V1').toUpperCase();

export const levelBadgeStyle = (level?: string) => ({
  background: `linear-gradient(135deg, ${levelColors.get(levelKey(level)) ?? '#111827, #5B3415'})`,
});

export const levelLabel = (level?: string) => (levelKey(level) === 'GOLD' ? '金牌' : levelKey(level));

/**
 * When neither invitation is allowed, the result is still 'customer'.
 */
export function initialPromotionView(asked: string | undefined, canInviteCustomers: boolean, canInviteAgents: boolean): PromotionView {
  return canInviteAgents && (asked === 'agent' || !canInviteCustomers) ? 'agent' : 'customer';
}
