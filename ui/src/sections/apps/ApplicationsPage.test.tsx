import { expect, test } from 'vitest';
import { authApi, setAuthToken } from '../../api';
import { AppRootContext, type AppRootValue } from '../../host/root';
import { page, render } from '../../testing/render';
import ApplicationsPage from './ApplicationsPage';

test('applications open from the list and by request', async () => {
  await page.viewport(1280, 800);
  setAuthToken('development-sign-in');
  const session = await authApi.getMe();
  const asking = (appKey: string, version: number) => (
    <AppRootContext value={{ session, applicationRequest: { appKey, taskId: '', applicationUrl: '', version } } as AppRootValue}>
      <ApplicationsPage />
    </AppRootContext>
  );
  const { rerender } = render(asking('', 0));
  await page.getByRole('button', { name: '法务合规' }).click();
  await expect.element(page.getByRole('navigation', { name: '法务合规功能' })).toBeVisible();
  await page.getByRole('button', { name: '全部应用' }).click();
  rerender(asking('legal-compliance', 1));
  await expect.element(page.getByRole('main', { name: '合同台账' })).toBeVisible();
  rerender(asking('unknown', 2));
  await expect.element(page.getByText('该应用的桌面端正在接入中')).toBeVisible();
});
