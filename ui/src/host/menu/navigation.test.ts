/*
 * Checks the order of the rail, the icon table, and which section and window an address opens.
 */
import { expect, test } from 'vitest';
import type { DesktopNavItem } from '../../api';
import { startSection } from '../../app/useNavigation';
import { windowModeOf } from '../../app/windowMode';
import { navIconForKey, navIconGroups } from './navIcons';
import { normalizeNavOrder, orderNavEntries } from './navigation';

/**
 * Turns 'custom:shop apps' into ['custom:shop', 'builtin:apps']. The filter makes an empty text an
 * empty list, as splitting it gives one empty string.
 */
const keys = (text: string) =>
  text
    .split(' ')
    .filter(Boolean)
    .map(key => (key.includes(':') ? key : `builtin:${key}`));

// Code goes before apps, then browser after code. Without apps, as in 'wubao', neither has a
// neighbour to stand beside and nothing is inserted.
test.each([
  ['custom:shop apps', 'custom:shop code browser apps'],
  ['browser apps', 'browser code apps'],
  ['code apps', 'code browser apps'],
  ['wubao', 'wubao'],
  ['', ''],
])('a stored order “%s” becomes “%s”', (stored, repaired) => {
  const given = keys(stored);
  expect(normalizeNavOrder(given)).toEqual(keys(repaired));
  // The repair must work on a copy and leave the stored list as it was.
  expect(given).toEqual(keys(stored));
});

test('entries that the stored order does not name come last, and names without an entry are skipped', () => {
  const shop = { id: 'shop', name: '商城' } as DesktopNavItem;
  const order = (stored: string) => orderNavEntries([shop], keys(stored)).map(({ key }) => key);
  expect(order('')).toEqual(keys('wubao code browser apps tasks library members settings custom:shop'));
  // The repeated wubao counts once. Apps isn't named, so code and browser aren't inserted but
  // follow with the rest in default order.
  expect(order('settings custom:gone custom:shop wubao wubao')).toEqual(
    keys('settings custom:shop wubao code browser apps tasks library members'),
  );
});

test('every icon key has its icon, once', () => {
  const all = navIconGroups.flatMap(({ items }) => items.map(({ key }) => key));
  // The set is as large as the list only if no key occurs in two groups.
  expect([navIconGroups.length, all.length, new Set(all).size]).toEqual([12, 98, 98]);
  expect([navIconForKey('construction'), navIconForKey('constructor'), navIconForKey('')].map(Boolean)).toEqual([true, false, false]);
});

// A task in the address overrides the stored section, while '?app=finance' leaves it. The unknown
// 'personnel' becomes apps.
test.each([
  ['', undefined, 'wubao'],
  ['', 'personnel', 'apps'],
  ['', 'members', 'members'],
  ['?app=finance', 'library', 'library'],
  ['?taskId=7', 'library', 'apps'],
])('address “%s” and the last section %s begin with %s', (search, stored, section) => {
  expect(startSection(search, stored)).toBe(section);
});

test.each([
  ['', 'main'],
  ['#/library?x=1', 'main'],
  ['#tray', 'tray'],
  ['#/browser-workflow-editor?skillId=a%2Fb', 'browser-workflow-editor'],
])('the address “%s” opens the window %s', (hash, mode) => expect(windowModeOf(hash)).toBe(mode));
