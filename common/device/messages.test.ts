import { expect, test } from 'vitest';
import { readDeviceMessage, readServerMessage } from './messages';

test.each([
  ['no JSON', '{"type":', undefined],
  ['no message', '["ping"]', undefined],
  ['an unknown type', '{"type":"reboot"}', undefined],
  ['a name that every object has', '{"type":"constructor"}', undefined],
  ['a stop of something that is no task, which must not stop the running one', '{"type":"stop","taskId":5}', { type: 'stop', taskId: '5' }],
  [
    'fields of the wrong kind, and one too many',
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

test('the server parses device messages with the same tolerance', () => {
  expect(readDeviceMessage('{"type":"progress","taskId":"t","event":"none"}')).toEqual({ type: 'progress', taskId: 't', event: {} });
});
