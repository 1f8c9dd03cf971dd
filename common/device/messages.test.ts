/*
 * Feeds raw frames to both parsers and compares the whole message, so a field that slips through
 * fails a case as surely as a missing one.
 */
import { expect, test } from 'vitest';
import { readDeviceMessage, readServerMessage } from './messages';

// `constructor` is inherited by every plain object, so only a check for own properties rejects it.
test.each([
  ['no JSON', '{"type":', undefined],
  ['no message', '["ping"]', undefined],
  ['an unknown type', '{"type":"reboot"}', undefined],
  ['a type named like a property of every object', '{"type":"constructor"}', undefined],
  ['a stop with a non-string task id, which must not stop the running task', '{"type":"stop","taskId":5}', { type: 'stop', taskId: '5' }],
  [
    'fields of the wrong type, and an extra one',
    '{"type":"navigate","taskId":"t","url":5,"newTab":"yes","extra":1}',
    {
      type: 'navigate',
      taskId: 't',
      url: '',
      newTab: false,
    },
  ],
])('%s', (_what, frame, message) => {
  expect(readServerMessage(frame)).toEqual(message);
});

// The text "none" is no record, so `event` becomes an empty one.
test('the server parses device messages with the same tolerance', () => {
  expect(readDeviceMessage('{"type":"progress","taskId":"t","event":"none"}')).toEqual({ type: 'progress', taskId: 't', event: {} });
});
