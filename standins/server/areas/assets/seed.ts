/*
 * Holds the sample data that the store turns into a team's first categories, assets, units and
 * return requests. The pieces are joined by asset name: coverSeeds and returnSeeds name entries of
 * assetSeeds, and each assetCategory repeats a name from categorySeeds. Renaming something in one
 * list therefore needs the same change in the others.
 */
import type { AssetType } from '../../../../common/api/assets';

/**
 * Takes the type first, so that the returned function can go straight to map; it reads the name
 * and ignores the index that map also passes.
 */
const category = (assetType: AssetType) => (name: string) => ({ assetType, name });

export const categorySeeds = [
  ...['电子设备', '办公家具', '门店设备', '车辆'].map(category('fixed')),
  ...['手机号', '软件账号', '域名', '平台店铺'].map(category('virtual')),
];

/**
 * holders lists user numbers: [1, 4] becomes user-1 and user-4, who get the first and second unit.
 * There must not be more holders than quantity. value is given to each unit, not split among them.
 */
const asset = (
  assetType: AssetType,
  name: string,
  assetCategory: string,
  quantity: number,
  code: string,
  value: number | null,
  holders: number[] = [],
  remark = '',
) => ({ assetType, name, assetCategory, quantity, code, value, holders: holders.map(number => `user-${number}`), remark });

/** Line drawings in place of photos. */
const drawings = {
  laptop: '<rect x="70" y="90" width="180" height="112" rx="8"/><path d="M46 214h228l-14 18H60z"/>',
  display: '<rect x="50" y="70" width="220" height="132" rx="8"/><path d="M160 202v36M116 238h88"/>',
  machine:
    '<rect x="86" y="60" width="148" height="196" rx="12"/><circle cx="160" cy="112" r="24"/><path d="M140 170h40v40h-40zM110 232h100"/>',
  scratch: '<rect x="70" y="90" width="180" height="112" rx="8"/><path d="M100 180l50-60M112 186l50-60M46 214h228l-14 18H60z"/>',
};
export type Drawing = keyof typeof drawings;
export const drawingOf = (name: Drawing) =>
  Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 320 320" width="640" height="640"><rect width="320" height="320" fill="#EEF2F6"/><g fill="#FFFFFF" stroke="#64748B" stroke-width="6" stroke-linejoin="round">${drawings[name]}</g></svg>`,
  );

/** Cover drawings by asset name. */
export const coverSeeds: Record<string, Drawing> = {
  'MacBook Pro 14 英寸': 'laptop',
  'ThinkPad X1 Carbon': 'laptop',
  '4K 显示器 27 英寸': 'display',
  全自动泡茶机: 'machine',
};
/**
 * holder is a position in the asset's holders, counted from 0, not a user number. The MacBook has
 * [1, 4, 18, 19], so holder 3 is user-19 with the fourth unit.
 */
export const returnSeeds: {
  asset: string;
  holder: number;
  remark: string;
  proofs: Drawing[];
  /** Days since the request. */
  age: number;
  /**
   * When left out, the request stays pending; false is a rejection, so the two must be told apart.
   */
  approved?: boolean;
  reviewRemark?: string;
}[] = [
  { asset: 'ThinkPad X1 Carbon', holder: 0, remark: '换用新电脑，旧机器已清空数据。', proofs: ['laptop'], age: 9, approved: true },
  { asset: '微单相机', holder: 0, remark: '', proofs: [], age: 6, approved: false, reviewRemark: '新品拍摄还要用，请月底再归还' },
  {
    asset: 'MacBook Pro 14 英寸',
    holder: 3,
    remark: '项目结束，归还备用机。\n外壳右上角有一道划痕，使用不受影响。',
    proofs: ['laptop', 'scratch', 'laptop'],
    age: 2,
  },
  { asset: '4K 显示器 27 英寸', holder: 2, remark: '工位调整，不再需要第二块屏幕。', proofs: [], age: 1 },
];

/**
 * The position sets both id and age: the first entry is asset-1, created 36 days ago, and a new
 * entry in the middle shifts all that follow.
 */
export const assetSeeds = [
  asset('fixed', 'MacBook Pro 14 英寸', '电子设备', 8, 'QL-DN-001', 14999, [1, 4, 18, 19], '配保护套与充电器'),
  asset('fixed', 'ThinkPad X1 Carbon', '电子设备', 12, 'QL-DN-002', 9999, [2, 8, 14, 16, 25, 27, 29, 30]),
  asset('fixed', '4K 显示器 27 英寸', '电子设备', 15, 'QL-XS-001', 2199, [18, 19, 5]),
  asset('fixed', '人体工学椅', '办公家具', 30, 'QL-JJ-001', 899),
  asset('fixed', '全自动泡茶机', '门店设备', 6, 'QL-SB-001', 12800, [21, 22], '西湖店 3 台，滨江店 3 台'),
  asset('fixed', '商用制冰机', '门店设备', 2, 'QL-SB-002', 8600),
  asset('fixed', '冷藏配送车', '车辆', 1, '浙A·Q8821', 168000, [10], '每年 9 月年检'),
  asset('fixed', '微单相机', '电子设备', 2, 'QL-XJ-001', 11200, [16]),
  asset('virtual', '客服热线 400-820-6618', '手机号', 1, '', null, [23]),
  asset('virtual', '直播账号绑定手机号', '手机号', 4, '', null, [16, 14]),
  asset('virtual', '设计软件团队版', '软件账号', 5, 'QL-RJ-001', 4380, [18, 19]),
  asset('virtual', 'qinglan.example', '域名', 1, '', 69, [30], '每年 3 月续费'),
  asset('virtual', '青岚茶叶旗舰店（天猫）', '平台店铺', 1, '', null, [14]),
];
