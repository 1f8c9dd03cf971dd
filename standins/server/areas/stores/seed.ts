/*
 * Defines how a shop is stored and builds the starting shops from a compact table. Each tuple
 * holds four fixed fields followed by any number of balances, which storeSeeds expands into named
 * fields with labels looked up by code.
 */
import type { StoreRecord, StoreStatus } from '../../../../common/api/stores';

export interface StoredStore extends Omit<StoreRecord, 'finance'> {
  currencyCode: string;
  /** Without `fen` the platform has not reported the balance. */
  balances: { code: string; label: string; fen?: number; requiredFen: number }[];
}

const labels = { deposit: '店铺保证金', promotion: '推广账户', float: '门店备用金' };
/**
 * The order is code, amount held, amount required. An undefined amount stands for a balance not
 * yet reported, which differs from 0.
 */
type Balance = [code: keyof typeof labels, fen: number | undefined, requiredFen: number];

const shops: [name: string, platform: string, status: StoreStatus, currency: string, ...balances: Balance[]][] = [
  ['青岚茶叶旗舰店', '天猫', 'open', 'CNY', ['deposit', 5_000_000, 5_000_000], ['promotion', 128_640, 300_000]],
  ['茶小满官方店', '抖音', 'open', 'CNY', ['deposit', 2_000_000, 2_000_000], ['promotion', 864_020, 200_000]],
  ['青岚西湖店', '线下门店', 'open', 'CNY', ['float', 1_199_400, 500_000]],
  ['青岚滨江店', '线下门店', 'open', 'CNY', ['float', 320_000, 500_000]],
  ['青岚海外店', '跨境电商', 'paused', 'USD', ['deposit', 150_000, 100_000], ['promotion', undefined, 20_000]],
];

/**
 * Each call builds new objects. Ids come from the position, so the first shop is store-1 and
 * reordering the table gives shops other ids.
 */
export const storeSeeds = (): StoredStore[] =>
  shops.map(([storeName, platformName, storeStatus, currencyCode, ...balances], index) => ({
    id: `store-${index + 1}`,
    storeName,
    platformName,
    storeStatus,
    currencyCode,
    avatarUrl: '',
    balances: balances.map(([code, fen, requiredFen]) => ({ code, label: labels[code], fen, requiredFen })),
  }));
