/*
 * Checks that the seeded data of separate areas tells one story: partners, payables and balances
 * in the books must match the suppliers, customers, purchase orders and stores they stem from. A
 * second test reads and changes finance data as the members responsible. Changing a seed in one
 * area therefore usually means changing its counterpart.
 */
import { expect, test } from 'vitest';
import { storesTable } from '../../common/api/stores';
import { masterDataTable, procurementTable } from '../../common/api/supplyChain';
import { sumOf } from '../../common/decimal';
import { openServer } from '../../tests/support/server';

test('the books agree with the supply chain and the stores', async () => {
  const owner = (await openServer()).signedIn('林晓');
  const partners = (await owner.bookkeeping.getOptions()).data.partners.map(partner => partner.name);
  const { listSupplyChainRecords } = owner.client(masterDataTable);
  for (const [resource, field] of [
    ['suppliers', 'supplierName'],
    ['customers', 'customerName'],
  ] as const)
    for (const record of (await listSupplyChainRecords(resource)).items) expect(partners).toContain(Reflect.get(record, field));

  const payables = (await owner.finance.listAccruals({ direction: 'payable' })).data;
  const orders = (await owner.client(procurementTable).listPurchaseOrders()).items;
  const delivered = orders.filter(order => ['RECEIVED', 'PART_PAID'].includes(order.status));
  // Fixes the number of orders, so that the loop below can't pass by having nothing to check.
  expect(delivered).toHaveLength(2);
  for (const { supplierName, totalAmount, paidAmount } of delivered)
    expect(payables).toContainEqual(
      expect.objectContaining({ sellerName: supplierName, amount: Number(totalAmount), settledAmount: Number(paidAmount) }),
    );

  const stores = (await owner.client(storesTable).listStores()).items;
  const floats = stores.flatMap(store => store.finance.balanceRequirements).filter(balance => balance.code === 'float');
  const { accounts } = (await owner.bookkeeping.getAccountBalanceReport()).data;
  // The floats of all stores are added up as decimals and must equal the balance of this single
  // account.
  expect(accounts.find(account => account.accountName === '门店备用金')?.balance).toBe(Number(sumOf(floats, float => float.balanceAmount)));
});

test('the heads of finance and legal affairs can use their applications, and a seeded settlement can be reversed', async () => {
  const server = await openServer();
  expect((await server.signedIn('高翔').enterprise.listLegalContracts()).data).not.toHaveLength(0);

  const { finance } = server.signedIn('谢慧敏');
  const [settled] = (await finance.listAccruals({ settleStatus: 'settled' })).data;
  const [settlement] = (await finance.listAccrualSettlements(settled.id)).data;
  await finance.deleteSettlement(settlement.id);
  // Once its settlement is deleted, the accrual must be pending again with nothing settled and its
  // other fields unchanged. This needs a seed whose first settlement covers the whole settled
  // amount.
  expect((await finance.listAccruals({ settleStatus: 'pending' })).data).toContainEqual({ ...settled, settledAmount: 0 });
});
