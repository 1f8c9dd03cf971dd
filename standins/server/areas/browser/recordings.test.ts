/*
 * Saves one small recording through a signed-in client and checks the skill that comes back, then
 * sends broken variants and checks how each is refused.
 */
import { expect, test } from 'vitest';
import type { Recording } from '../../../../common/recording';
import { openServer } from '../../../../tests/support/server';

const recording: Recording = {
  version: 2,
  site: { name: '茶铺', origin: 'https://tea.example', startUrl: 'https://tea.example/' },
  intent: '下单',
  recordedAt: '',
  durationMs: 1,
  viewport: { w: 1200, h: 800 },
  steps: [{ type: 'navigate', ts: 0, url: 'https://tea.example/', title: '茶铺' }],
  outcome: null,
};
/**
 * Matches a rejected call by the status and code in the error's `answer`; the message is left out,
 * so rewording it breaks no test.
 */
const refusal = (status: number, code: string) => expect.objectContaining({ answer: expect.objectContaining({ status, code }) });

test('a recording is kept as a skill, as a record or as its text; invalid input is rejected', async () => {
  const server = await openServer();
  const { browserAgent } = server.signedIn('林晓');
  const { recordingKey, skill } = await browserAgent.saveBrowserRecording({ content: recording });
  expect(recordingKey).toBeTruthy();
  expect(skill).toMatchObject({ name: '下单', siteOrigin: 'https://tea.example', isCreator: true, memberName: '林晓' });
  expect(JSON.parse(skill.spec).steps).toMatchObject([{ action: 'navigate', url: 'https://tea.example/' }]);
  // The same intent asks for the same name again, so the second save gets the first free number,
  // 2. The content is sent as text here, which must work like the object.
  expect((await browserAgent.saveBrowserRecording({ content: JSON.stringify(recording) })).skill.name).toBe('下单 2');

  await expect(browserAgent.saveBrowserRecording({ content: '{' })).rejects.toEqual(refusal(400, 'INVALID_RECORDING'));
  // Version and `steps` array are valid, so this passes the format check and reaches the separate
  // one for an empty recording.
  await expect(browserAgent.saveBrowserRecording({ content: { ...recording, steps: [] } })).rejects.toEqual(
    refusal(400, 'EMPTY_RECORDING'),
  );
  // One character over the limit. The text isn't JSON either, so a 413 shows that the length is
  // checked before parsing.
  await expect(browserAgent.saveBrowserRecording({ content: 'x'.repeat(400_001) })).rejects.toEqual(refusal(413, 'RECORDING_TOO_LARGE'));
  await expect(server.as().browserAgent.saveBrowserRecording({ content: recording })).rejects.toEqual(refusal(401, 'UNAUTHORIZED'));
});
