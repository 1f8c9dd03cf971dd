import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Qiwu } from '../common/bridge';
import { device } from '../standins/server/areas/device';
import { deviceHub } from '../standins/server/areas/device/hub';
import { tools } from '../standins/server/areas/tools';
import { launchApp, signInPageOf } from './support/app';
import { openServer } from './support/server';

declare const qiwu: Qiwu;

test('a skill uploaded in the window is available to the next run, which sees the screen, and is unavailable after its removal', async () => {
  const server = await openServer({ areas: [device, tools] });
  const hub = deviceHub(server.kit);
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin } });
  const page = await signInPageOf(app);
  const { people } = server;
  await page.evaluate(token => qiwu.syncAuth(token), people.signIn(people.accounts[0].id, people.teams[0].id).token);
  const [{ id }] = hub.devices;
  // The hub's tasks go to this device, so it must have connected first.
  await expect.poll(() => hub.isOnline(id)).toBe(true);

  const isDeployed = () => existsSync(join(app.data, 'home/.zaru/skills/weekly/SKILL.md'));
  const run = () => hub.ask(id, { type: 'execute', task: '看看屏幕', conversationId: 'c' });
  const seen = { success: true, answer: expect.stringContaining('截图成功') };
  const upload = () => qiwu.skills.upload({ name: 'Weekly', description: '写周报', content: '# 周报', assistants: ['desktop'] });
  // The same upload is tried twice; only the code mode changes between the refusal and the
  // success.
  await expect(page.evaluate(upload)).rejects.toThrow('自行上传技能需要开通全功能 AI 编程');
  await page.evaluate(() => qiwu.skills.setCodeMode('full'));
  await page.evaluate(upload);
  expect(await run()).toMatchObject(seen);
  expect(isDeployed()).toBe(true);

  expect(await page.evaluate(() => qiwu.skills.remove({ kind: 'skill', name: 'weekly' }))).toEqual({ removed: true });
  expect(isDeployed()).toBe(false);
  // A run could deploy the skill again, so its file must be absent both before and after this one.
  expect(await run()).toMatchObject(seen);
  expect(isDeployed()).toBe(false);
});
