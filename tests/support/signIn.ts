import type { Page } from 'playwright';
import { developmentPassword } from '../../standins/server/company';

/** Fills in the sign-in form and sends it. */
export async function signIn(page: Page, { phone }: { phone: string }) {
  await page.getByRole('tab', { name: '账号登录' }).click();
  await page.getByLabel('手机号').fill(phone);
  await page.getByLabel('密码').fill(developmentPassword());
  await page.keyboard.press('Enter');
}
