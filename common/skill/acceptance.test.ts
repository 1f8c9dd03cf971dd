/*
 * Checks how answers and messages are reduced to comparable values, and how a later run is judged
 * against the demonstration. Response bodies pass through `codesOf` into `haveSameCodes`,
 * sentences through `messageDigest` into `compareDigests`. The last test reads stored data back.
 */
import { expect, test } from 'vitest';
import { acceptanceOf, addressFamily, codesOf, compareDigests, haveSameCodes, messageDigest } from './acceptance';

// Keys are paths to the codes. Beside an `id`, `status` describes the record and is skipped. A
// bare value counts only if no code was found: 1 stays, 17 may be an id.
test.each([
  ['{"code":0,"msg":"","data":1024}', { code: '0' }],
  ['{"success":true,"message":"添加成功！","code":200,"result":null}', { success: 'true', code: '200' }],
  ['{"Result":{"ResponseStatus":{"IsSuccess":true,"Errors":[]}}}', { 'Result.ResponseStatus.IsSuccess': 'true' }],
  ['{"code":200,"data":{"success":false,"rows":[{"status":1}]}}', { code: '200', 'data.success': 'false' }],
  ['{"id":7,"status":"DRAFT","isUrgent":true,"productCode":"P01"}', { id: 'id' }],
  ['{"id":null,"message":"余额不够"}', { id: 'none' }],
  ['1', { '': '1' }],
  ['17', { '': 'id' }],
  ['ok', { '': 'ok' }],
  ['A0506', { '': 'A0506' }],
  ['{"data":"PZ-202612280017"}', { '': 'id' }],
  ['', {}],
  ['<p>已保存</p>', {}],
])('the codes of %s', (body, codes) => expect(codesOf(body)).toEqual(codes));

// Undefined means not comparable: different sentences without a code prove neither success nor
// failure.
test.each([
  ['{"info":"成功 1 条，失败 0 条"}', '{"info":"成功 0 条，失败 1 条"}', false],
  ['{"info":"成功 1 条，失败 0 条"}', '{"info":"成功 2 条，失败 0 条"}', true],
  ['李娜，成功 1 条', '王芳，成功 1 条', undefined],
  ['{"code":0}', '{"code":7}', false],
])('the codes of %s and %s are the same: %s', (taught, now, isSame) => {
  expect(haveSameCodes(codesOf(taught), codesOf(now))).toBe(isSame);
});

test('records and messages differ only in their numbers and in what was typed', () => {
  expect(addressFamily('POST https://erp.cn/orders/SF0012/approve')).toBe(addressFamily('POST https://erp.cn/orders/SF0013/approve'));
  // Typed values go first, as a whole, then the remaining digits, so 3 and 4 make no difference.
  expect(messageDigest('凭证 记-0012 已保存，共 3 条', ['记-0012'])).toBe(messageDigest('凭证 记-13 已保存，共 4 条', ['记-13']));
  expect(messageDigest('已保存', [])).not.toBe(messageDigest('已锁定', []));
});

// `worse` takes the same sentence without its digits, and a count that turns from + to -.
test.each([
  ['成功 1 条，失败 0 条', '成功 12 条，失败 0 条', 'same'],
  ['成功 1 条，失败 0 条', '成功 0 条，失败 1 条', 'worse'],
  ['成功1条失败0条', '成功2条失败1条', 'worse'],
  ['1 条已保存，0 条重复', '0 条已保存，1 条重复', 'worse'],
  ['有 3 张发票已过期', '有 0 张发票已过期', 'same'],
  ['保存成功，剩余 3 张', '保存成功，剩余 0 张', 'same'],
  ['保存成功，用时 0.5 秒 10:05:09', '保存成功，用时 0.7 秒 10:06:00', 'same'],
  ['成功 1 条', '失败 1 条', 'other'],
])('after %s, %s says %s', (taught, now, is) => {
  expect(compareDigests(messageDigest(taught, []), messageDigest(now, []))).toBe(is);
  // Older tasks have stored no counts.
  const [older] = messageDigest(taught, []).split(':');
  // Without stored counts there is no + to lose, so `worse` can't come up.
  expect(compareDigests(older, messageDigest(now, []))).toBe(is === 'other' ? 'other' : 'same');
});

test('what an older or newer version has stored is read as far as it is known', () => {
  expect([null, {}, { accepted: 'yes' }].map(acceptanceOf)).toEqual([undefined, undefined, undefined]);
  // `no` isn't a record of codes and becomes null; the unknown effect and `more` are dropped.
  const accepted = { answers: { 'POST /save': { code: '0' }, 'POST /log': 'no' }, effects: ['emptied', 'sang'], more: 1 };
  expect(acceptanceOf({ accepted })).toEqual({ answers: { 'POST /save': { code: '0' }, 'POST /log': null }, effects: ['emptied'] });
});
