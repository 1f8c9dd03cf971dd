/*
 * Checks that an address matches a page whatever its drive letter's case, query or fragment, but
 * not with another path or host.
 */
import { expect, test } from 'vitest';
import { isOwnPage } from './ownPages';

test.each([
  ['file:///C:/Programs/app/index.html#/settings', 'file:///c:/Programs/app/index.html', true],
  ['file:///C:/Programs/other/index.html', 'file:///c:/Programs/app/index.html', false],
  ['https://host/?a=1', 'https://host/', true],
  ['https://host.evil/', 'https://host/', false],
])('%s is the page %s: %s', (address, page, expected) => expect(isOwnPage(address, [page])).toBe(expected));
