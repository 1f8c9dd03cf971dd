/*
 * Defines the onboarding steps, where each one can be done, and how the team's data proves it
 * done. `placeOf` and `checkOnboardingTasks` both read the same `GuideSetting`: the menus a member
 * may open and the data source that may supply records in place of the app's own. The check asks
 * one small question per step and reduces the answers to the keys of the done steps. It stores
 * nothing, so deleting the data behind a step makes that step open again.
 */
import { enterpriseApi } from '../../../api';
import { type SupplyChainDataSource, type SupplyChainMenuKey, supplyChainApi } from '../../../api/supplyChain';
import { dataSourceSupplies } from '../dataSource';

type StepKey = 'brand' | 'group' | 'item' | 'warehouse' | 'movement' | 'inventory';

/**
 * `key` links a step to its question in `checkOnboardingTasks`, and `target` is the menu that is
 * opened for it and that the member must have.
 */
export interface OnboardingStep {
  key: StepKey;
  title: string;
  description: string;
  purpose: string;
  instructions: string[];
  completeWhen: string;
  action: string;
  target: SupplyChainMenuKey;
}

/**
 * The order is the order of work, and the hook relies on it: the first step that isn't done is the
 * current one, and a replay counts through the array by index.
 */
export const supplyChainOnboardingSteps: OnboardingStep[] = [
  {
    key: 'brand',
    title: '维护品牌',
    description: '创建至少 1 个品牌，后续商品都归到品牌下。',
    purpose: '品牌是商品的第一层归属，会用于商品筛选、图片展示和按品牌查看库存。',
    instructions: ['点击“新建品牌”', '填写“品牌名称”；有 Logo 可以一并上传', '保持状态为“启用”，点击“保存”'],
    completeWhen: '品牌列表中出现刚刚保存的品牌。',
    action: '去维护品牌',
    target: 'brands',
  },
  {
    key: 'group',
    title: '维护商品分组',
    description: '按品牌建立商品分组，方便归类和查看库存。',
    purpose: '商品分组把同一品牌下的商品归成一类，创建编码和查看库存时可以更快筛选。',
    instructions: ['点击“新建商品分组”', '选择“所属品牌”，填写“商品分组名称”', '按需上传分组图片，然后点击底部保存按钮'],
    completeWhen: '商品分组列表出现新分组，并且所属品牌正确。',
    action: '去添加分组',
    target: 'groups',
  },
  {
    key: 'item',
    title: '添加商品编码',
    description: '为商品分组添加可出入库的具体商品编码。',
    purpose: '商品编码是库存收发的最小单位；同一个商品的不同规格，应分别使用不同编码。',
    instructions: ['点击“创建编码”', '选择品牌和商品分组，填写“商品名称”', '确认自动生成的编码，按需填写单价或保质期，然后保存'],
    completeWhen: '商品编码列表出现新记录，且能看到对应品牌和商品分组。',
    action: '去添加编码',
    target: 'items',
  },
  {
    key: 'warehouse',
    title: '添加仓库',
    description: '建立至少 1 个仓库，用来记录货放在哪里。',
    purpose: '仓库决定每笔库存放在哪里；以后可以分别查看各仓库存量并追踪收发记录。',
    instructions: ['点击“新建仓库”', '填写“仓库编码”和“仓库名称”', '地址和备注可选，确认后点击保存'],
    completeWhen: '仓库列表中出现新仓库，状态为“启用”。',
    action: '去添加仓库',
    target: 'warehouses',
  },
  {
    key: 'movement',
    title: '完成首笔入库',
    description: '选择商品编码和仓库，登记并完成一笔入库。',
    purpose: '入库会真正增加库存，并留下商品、数量、仓库和日期的可追溯记录。',
    instructions: [
      '确认选中“入库”',
      '选择商品并填写数量；按需填写单价、生产日期和保质期',
      '选择入库日期和仓库，确认无误后点击“确认并提交”',
    ],
    completeWhen: '“出入库明细”中出现状态为“已记账”的入库记录。',
    action: '去记入库',
    target: 'movements',
  },
  {
    key: 'inventory',
    title: '查看库存与效期',
    description: '查看刚入库商品的库存数量、货值和效期状态。',
    purpose: '这一步用来确认入库已经正确计入库存；后续也可以在这里查看各仓存量、库存货值和临期预警。',
    instructions: [
      '进入“库存与效期”后保持“按编码”查看',
      '在列表中找到刚入库的商品，必要时可用品牌、分组或仓库筛选',
      '核对库存数量和货值；如果填了效期信息，再确认效期状态',
    ],
    completeWhen: '已进入“库存与效期”，且列表中能看到库存数据。',
    action: '去看库存与效期',
    target: 'inventory-overview',
  },
];

export interface GuideSetting {
  availableMenuKeys: string[];
  todoSource?: SupplyChainDataSource;
}

/** Where a step is done: in its module, on the collaboration platform, or nowhere if the member lacks the menu. */
export function placeOf({ target }: OnboardingStep, { availableMenuKeys, todoSource }: GuideSetting): 'module' | 'platform' | 'closed' {
  // The platform is tested before the menus, so a member without the menu is still sent to the
  // platform when the data is maintained there. For warehouses an enabled source is enough; for
  // movements the source must supply them.
  if ((target === 'warehouses' && todoSource?.enabled) || (target === 'movements' && dataSourceSupplies(todoSource, target)))
    return 'platform';
  return availableMenuKeys.includes(target) ? 'module' : 'closed';
}

export interface TaskCheck {
  done: StepKey[];
  /** Some of the checks failed. */
  failed: boolean;
}

/** Progress is not stored: each task is done when the team's data shows it. */
export async function checkOnboardingTasks({ availableMenuKeys, todoSource }: GuideSetting, inventoryViewed: boolean): Promise<TaskCheck> {
  const api = supplyChainApi;
  // Only `total` is read from the answers, so a page with a single record is enough.
  const first = { page: 1, pageSize: 1 };
  const sees = (key: SupplyChainMenuKey) => availableMenuKeys.includes(key);
  const supplied = (resource: string) => dataSourceSupplies(todoSource, resource);
  // The query narrows the app's own records only; the data source is asked for the bare resource.
  const records = (resource: 'groups' | 'items', query = {}) =>
    supplied(resource) ? api.listDataSourceRecords(resource, first) : api.listSupplyChainRecords(resource, { ...first, ...query });
  // The brand list comes without a total, so its length is put into the shape that the other
  // answers have.
  const brands = () =>
    supplied('brands')
      ? api.listDataSourceRecords('brands', first)
      : enterpriseApi.listBrands().then(({ brands }) => ({ total: brands.length }));
  // Both functions of each pair are called with the same arguments below, so the choice of the
  // source is made just once.
  const movements = supplied('movements') ? api.listDataSourceMovements : api.listStockMovementDocuments;
  const balances = supplied('inventory') ? api.queryDataSourceInventoryBalances : api.queryInventoryBalances;

  // A false stands for a question that isn't asked: without the menu, `&&` stops before the
  // request is sent. The other requests all start here and run side by side. The balances are
  // asked for only once the user has opened the inventory through the guide.
  const questions: Record<StepKey, false | Promise<{ total: number }>> = {
    brand: sees('brands') && brands(),
    group: sees('groups') && records('groups', { objectType: 'ITEM' }),
    item: sees('items') && records('items'),
    warehouse: sees('warehouses') && !todoSource?.enabled && api.listSupplyChainRecords('warehouses', first),
    movement: (sees('movements') || sees('movement-records')) && movements({ ...first, direction: 'IN', status: 'COMPLETED' }),
    inventory: sees('inventory-overview') && inventoryViewed && balances({ ...first, dimension: 'item' }),
  };
  // One failed request must not cost the answers of the others, so all are awaited. A plain false
  // counts as fulfilled and is dropped by the filter below, not reported as a failure.
  const answers = await Promise.allSettled(Object.values(questions));
  // `Object.keys` and `Object.values` share one order, so the index leads from a key to its
  // answer.
  const found = (Object.keys(questions) as StepKey[]).filter((_, index) => {
    const answer = answers[index];
    return answer.status === 'fulfilled' && answer.value && answer.value.total > 0;
  });
  // Stock alone doesn't finish the last step: with a balance total of 12 but no completed receipt,
  // 'inventory' is taken out again. A rejected request leaves its step open and sets `failed`.
  return {
    done: found.filter(key => key !== 'inventory' || found.includes('movement')),
    failed: answers.some(answer => answer.status === 'rejected'),
  };
}
