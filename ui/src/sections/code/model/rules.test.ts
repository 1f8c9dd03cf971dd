/*
 * Checks the rules of the neighbouring modules with small hand-made records and no mocks. Many
 * records hold only the fields that the tested rule reads and are cast to the full type, so a rule
 * that starts reading another field needs it added here. Several cases use toMatchObject, which
 * ignores fields that the expectation doesn't name. The tables of test.each put input and expected
 * output side by side.
 */
import { expect, test } from 'vitest';
import type { CodeRelease, CodeSessionMessage, CodeTemplateSubmission } from '../../../../../common/api/code';
import { unconfirmedStops } from '../../../../../common/codeTask';
import { introductionUrl } from './assistantTasks';
import { centredCrop, dragCrop } from './iconCrop';
import { orderCodeMessages } from './messageOrder';
import { collectSubagents, mergeCodeTaskSnapshot, ownSnapshot } from './progress';
import { canRollBackTemplate, releaseState, rollbackBlockedReason } from './releaseStates';
import { codeTaskFinalMessage, parseCodeReply } from './storedReplies';
import { normalizeProjectWorkspaces } from './workspaces';

/**
 * Shared ids for events and snapshots; the execution id "e" returns as the idempotency key in the
 * test of final messages.
 */
const run = { executionId: 'e', sessionId: 's' };
const text = (revision: number, message: string) => ({ ...run, revision, stream: 'text', message });

test('folders are trimmed, listed once, and exactly one enabled folder is primary', () => {
  // The first two entries are the same folder once trimmed, the blank one disappears, and the
  // disabled folder loses its primary mark to the enabled one.
  const entries = [{ path: ' /a ' }, { path: '/a', primary: true }, { path: '/b', enabled: false, primary: true }, { path: ' ' }];
  expect(normalizeProjectWorkspaces(entries)).toEqual([
    { path: '/a', enabled: true, writable: true, primary: true },
    { path: '/b', enabled: false, writable: true, primary: false },
  ]);
});

test('a snapshot and the buffered events give each revision once, in order', () => {
  // The snapshot's single event already holds the text up to revision 2, so the buffered revision
  // 2 must be skipped, or "二" would appear twice.
  const snapshot = { ...ownSnapshot(run, { status: 'running' }), revision: 2, events: [text(2, '一二')] };
  // The pushed events are out of order and revision 3 comes twice; what remains is 3, then 4,
  // which is also the revision returned.
  const merged = mergeCodeTaskSnapshot(snapshot, [text(2, '二'), text(4, '四'), text(3, '三'), text(3, '三')]);
  expect([merged.state.content, merged.revision]).toEqual(['一二三四', 4]);
});

test('a sub-agent keeps its description and ends as its last event says', () => {
  const event = (subagentId: string, fields: object) => ({ ...run, revision: 1, stream: 'subagent', subagentId, ...fields });
  // The finishing event of "a" has no description, so the first one must survive. Its capitalised
  // status checks that case is ignored. "b" gets the default description and stays running.
  const events = [event('a', { description: '查资料' }), event('b', {}), event('a', { action: 'finished', status: 'Cancelled' })];
  expect(collectSubagents(events)).toMatchObject([
    { description: '查资料', status: 'cancelled' },
    { description: '子任务', status: 'running' },
  ]);
});

// The rows cover a blank result, which gets a default text, a run stopped by its turn limit, an
// aborted run, runs that ended with an unconfirmed request, whose notice follows the partial text
// after a blank line, and a stalled run, which gets a failure code.
test.each([
  [
    { status: 'completed', result: { content: ' ', status: 'completed' } },
    { content: '已完成', metadata: { contentFormat: 'final_answer_v2' } },
  ],
  [
    { status: 'completed', result: { content: '一半', status: 'loop_limit', maxTurns: 40 } },
    { metadata: { executionStatus: 'loop_limit', maxTurns: 40 } },
  ],
  [
    { status: 'aborted' },
    { role: 'assistant', content: '已停止本次回复', metadata: { replyStatus: 'stopped', partialContent: '写到这里' } },
  ],
  [
    { status: 'aborted', unanswered: 'template' },
    { metadata: { replyStatus: 'stopped', partialContent: `写到这里\n\n${unconfirmedStops.template}` } },
  ],
  [
    { status: 'failed', error: '桌面应用退出，任务未能继续执行', unanswered: 'release' },
    { status: 'failed', metadata: { partialContent: `写到这里\n\n${unconfirmedStops.release}` } },
  ],
  [
    { status: 'failed', error: '【执行失败：疑似卡住】…' },
    { role: 'system', status: 'failed', metadata: { failureCode: 'code_task_stalled' } },
  ],
] as const)('the end %o is stored under its execution id', (end, message) => {
  // The text event is where the partialContent in the expectations comes from; the ends themselves
  // carry no partial text.
  const snapshot = { ...ownSnapshot(run, end), events: [text(1, '写到这里')] };
  expect(codeTaskFinalMessage(snapshot)).toMatchObject({ ...message, idempotencyKey: 'e' });
});

/**
 * Matches more than one narration pattern and has a summary marker, so without a format mark only
 * "完成" is left.
 */
const narrated = "Let me look. Now I'll write it. Here's a summary: 完成";
// The first row takes the 40 turns from the text itself, as its metadata is empty. The third keeps
// its narration because the format marks it as a final answer. The last has just one narration
// pattern, which is too few to cut anything.
test.each([
  [
    '【任务未完成：已达最大步数 40 轮】做了一半（如需继续，可让我在此基础上接着做。）',
    {},
    { content: '做了一半', executionStatus: 'loop_limit', maxTurns: 40 },
  ],
  [narrated, {}, { content: '完成' }],
  [narrated, { contentFormat: 'final_answer_v2' }, { content: narrated }],
  ["Let me look. Here's a summary: 完成", {}, { content: "Let me look. Here's a summary: 完成" }],
])('the stored reply %s is read', (content, metadata, parsed) => expect(parseCodeReply({ content, metadata })).toMatchObject(parsed));

test('a reply is placed before the first message that waited for it, and replaces its placeholder', () => {
  const message = (id: string, role: string, metadata = {}) => ({ id, role, metadata }) as CodeSessionMessage;
  // The placeholder goes because a1 answers the same run. a1 then moves from behind q2 to its
  // place, as q2 is the first user message after q1. a2 already stands before q3 and isn't moved.
  const messages = [
    message('q1', 'user'),
    message('placeholder', 'assistant', { sourceExecutionId: 'q1', optimisticGuidanceStop: true }),
    message('q2', 'user', { guidedAfterExecutionId: 'q1' }),
    message('a1', 'assistant', { sourceExecutionId: 'q1' }),
    message('a2', 'assistant', { sourceExecutionId: 'q2' }),
    message('q3', 'user', { queuedAfterExecutionId: 'q1' }),
  ];
  expect(orderCodeMessages(messages).map(({ id }) => id)).toEqual(['q1', 'a1', 'q2', 'a2', 'q3']);
});

test('a failed deployment overrides the status, and only recent hosted releases can be rolled back', () => {
  expect(releaseState({ status: 'active', deploymentStatus: 'failed' }).label).toBe('发布失败');
  const hosted = { status: 'archived', deploymentStatus: 'ready', hostingProvider: 'vivor', hostingDeploymentId: 'd' };
  // r1 has no deployment id but still fills the second of the three places, so r3 falls outside
  // the window. r1 is refused for its missing data, not for its age.
  const all = [{}, { hostingDeploymentId: '' }, {}, {}].map((fields, at) => ({ ...hosted, ...fields, id: `r${at}` }) as CodeRelease);
  expect(all.map(release => rollbackBlockedReason(release, all, true))).toEqual([
    '',
    '该旧版本缺少可回滚的部署信息',
    '',
    '仅支持回滚最近 3 个历史发布版本',
  ]);
  // r0 could be rolled back by its own data, so this shows that the permission is checked first.
  expect(rollbackBlockedReason(all[0], all, false)).toBe('当前账号没有正式发布权限');
});

test('a template is not rolled back while one of its versions is under review', () => {
  // The entries share the template id "t" with v2 as the live version; they differ in the version
  // and its status.
  const entry = (id: string, status: string) => ({ id: 't', currentVersionId: 'v2', version: { id, status } }) as CodeTemplateSubmission;
  const earlier = entry('v1', 'disabled');
  expect([canRollBackTemplate(earlier, [earlier]), canRollBackTemplate(earlier, [earlier, entry('v3', 'pending')])]).toEqual([true, false]);
});

test('a wide picture follows the pointer only sideways', () => {
  // The square is 512 wide on a picture of 1024, so it has 512 pixels of room. Moving 64 over a
  // preview of 256 equals 128 picture pixels, a quarter of that room, and 0.5 becomes 0.25. There
  // is no vertical room, and y stays.
  expect(dragCrop({ width: 1024, height: 512 }, centredCrop, 64, 0, 256)).toEqual({ zoom: 1, x: 0.25, y: 0.5 });
});

// The first address lacks a closing slash and has a query and a fragment, which must not reach the
// result. The second parses as a URL but isn't a web address.
test.each([
  ['https://a.example/app?x=1#y', 'https://a.example/app/introduction.html'],
  ['file:///app/', ''],
])('the introduction page of %s', (url, expected) => expect(introductionUrl(url)).toBe(expected));
