import '../../testing/desktop';

import { expect, test } from 'vitest';
import { desktop } from '../../testing/desktop';
import { later, page, render } from '../../testing/render';
import { signOut } from './accountChange';

test('signing out shows that running work is being stopped, until it has', async () => {
  desktop.answer({ runningWork: () => ['AI 编程任务'] });
  render(null);
  const stopped = later();
  const signedOut = signOut(() => stopped.promise);
  await page.getByRole('button', { name: '停止并退出' }).click();
  await expect.element(page.getByRole('button', { name: '正在停止…' })).toBeDisabled();
  stopped.resolve();
  await signedOut;
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
});
