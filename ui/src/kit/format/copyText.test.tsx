/*
 * Clicks a button that copies a text and then nothing, and checks the results, the focus and the
 * toasts.
 */
import { expect, test, vi } from 'vitest';
import { page, render, until } from '../../testing/render';
import { setToastSink } from '../layout';
import { copyText } from './copyText';

const collectToasts = () => {
  const messages: string[] = [];
  setToastSink((message, level) => messages.push(`${level}: ${message}`));
  return messages;
};

test('a copy restores the focus, and an empty one is reported', async () => {
  const copied = vi.fn();
  render(
    <button type="button" onClick={async () => copied(await copyText('提示词', '提示词已复制'), await copyText(undefined))}>
      复制
    </button>,
  );
  const button = page.getByRole('button', { name: '复制' });
  await expect.element(button).toBeVisible();
  const messages = collectToasts();
  await button.click();
  // The handler awaits both copies before it calls the mock, so one recorded call means that both
  // have ended.
  await until(() => copied.mock.calls.length);
  expect(copied.mock.calls).toEqual([[true, false]]);
  expect(document.activeElement).toBe(button.element());
  // No textarea may remain in the page after copying.
  expect(document.querySelector('textarea')).toBeNull();
  expect(messages).toEqual(['success: 提示词已复制', 'error: 暂无可复制内容']);
});
