/*
 * Renders the page as a signed-in admin and opens applications in both ways it offers: by a click
 * in the list and by a place request.
 */
import { expect, test } from 'vitest';
import { page } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import ApplicationsPage from './ApplicationsPage';

test('applications open from the list and by request', async () => {
  const { open } = await renderSignedIn(<ApplicationsPage />, { as: 'admin' });
  await page.getByRole('button', { name: '法务合规' }).click();
  await expect.element(page.getByRole('navigation', { name: '法务合规功能' })).toBeVisible();
  await page.getByRole('button', { name: '全部应用' }).click();
  open({ section: 'apps', appKey: 'legal-compliance' });
  await expect.element(page.getByRole('heading', { name: '合同台账' })).toBeVisible();
  // A key without a built-in application still leaves the list and shows a notice in its place.
  open({ section: 'apps', appKey: 'unknown' });
  await expect.element(page.getByText('该应用的桌面端正在接入中')).toBeVisible();
});
