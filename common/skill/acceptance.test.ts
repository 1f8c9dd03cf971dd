import { expect, test } from 'vitest';
import { acceptanceOf, addressFamily, codesOf, messageDigest } from './acceptance';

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
  ['', {}],
  ['<p>已保存</p>', {}],
])('the codes of %s', (body, codes) => expect(codesOf(body)).toEqual(codes));

test('records and messages differ only in their numbers and in what was typed', () => {
  expect(addressFamily('POST https://erp.cn/orders/SF0012/approve')).toBe(addressFamily('POST https://erp.cn/orders/SF0013/approve'));
  expect(messageDigest('凭证 记-0012 已保存，共 3 条', ['记-0012'])).toBe(messageDigest('凭证 记-13 已保存，共 4 条', ['记-13']));
  expect(messageDigest('已保存', [])).not.toBe(messageDigest('已锁定', []));
});

test('what an older or newer version has stored is read as far as it is known', () => {
  expect([null, {}, { accepted: 'yes' }].map(acceptanceOf)).toEqual([undefined, undefined, undefined]);
  const accepted = { answers: { 'POST /save': { code: '0' }, 'POST /log': 'no' }, effects: ['emptied', 'sang'], more: 1 };
  expect(acceptanceOf({ accepted })).toEqual({ answers: { 'POST /save': { code: '0' }, 'POST /log': null }, effects: ['emptied'] });
});
