/*
 * Compares the texts of two forms at one address with nothing sent, so the address can't decide
 * and only the texts do.
 */
import { expect, test } from 'vitest';
import { isNextRecord, type Shown } from './shownAnswer';

const form = (...texts: string[]) => ({ address: 'http://site/record', texts }) as Shown;
const submission = { sent: [], hasRequested: true, limitMs: 0, frames: [] };

test.each([
  ['another value after the same name', ['客户：张三'], ['客户：李四'], true],
  ['other values', ['张三', '杭州'], ['李四', '宁波'], true],
  ['the same record with an answer', ['客户：张三', '杭州'], ['客户：张三', '杭州', '该期间已结账'], false],
  ['an answer in place of a hint', ['录入客户资料'], ['该期间已结账'], false],
  ['an answer in place of a hint, with a name', ['提示：录入客户资料'], ['提示：该期间已结账'], false],
  ['an answer in place of an earlier one', ['客户：张三', '结算：月底结'], ['客户：张三', '结算：该期间已结账'], false],
])('whether the next record has come at the same address: %s', (_what, before, now, isNext) => {
  // In the last case 结算：月底结 had come up earlier, so nothing counts as gone and the shared label
  // 结算： isn't reached.
  expect(isNextRecord(form(...before), form(...now), submission, new Set(['结算：月底结']))).toBe(isNext);
});
