import type { Page } from 'playwright';
import { expect } from 'vitest';
import { developmentPassword } from '../../standins/server/company';

/** Fills in the sign-in form and sends it. */
export async function signIn(page: Page, { phone }: { phone: string }) {
  const field = page.getByLabel('手机号');
  // The browser drops what is pressed in a page that hasn't been drawn yet.
  const choose = async () => {
    await page.getByRole('tab', { name: '账号登录' }).click();
    return field.isVisible();
  };
  await expect.poll(choose).toBe(true);
  await field.fill(phone);
  await page.getByLabel('密码').fill(developmentPassword());
  await page.keyboard.press('Enter');
}
