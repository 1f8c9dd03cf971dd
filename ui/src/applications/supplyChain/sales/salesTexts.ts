/*
 * Maps the status codes of sales orders, shipments, returns and stock reservations to Chinese
 * labels and optional tones, and says which steps an order offers in its present status. The
 * labels of `offeredSteps` name what can be done, while `actionOutcomes` words what has been done.
 */
import type { FulfillmentMode, SalesOrderAction } from '../../../api/supplyChain';
import { codeTable } from '../../../kit';

export const salesStatuses = codeTable({
  DRAFT: ['草稿'],
  CONFIRMED: ['已确认', 'info'],
  ALLOCATED: ['已分配', 'warning'],
  PART_SHIPPED: ['部分发货', 'warning'],
  SHIPPED: ['已发货', 'success'],
  CLOSED: ['已关闭'],
  CANCELLED: ['已取消', 'danger'],
});
/**
 * A code without a label reads 未知, so the chip does not come out blank.
 */
export const salesStatusChip = (status: string) => ({ label: salesStatuses.label(status) || '未知', tone: salesStatuses.tone(status) });

/** The statuses of shipments and returns. */
export const documentStatuses = codeTable({ PROCESSING: ['处理中'], COMPLETED: ['已完成', 'success'], FAILED: ['失败', 'danger'] });
export const reservationStatuses = codeTable({ ACTIVE: ['锁定中', 'warning'], CONSUMED: ['已用完'], RELEASED: ['已释放'] });

export const fulfillmentModes = codeTable<FulfillmentMode>({
  STANDARD: ['普通商品'],
  ASSEMBLED: ['组合SKU库存'],
  KIT: ['按BOM子件扣减'],
  VIRTUAL: ['虚拟履约'],
});

export const actionOutcomes: Record<SalesOrderAction, string> = {
  confirm: '订单已确认',
  allocate: '库存已分配',
  close: '订单已关闭',
  cancel: '订单已取消',
};

/**
 * Shipping is no `SalesOrderAction`, so it needs no text in `actionOutcomes`.
 */
export type OrderStep = SalesOrderAction | 'ship';
type Offer = [label: string, step: OrderStep];

/**
 * One array serves both ALLOCATED and PART_SHIPPED, so an edit here changes both.
 */
const whileShipping: Offer[] = [
  ['取消剩余', 'cancel'],
  ['发货', 'ship'],
  ['关闭订单', 'close'],
];

/** What can be done with an order of each status. */
export const offeredSteps: Partial<Record<string, Offer[]>> = {
  DRAFT: [
    ['取消订单', 'cancel'],
    ['确认订单', 'confirm'],
  ],
  CONFIRMED: [
    ['取消订单', 'cancel'],
    ['分配库存', 'allocate'],
    ['关闭订单', 'close'],
  ],
  ALLOCATED: whileShipping,
  PART_SHIPPED: whileShipping,
  SHIPPED: [['关闭订单', 'close']],
};

/**
 * Cuts '2024-05-01T08:00' to '2024-05-01'; a missing or empty date gives a dash.
 */
export const dayText = (date: string | undefined): string => date?.slice(0, 10) || '—';
