/*
 * Checks how a server page merges into the shown list: which local messages give way to stored
 * copies, which remain, and when object identity is kept. Most cases compare only the resulting
 * ids, in order.
 */
import { expect, test } from 'vitest';
import type { AssistantMessage } from '../../../../common/api/chat';
import { mergeServerMessages } from './mergeServerMessages';

/**
 * The id doubles as createdAt, so a local message and its stored copy differ in identity and can
 * be matched only by role, text and ownership.
 */
const user = (id: string, metadata = {}, more = {}): AssistantMessage => ({
  id,
  sessionId: 's',
  role: 'user',
  content: '好',
  createdAt: id,
  metadata,
  ...more,
});
/**
 * The shared trace id gives replies one identity whatever their ids, so the status alone decides
 * which copy stays.
 */
const reply = (id: string, replyStatus: string) => user(id, { traceId: 't', replyStatus }, { role: 'assistant' });

test.each([
  ['an unsent message is replaced by its stored copy', [user('local-user-1')], [user('a')], ['a']],
  [
    'an unsent message is not replaced by an earlier one with the same text',
    [user('a'), user('local-user-1')],
    [user('a')],
    ['local-user-1', 'a'],
  ],
  [
    'an unsent message is not replaced by another member’s',
    [user('local-user-1')],
    [user('a', {}, { isOwnMessage: false })],
    ['local-user-1', 'a'],
  ],
  ['a failed message stays for its resend', [user('local-user-1', { localDeliveryStatus: 'failed' })], [user('a')], ['local-user-1', 'a']],
  ['a reply that ended here hides its running copy', [reply('local-1', 'stopped')], [reply('a', 'running')], ['local-1']],
  ['a reply that ended here is replaced by its finished copy', [reply('local-1', 'stopped')], [reply('a', 'completed')], ['a']],
  ['a stored message outside the page is dropped', [user('old')], [user('a')], ['a']],
])('%s', (_behaviour, shown, page, ids) => expect(mergeServerMessages(page)(shown).map(({ id }) => id)).toEqual(ids));

test('loaded steps survive a page that omits them, and unchanged messages stay the same objects', () => {
  const shown = [user('old'), user('a', { processSteps: [{ id: 'x', detail: '细节' }], processDetailsDeferred: false })];
  // The page lacks the step's detail, so the loaded steps are carried over. The joined message
  // then serializes exactly like the shown one, and the shown object itself is returned.
  const merged = mergeServerMessages([user('a', { processSteps: [{ id: 'x' }], processDetailsDeferred: true })], {
    preserveAllMissing: true,
  })(shown);
  expect(merged.map((message, index) => message === shown[index])).toEqual([true, true]);
});
