/*
 * Drives the rendered wallet page through adding a card and withdrawing the balance, with the
 * withdrawal's response lost on purpose. The card has to be saved first, because without one 全部提现
 * leads to the card form.
 */
import { expect, test } from 'vitest';
import { walletApi } from '../../api/wallet';
import { loseAnswer, mayBeSaved, maybeOnlyOnce, sendAnyway } from '../../testing/network';
import { button, page, pick, see } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import { WalletPage } from './WalletPage';

test('a card is added, and the balance is withdrawn to it once although the response was lost', async () => {
  await renderSignedIn(<WalletPage />);
  await see('¥3,130.00');
  await button('银行卡').click();
  await button('添加银行卡').click();
  await pick('银行卡类型', '个人储蓄卡');
  await pick('开户银行', '中国工商银行');
  // The spaces around the card number are deliberate: trimming has to remove them before the
  // number is checked.
  for (const [name, text] of Object.entries({ 开户名: '林晓', 开户支行: '滨江支行', 银行卡号: ' 6222021234560042 ' }))
    await page.getByRole('textbox', { name }).fill(text);
  await button('保存').click();
  await see('中国工商银行（尾号 0042）');

  await button('全部提现').click();
  loseAnswer(walletApi, 'withdrawAll');
  await button('确认提现').click();
  await see(mayBeSaved);
  await button('确认提现').click();
  await sendAnyway();
  await see(maybeOnlyOnce);
  await expect.element(button('全部提现')).toBeDisabled();
  await button('提现记录').click();
  // The account balance is ¥3,130.00, but the withdrawal covers just the withdrawable ¥2,680.00.
  await expect.element(page.getByRole('row', { name: '处理中' })).toHaveTextContent(/0042.*¥2,680.00/);
});
