/*
 * Checks in three tables how a site's reply to a submission becomes a refusal, a doubt, an
 * acceptance or no verdict. The first reads a response body alone, the second weighs requests
 * against what the page shows, and the third compares both with a demonstration. Rows of the last
 * two state just what matters to them, and the test spreads them over neutral defaults before
 * calling the judge. The small builders keep rows short, and their fixed address and tones decide
 * which branch a row reaches.
 */
import { expect, test } from 'vitest';
import { codesOf } from './acceptance';
import type { SiteMessage } from './pageOperations';
import { judgeAnswer, judgeAsTaught, readAnswer, type SiteAnswer, type TaughtAnswer } from './siteVerdict';

/**
 * Compared with toEqual, which ignores undefined properties but not extra ones. A row that expects
 * this plain shape therefore also proves that isUnexplained isn't set and that the internal isLost
 * has been stripped.
 */
const refused = (text: string) => ({ is: 'refused', text });
const doubtful = (text: string) => ({ is: 'doubtful', text });
/**
 * Spread into an expected verdict where the text is the module's own wording instead of the
 * site's.
 */
const isUnexplained = true;

// Flags are read before codes, and codes before error fields. A code of 401 without a message
// matches the failure codes and gets the text for an expired login. 1001 is in neither list, so
// its message decides: a complaint is a doubt, a praise gives undefined. A status serves as the
// code if the answer has no id, so status 400 refuses, while -1 beside an id is taken for the
// record's own status and says nothing.
test.each<[string, unknown]>([
  ['{"code":500,"msg":"手机号已存在"}', refused('手机号已存在')],
  ['{"success":false,"message":"库存不足"}', refused('库存不足')],
  ['{"code":401,"msg":"请重新登录"}', refused('请重新登录')],
  ['{"code":401}', { ...refused('登录已过期或没有权限'), isUnexplained }],
  ['{"errcode":-1,"errmsg":"系统繁忙"}', refused('系统繁忙')],
  ['{"errors":[{"message":"名称重复"}],"data":null}', refused('名称重复')],
  ['<form><input type="password"></form>', refused('登录已过期或没有权限')],
  ['{"code":1001,"msg":"该订单已被审核"}', doubtful('该订单已被审核')],
  ...['0', '200', '"0000"', '"ok"', '"SUCCESS"', '1', '20000', '10000'].map((code): [string, unknown] => [
    `{"code":${code},"msg":""}`,
    'done',
  ]),
  ['{"code":200,"success":true,"msg":"操作成功"}', 'done'],
  ['{"code":0,"error":null,"data":{}}', 'done'],
  ['{"id":7,"name":"红茶"}', undefined],
  ['{"id":7,"status":"已提交"}', undefined],
  ['{"id":7,"status":-1}', undefined],
  ['{"status":400,"error":"名称重复"}', refused('名称重复')],
  ['{"success":false}', { ...refused('网站没有说明原因'), isUnexplained }],
  ['{"code":1001,"msg":"操作成功"}', undefined],
  ['ok', undefined],
  ['', undefined],
])('a site answers %s', (body, verdict) => expect(readAnswer(body)).toEqual(verdict));

/**
 * Without a tone, the wording alone has to decide, as for sites that don't colour their messages.
 */
const notice = (text: string, tone: SiteMessage['tone'] = ''): SiteMessage => ({ id: text, kind: 'notice', text, tone });
const field = (text: string): SiteMessage => ({ id: text, kind: 'field', text, tone: 'error' });
/**
 * The address is fixed, so two answers in one row count as one request sent twice, of which
 * judgeAnswer reads the last.
 */
const answer = (body: string, status = 200) => ({ address: 'POST /save', state: 'answered', status, body });

// Here undefined means that nothing speaks against the action. With code 0 a red notice is just a
// doubt, since another part of the page may have failed. Status 422 with a message refuses, but
// 502 stays a doubt even with a red message, because the site may have done the work before it
// failed. In the row with 401 and then code 0, the first answer is dropped and the second counts
// as done. 404 isn't a failure, as a deleted record is no longer found.
test.each<[string, Partial<SiteAnswer>, unknown]>([
  ['a saved record, and a form that is empty again', { sent: [answer('{"code":0}')], messages: [field('请输入名称')] }, undefined],
  [
    'a saved record, and another part of the page that fails',
    { sent: [answer('{"code":0}')], messages: [notice('加载失败', 'error')] },
    doubtful('加载失败'),
  ],
  [
    'a red message, whatever the data say',
    { sent: [answer('{"data":null}')], messages: [notice('手机号已存在', 'error')] },
    refused('手机号已存在'),
  ],
  ['a record that is there already', { sent: [answer('')], messages: [notice('该手机号已注册')] }, refused('该手机号已注册')],
  ['a record that is there now', { sent: [answer('')], messages: [notice('已登记：CK0001')] }, undefined],
  ...['已登记，库存不足请及时补货', '录入完成！请先打印标签', '提交完成，请勿重复提交'].map(
    (text): [string, Partial<SiteAnswer>, unknown] => [text, { sent: [answer('')], messages: [notice(text, '')] }, undefined],
  ),
  ...['导入完成，失败 2 条', '已登记过，请先查询', '任务未完成，请先付款'].map((text): [string, Partial<SiteAnswer>, unknown] => [
    text,
    { sent: [answer('')], messages: [notice(text, '')] },
    refused(text),
  ]),
  ['a message without a colour', { sent: [answer('')], messages: [notice('操作失败')] }, refused('操作失败')],
  ['a friendly message', { sent: [answer('')], messages: [notice('保存成功'), notice('共 3 条')] }, undefined],
  ['a wrong field: nothing is sent', { messages: [field('手机号格式不对')] }, refused('手机号格式不对')],
  ['a wrong field beside a button that opens something', { name: '点击「选择客户」', messages: [field('请选择客户')] }, undefined],
  ['a wrong field beside a button that has worked', { hasEffect: true, messages: [field('请选择客户')] }, undefined],
  ['a page that tells of a failure', { sent: [{ ...answer(''), body: undefined }], headline: '操作失败' }, refused('操作失败')],
  ['the next page of a form', { sent: [answer('')], headline: '支付方式 请选择' }, undefined],
  [
    'a form that comes back with a wrong field',
    { sent: [answer('')], headline: '登记', isFormAgain: true, messages: [field('发票号码重复')] },
    refused('发票号码重复'),
  ],
  [
    'a form that comes back after it was saved',
    { sent: [answer('')], headline: '', isFormAgain: true, messages: [field('库存不足'), notice('保存成功')] },
    undefined,
  ],
  ['a page with a notice of its own', { headline: '', messages: [notice('维护期间不能使用', 'error')] }, undefined],
  [
    'a page with a message about the form',
    { sent: [answer('')], headline: '', messages: [notice('名称已存在', 'error')] },
    refused('名称已存在'),
  ],
  ['a page without an answer', { sent: [{ address: 'POST /save', state: 'unanswered' }] }, doubtful('网站没有回应')],
  [
    'an unknown code with a red message',
    { sent: [answer('{"code":"B1001","msg":"该订单已被审核"}')], messages: [notice('该订单已被审核', 'error')] },
    refused('该订单已被审核'),
  ],
  ['a server error with a red message', { sent: [answer('', 502)], messages: [notice('系统异常', 'error')] }, doubtful('系统异常')],
  ['a server error', { sent: [answer('', 500)] }, { ...doubtful('网站返回了错误 500'), isUnexplained }],
  ['a refusal by status', { sent: [answer('{"message":"名称重复"}', 422)] }, refused('名称重复')],
  ['a request that is sent again with a new session', { sent: [answer('', 401), answer('{"code":0}')] }, undefined],
  ['a deleted record that is asked for again', { sent: [answer('', 404)] }, undefined],
])('%s', (_behaviour, given, verdict) =>
  expect(judgeAnswer({ name: '点击「保存」', sent: [], hasEffect: false, messages: [], ...given })).toEqual(verdict),
);

/**
 * The kind isn't notice, so such a text can never count as praise. Its tone lets it explain a form
 * that comes back.
 */
const red = (text: string): SiteMessage => ({ id: text, kind: 'text', text, tone: 'error' });
const plain = (text: string): SiteMessage => ({ id: '', kind: 'text', text, tone: '' });
/**
 * The address is listed although it has no codes, so compareData still expects that request. The
 * effect makes an emptied form the sign of success.
 */
const withoutCodes = { answers: { 'POST /save': {} }, effects: ['emptied' as const] };
const byPage = { answers: { 'POST /save': null }, effects: ['left' as const] };
/**
 * Has no body, as when the answer is a whole page. The data then say nothing, and what the page
 * does has to decide.
 */
const document = { address: 'POST /save', state: 'answered', status: 200 };

// Undefined means here that the judge still waits. Code 7 instead of 0 gives undefined while
// isOver is false. Once time is up, it is a refusal if the form stays, with the answer's message
// as its text, and a doubt if the form was emptied as in the demonstration. A complaint on the
// page with nothing sent doesn't wait. Where there are no codes, a kept form with a reason beside
// it refuses, but the same form after a reload is a doubt.
test.each<[string, Partial<TaughtAnswer>, unknown]>([
  [
    'the same code, whatever the page says',
    { sent: [answer('{"code":0}')], effects: ['emptied'], messages: [notice('请先打印', 'error')] },
    'done',
  ],
  ['the same code, and a form that isn’t empty yet', { sent: [answer('{"code":0}')], isOver: false }, undefined],
  ...['该期间已结账', '成功 0 条，失败 1 条'].map((text): [string, Partial<TaughtAnswer>, unknown] => [
    `the same code for the request, and a form that stays: ${text}`,
    { sent: [answer('{"code":0}')], effects: ['loaded'], messages: [notice(text)] },
    doubtful(text),
  ]),
  ['the same code, and a form that stays after a praise', { sent: [answer('{"code":0}')], messages: [notice('保存成功')] }, 'done'],
  [
    'the same code, and a message that counts a failure now',
    { sent: [answer('{"code":0}')], effects: ['emptied'], countsFailure: '成功 0 条，失败 1 条' },
    doubtful('成功 0 条，失败 1 条'),
  ],
  ['another code as long as the page may do more', { sent: [answer('{"code":7}')], isOver: false }, undefined],
  ['another code, and a form that stays', { sent: [answer('{"code":7,"msg":"余额不够"}')], effects: ['loaded'] }, refused('余额不够')],
  [
    'another code, and a page that does the same',
    { sent: [answer('{"code":7}')], effects: ['emptied'], messages: [notice('已送审')] },
    doubtful('已送审'),
  ],
  [
    'another code, and words that tell of a success',
    { sent: [answer('{"code":7}')], messages: [notice('保存成功')] },
    doubtful('网站的答复与演示时不同'),
  ],
  ['a flag that refuses at once', { sent: [answer('{"code":0,"success":false,"msg":"已结账"}')], isOver: false }, refused('已结账')],
  [
    'an error where the demonstration had no codes',
    { taught: { answers: { 'POST /save': {} }, effects: ['emptied'] }, sent: [answer('{"data":null,"errors":[{"message":"已结账"}]}')] },
    refused('已结账'),
  ],
  ['a server error', { sent: [answer('', 502)], messages: [notice('系统异常', 'error')] }, doubtful('系统异常')],
  ['nothing sent, and the page says why', { messages: [notice('请选择日期')], isOver: false }, refused('请选择日期')],
  ['nothing sent, and nothing said', {}, doubtful('网页没有发送内容')],
  [
    'only the check before it',
    { sent: [{ ...answer('{"code":0}'), address: 'POST /check' }], messages: [red('已报名')] },
    refused('已报名'),
  ],
  ...[
    { told: [plain('该期间已结账')], verdict: refused('该期间已结账') },
    { told: [plain('该期间已结账')], effects: ['loaded' as const], verdict: doubtful('该期间已结账') },
    { told: [], verdict: doubtful('网站的答复与演示时不同') },
    { told: [{ ...plain('已保存'), kind: 'done' as const }], verdict: doubtful('网站的答复与演示时不同') },
    { told: [plain('该期间已结账')], status: 502, verdict: doubtful('该期间已结账') },
  ].map(({ told, effects = [], status, verdict }): [string, Partial<TaughtAnswer>, unknown] => [
    `no codes, and a form that is kept: ${told.map(({ text }) => text)} ${effects} ${status ?? ''}`,
    { taught: withoutCodes, sent: [answer('<p>', status)], isFormKept: true, messages: told, effects },
    verdict,
  ]),
  [
    'no codes, and a form that was kept in the demonstration too',
    {
      taught: { ...withoutCodes, effects: [], message: 'digest' },
      sent: [answer('<p>')],
      saysTaught: false,
      isFormKept: true,
      messages: [plain('已送审')],
    },
    doubtful('已送审'),
  ],
  ...[
    ['李娜，收到了', '王芳，收到了'],
    ['K-101', 'K-102'],
  ].map(([first, next]): [string, Partial<TaughtAnswer>, unknown] => [
    `an answer that is only a text: ${next}`,
    { taught: { answers: { 'POST /save': codesOf(first) }, effects: [] }, sent: [answer(next)], messages: [plain(next)] },
    doubtful(next),
  ]),
  ['a page that leaves as it did', { taught: byPage, sent: [document], effects: ['left'] }, 'done'],
  [
    'a form that comes back with red words',
    { taught: byPage, sent: [document], isFormAgain: true, messages: [red('已锁定')] },
    refused('已锁定'),
  ],
  [
    'an empty form that comes back with red words',
    { taught: withoutCodes, sent: [document], isFormAgain: true, effects: ['emptied'], messages: [red('凭证已入账')] },
    'done',
  ],
  [
    'a page that says something else',
    { taught: byPage, sent: [document], effects: ['left'], saysTaught: false, messages: [notice('已锁定')] },
    doubtful('已锁定'),
  ],
])('after a demonstration: %s', (_behaviour, given, verdict) => {
  // Because emptied is among the effects, comparePage ignores loaded when it asks whether the form
  // has ended. A row whose page has merely loaded something thus stands for a form that stays.
  const taught = { answers: { 'POST /save': { code: '0' } }, effects: ['emptied' as const, 'loaded' as const] };
  // Time is up by default, so a row gets a final verdict unless it sets isOver to false.
  const none = { taught, sent: [], effects: [], messages: [], saysTaught: true, isFormAgain: false, isFormKept: false, isOver: true };
  // The row comes last and the spread is shallow: a row with its own taught replaces the whole
  // demonstration, codes and effects together.
  expect(judgeAsTaught({ ...none, ...given })).toEqual(verdict);
});
