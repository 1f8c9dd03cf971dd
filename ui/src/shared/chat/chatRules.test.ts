/*
 * Checks the chat's text and display rules without rendering anything: finding and replacing "/"
 * and "@" words, choosing what a row shows, building the browser run context and deciding on
 * notices. The functions are called directly with small literals, and the notices get a mocked
 * sink and a fixed focus state.
 */
import { expect, test, vi } from 'vitest';
import type { AssistantMessage } from '../../api/chat';
import { isMentioned } from '../mentions';
import { insertToken, mentionTrigger, slashTrigger, templateSelection } from './composer/textTriggers';
import { shownParts } from './messages/shownParts';
import { buildBrowserRunContext } from './store/clientContext';
import { createChatNotices } from './store/notices';

const message = (fields: Partial<AssistantMessage>): AssistantMessage => ({
  id: 'm',
  sessionId: 's',
  role: 'assistant',
  content: '',
  createdAt: '',
  ...fields,
});

test('"/" opens the picker only at the start of a word, and a token takes its place', () => {
  // The caret is at the end of each text. A letter before the slash, or a space between it and the
  // caret, means no trigger.
  expect(['/导', '请 /', 'a/b', '/导 '].map(text => slashTrigger(text, text.length))).toEqual([
    { start: 0, query: '导' },
    { start: 2, query: '' },
    undefined,
    undefined,
  ]);
  // The first call replaces positions 2 to 4, "/导", and puts the caret after the added space. The
  // second has no start, so it inserts at the caret, with a space on either side.
  expect([insertToken('请 /导后', 4, '甲', 2), insertToken('请', 1, '甲')]).toEqual([
    { text: '请 甲 后', caret: 4 },
    { text: '请 甲 ', caret: 4 },
  ]);
  // The first bracketed part is selected, brackets included; without one, the caret goes to the
  // end.
  expect(['为【茶】写【诗】', '写诗'].map(templateSelection)).toEqual([
    [1, 4],
    [2, 2],
  ]);
});

test('"@" begins a mention at a word or after a Chinese character, never in an address', () => {
  const queryOf = (text: string) => mentionTrigger(text, text.length)?.query;
  expect(['@林', '请问@林', '发到 lin@qinglan.com', '发到lin@', '@林 好'].map(queryOf)).toEqual([
    '林',
    '林',
    undefined,
    undefined,
    undefined,
  ]);
  const everybody = ['林晓', '林晓东'];
  // 林晓 begins 林晓东, so the longer name must win in the second text. The third has no "@".
  expect(['请@林晓看', '请@林晓东看', '林晓'].map(text => isMentioned(text, '林晓', everybody))).toEqual([true, false, false]);
});

test('a row shows nothing twice, and no text of a failed reply unless it is final', () => {
  const attachments = [
    { type: 'image' as const, url: 'a.png' },
    { type: 'file' as const, url: 'b.pdf' },
    { type: 'file' as const, url: 'c.pdf' },
  ];
  // The text already links b.pdf, and the task's mark becomes a media task, which leaves only
  // c.pdf among the attachments.
  const parts = shownParts(message({ content: '[表](b.pdf)[image-task:1]', attachments, metadata: { generationTasks: [{ id: '1' }] } }));
  expect([parts.text, parts.mediaTasks.length, parts.attachments]).toEqual(['[表](b.pdf)', 1, [attachments[2]]]);
  const failed = (failureContentKind: 'final' | 'none') =>
    shownParts(message({ content: '半', metadata: { replyStatus: 'failed', failureContentKind } })).text;
  expect([failed('final'), failed('none')]).toEqual(['半', '']);
  const browserSkillCards = [{ kind: 'browser-skill' as const, skillId: '1', skillName: '导出' }];
  expect(shownParts(message({ role: 'user', content: '帮我 技能「导出」 今天的', metadata: { browserSkillCards } })).text).toBe(
    '帮我 今天的',
  );
});

test('the assistant receives the newest run that has a trace', () => {
  const withTrace = (skillId: string, runTrace: { step: number }[]) =>
    message({ metadata: { browserRunCard: { skillId, skillName: '导出', status: 'failed', runTrace } } });
  // Compared as a string, so the order of the JSON fields counts too.
  expect(buildBrowserRunContext([withTrace('1', [{ step: 1 }]), withTrace('2', [])]).browserRun?.content).toBe(
    '{"skillId":"1","skillName":"导出","status":"failed","runTrace":[{"step":1}],"traceTruncated":false}',
  );
});

/**
 * The title of 20 characters is cut to 16 and an ellipsis; the Markdown signs and line breaks of
 * the content are gone.
 */
const done = { title: '梧宝 回复完成', body: `${'题'.repeat(16)}… · 好 了`, system: true };
test.each([
  ['completed', true, []],
  ['completed', false, [done]],
  ['stopped', false, []],
  ['failed', true, [{ title: 'AI 回复失败', body: `${'题'.repeat(16)}… · 请打开会话查看详情`, system: false }]],
] as const)('a %s reply in the viewed session, window focused: %s', (status, focused, expected) => {
  const add = vi.fn();
  const { notifyAssistantReply } = createChatNotices(add, () => focused);
  const event = {
    key: 'k',
    sessionId: 's',
    sessionTitle: '题'.repeat(20),
    assistantName: '梧宝',
    status,
    content: '### 好\n\n **了**',
    viewing: true,
  };
  notifyAssistantReply(event);
  // The same event again must add nothing: toMatchObject also compares the length of arrays, so a
  // second notice would fail the test.
  notifyAssistantReply(event);
  expect(add.mock.calls.flat()).toMatchObject(expected);
});
