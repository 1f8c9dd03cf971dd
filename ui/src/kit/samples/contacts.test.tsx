/*
 * Drives the contacts page in a real browser from pasting two pictures to seeing two stored
 * contacts. The in-memory service returns one complete card and one without a name, so the test
 * passes through a missing name and a refused name before saving succeeds.
 */
import { expect, test } from 'vitest';
import { authApi } from '../../api';
import { page, render, userEvent } from '../../testing/render';
import { ContactsPage } from './contacts/ContactsPage';

/** A small picture, as a screenshot tool would paste it. */
async function card(name: string): Promise<File> {
  const canvas = new OffscreenCanvas(40, 24);
  canvas.getContext('2d')!.fillText(name, 2, 12);
  return new File([await canvas.convertToBlob()], name, { type: 'image/png' });
}

test('cards are uploaded, read, corrected and stored, each once', async () => {
  // The contacts are in memory, but the pictures go through uploadFileByCredential, so the test
  // signs in first.
  await authApi.login({ account: '13800000002', password: 'qiwu2026' });
  await page.viewport(1280, 800);
  render(<ContactsPage />);
  await page.getByRole('button', { name: '上传名片' }).click();
  const clipboardData = new DataTransfer();
  for (const name of ['名片1.png', '名片2.png']) clipboardData.items.add(await card(name));
  // Bubbling lets the paste reach listeners above the body as well.
  document.body.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  await page.getByRole('button', { name: '开始识别' }).click();

  const dialog = page.getByRole('dialog');
  await expect.element(dialog.getByText('第 2 张名片的姓名看不清')).toBeVisible();
  // Two drafts are offered, but the second has an empty name, so this press ends in the required
  // message.
  await dialog.getByRole('button', { name: '确认保存 2 条' }).click();
  await expect.element(dialog.getByText('请填写姓名')).toBeVisible();
  await dialog.getByRole('textbox', { name: '姓名' }).fill('王小明');
  await dialog.getByRole('button', { name: '确认保存' }).click();
  // The service refuses exactly this name, and the dialog must stay open for a correction.
  await expect.element(dialog.getByText('“王小明”已经在通讯录里')).toBeVisible();
  await dialog.getByRole('textbox', { name: '姓名' }).fill('王小民');
  await userEvent.keyboard('{Tab}');
  await dialog.getByRole('button', { name: '确认保存' }).click();
  await expect.element(dialog).not.toBeInTheDocument();
  await expect.element(page.getByRole('cell', { name: '欧阳明月' })).toBeVisible();
  await expect.element(page.getByRole('cell', { name: '王小民' })).toBeVisible();
  // The complete card must not be stored again by the repeated presses.
  expect(page.getByRole('cell', { name: '欧阳明月' }).elements()).toHaveLength(1);
});
