/*
 * Runs a withdrawal against a real server, from the refused attempts of another user to the
 * balances left afterwards. The order matters: the first successful withdrawal empties the balance
 * that the later checks look at.
 */
import { expect, test } from 'vitest';
import { RequestKey } from '../../../../common/api/requestKey';
import { walletTable } from '../../../../common/api/wallet';
import { openServer } from '../../../../tests/support/server';

test('only the settled balance is withdrawn, once, and only by its owner', async () => {
  const server = await openServer();
  const [owner, member] = ['林晓', '陈思雨'].map(name => server.signedIn(name).client(walletTable));
  const [{ id: card }] = (await owner.getWalletBankAccounts()).accounts;
  await expect(member.withdrawAll(card)).rejects.toThrow('银行卡不存在');
  await expect(member.deleteBankAccount(card)).rejects.toThrow('银行卡不存在');

  // Differs from the seeded card in its branch, yet has the same bank, holder and last four
  // digits.
  const sameCard = {
    accountType: 'personal',
    supportedBankId: 'cmb',
    accountHolder: '林晓',
    bankBranch: '滨江支行',
    cardNumber: '6225880000006688',
  };
  await expect(owner.createBankAccount(sameCard)).rejects.toThrow('该银行卡已添加');

  const key = new RequestKey('key');
  // Two requests with one key stand for a repeated click: both get the same withdrawal, and the
  // money leaves once.
  const [first, repeated] = await Promise.all([owner.withdrawAll(card, key), owner.withdrawAll(card, key)]);
  expect(first.withdrawal).toMatchObject({ amountCents: 268_000, status: 'processing' });
  expect(repeated).toEqual(first);
  await expect(owner.withdrawAll(card, new RequestKey('another key'))).rejects.toThrow('暂无可提现余额');
  expect(await owner.getWallet()).toEqual({ wallet: { withdrawableCents: 0, pendingCents: 45_000 } });
  // Income includes the pending 45,000; withdrawn is the seeded 120,000 plus the 268,000 from
  // above.
  expect((await owner.getWalletSummary()).summary).toEqual({ totalIncomeCents: 433_000, totalWithdrawnCents: 388_000 });
});
