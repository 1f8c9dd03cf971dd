/*
 * Lets the assistant write a file through the real user interface, then looks for it on disk. The
 * server sees the application as a device, which has to be online before the request is typed. The
 * file is searched for in the application's data folder.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { deviceHub } from '../standins/server/areas/device/hub';
import { launchApp } from './support/app';
import { openServer } from './support/server';
import { signIn } from './support/signIn';

test('a person asks the assistant to write a file on this computer, and finds it there', async () => {
  // The interface is served from build/ui, so it must have been built before this test runs.
  const server = await openServer({ ui: join(import.meta.dirname, '../build/ui') });
  const hub = deviceHub(server.kit);
  await using app = await launchApp({ env: { QIWU_API_DEV: server.origin, QIWU_APP_DEV_URL: `${server.origin}/` } });
  await expect.poll(app.output, { timeout: 100_000 }).toContain('界面已就绪');
  const { page } = await app.page('栖梧');
  await signIn(page, server.people.accounts.find(account => account.displayName === '袁梦')!);
  await expect.poll(() => hub.devices.some(device => hub.isOnline(device.id))).toBe(true);

  await page.getByRole('textbox', { name: /问梧宝/ }).fill('在电脑上写一个文件 notes.txt，内容是“桂花乌龙”');
  await page.keyboard.press('Enter');
  // Opens the summary of the rounds, so that the step inside it can be seen.
  await page.getByText(/共执行 \d+ 轮/).click();
  await page.getByText('写入文件').waitFor();
  await page.getByRole('log').getByText('文件“notes.txt”已经写好。').waitFor();
  // The search fails if the running application removes a folder meanwhile.
  const written = () => readdirSync(app.data, { recursive: true, encoding: 'utf8' }).filter(path => path.endsWith('notes.txt'));
  await expect.poll(() => written().map(path => readFileSync(join(app.data, path), 'utf8'))).toEqual(['桂花乌龙']);
});
