/*
 * Checks the ambassador rules as tables of inputs and expected results, without rendering
 * anything; only the clock is replaced, in the one test that depends on it.
 */
import { expect, test, vi } from 'vitest';
import { currentBeijingMonth, customerDisplayName, initialPromotionView, levelBadgeStyle } from './ambassadorTexts';
import { defaultPosters, resolvePosterUrl } from './poster';

/**
 * The padded team URL must come back trimmed, and the blank one must count as missing, so
 * 'service-provider' falls through to the general poster.
 */
const promotionAssets = { general: { posterUrl: 'all' }, team: { posterUrl: ' team ' }, serviceProvider: { posterUrl: ' ' } };

test.each([
  [{ promotionAssets }, 'enterprise_annual', 'team'],
  [{ promotionAssets, generalPosterUrl: 'second' }, 'service-provider', 'all'],
  [{ generalPosterUrl: 'second' }, 'other', 'second'],
  [{ promotionAssets, generalPosterUrl: 'second' }, 'agent-invite', defaultPosters.agentInvite],
  [{}, undefined, defaultPosters.general],
])('the poster of %j for %s', (record, kind, url) => expect(resolvePosterUrl(record, kind)).toBe(url));

test('the month changes in Beijing time', () => {
  // 17:00 UTC plus eight hours is 01:00 on 1 January, so month and year both have to roll over.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.parse('2025-12-31T17:00:00Z'));
  expect(currentBeijingMonth()).toBe('2026-01');
  now.mockRestore();
});

test.each([
  ['茶舍', '沈清和', 'enterprise', '茶舍'],
  ['茶舍', ' 沈清和 ', 'personal', '沈清和'],
  ['茶舍', ' ', 'personal', '茶舍'],
  [' ', undefined, 'enterprise', '客户'],
])('the customer %s / %s (%s) is called %s', (primary, secondary, type, name) =>
  expect(customerDisplayName(primary, secondary, type)).toBe(name),
);

// Lower case finds its level, a missing level counts as V1, and an unknown one gets the dark
// fallback.
test.each([
  ['v2', '#10B981'],
  [undefined, '#FF7A1A'],
  ['gold', '#111827'],
])('the badge of level %s begins with %s', (level, color) => expect(levelBadgeStyle(level).background).toContain(color));

test.each([
  ['agent', true, true, 'agent'],
  ['agent', true, false, 'customer'],
  [undefined, false, true, 'agent'],
  [undefined, true, true, 'customer'],
])('asked for %s, inviting customers %s and agents %s opens %s', (asked, customers, agents, view) =>
  expect(initialPromotionView(asked, customers, agents)).toBe(view),
);
