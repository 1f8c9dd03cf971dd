/*
 * Runs the feedback feature through its rendered components, from the entry row or the whole
 * settings page. The first test follows one feedback from refused files to the stored record, the
 * second a request to show a particular feedback.
 */
import { expect, test } from 'vitest';
import { feedbackApi } from '../../../api';
import { choose, picture } from '../../../testing/files';
import { loseAnswer } from '../../../testing/network';
import { button, page } from '../../../testing/render';
import { renderSignedIn } from '../../../testing/signedIn';
import SettingsPage from '../SettingsPage';
import { FeedbackEntry } from './FeedbackEntry';

test('a feedback keeps six valid pictures and is stored once although a response was lost', async () => {
  await renderSignedIn(<FeedbackEntry />);
  await page.getByRole('button', { name: /意见反馈/ }).click();
  const description = page.getByRole('textbox', { name: '反馈描述' });
  // Trimmed, this is 4 characters, one too few, so the button below stays disabled although all
  // six pictures are ready.
  await description.fill(' 导出失败 ');
  // The GIF is refused for its type; of the seven pictures six fit, and the last adds the limit
  // message.
  choose(new File(['gif'], '动图.gif', { type: 'image/gif' }), ...Array.from({ length: 7 }, () => picture()));
  await button('上传图片').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('仅支持 PNG、JPG、WebP 图片；最多添加 6 张图片');
  await expect.element(page.getByText('已上传').nth(5)).toBeVisible();
  await expect.element(button('提交反馈')).toBeDisabled();

  await description.fill('导出失败了');
  // The content is unchanged between the two submits, so both carry the same eventId and one
  // article results.
  loseAnswer(feedbackApi, 'create');
  await button('提交反馈').click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('提交失败，内容已保留，请重试');
  await button('提交反馈').click();
  await expect.element(page.getByText('已显示全部反馈')).toBeVisible();
  await expect.element(page.getByRole('article').getByAltText('反馈截图，点击放大').nth(5)).toBeVisible();
  expect(page.getByRole('article').elements()).toHaveLength(1);
  expect(sessionStorage.getItem('qiwu-feedback-draft')).toBe('');
});

test('a notice about a feedback opens the records with only that one', async () => {
  // The id matches nothing, so an empty list shows that the search was applied.
  const at = { section: 'settings', page: 'about', feedback: '没有这样的反馈' } as const;
  await renderSignedIn(<SettingsPage />, { at });
  await expect.element(page.getByText(/还没有反馈记录/)).toBeVisible();
  await expect.element(button('查看全部记录')).toBeVisible();
  expect(sessionStorage.getItem('qiwu-feedback-focus')).toBeNull();
});
