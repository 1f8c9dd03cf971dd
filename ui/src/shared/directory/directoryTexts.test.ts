/*
 * Pins the edge cases of the display rules: short numbers stay unmasked, a lone tag is kept, and
 * an error outranks an earlier sync time.
 */
import { expect, test } from 'vitest';
import { maskPhone, stripDepartmentTag, syncStatusLabel } from './directoryTexts';

test('phones, department names and states are shown by their rules', () => {
  expect(['123456', '13812345678', null].map(maskPhone)).toEqual(['123456', '138****5678', '']);
  expect(['【总部】 财务部', '【总部】', '门店【新】'].map(stripDepartmentTag)).toEqual(['财务部', '【总部】', '门店【新】']);
  expect(syncStatusLabel({ status: 'error', lastSyncAt: '2025-03-05' }).label).toBe('同步异常');
});
