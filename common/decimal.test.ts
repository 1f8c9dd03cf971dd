/*
 * Compares results of the decimal functions with exact texts, including halves, missing values and
 * division by 0.
 */
import { expect, test } from 'vitest';
import { add, divide, multiply, round, subtract, toDecimal } from './decimal';

// 9007199254740993 is 2^53 + 1, which a number can't hold, so it is given as text.
test.each([
  [add(0.1, 0.2), '0.3'],
  [subtract('0.3', 0.1, 0.2), '0'],
  [subtract(1, '1.25'), '-0.25'],
  [multiply(1.1, 1.1), '1.21'],
  [multiply('19.99', 3), '59.97'],
  [add('9007199254740993', '0.01'), '9007199254740993.01'],
  [divide(2, 3), '0.666666666667'],
  [divide(1, 0), '0'],
  [round('1.005', 2), '1.01'],
  [round('-1.005', 2), '-1.01'],
  [toDecimal(1e-7), '0.0000001'],
  [toDecimal('5.'), '5'],
  [add(null, '', 'abc', Number.NaN, '-'), '0'],
])('%s is %s', (result, expected) => expect(result).toBe(expected));
