/*
 * Holds the starting data for the application catalogue, the marketplace and the platform's
 * capabilities. Compact rows are mapped to objects with named fields, so the position of a value
 * in its row matters. The tables refer to each other by key: built-in applications use the keys of
 * platformCategories, while the marketplace listings use those of marketplaceCategories.
 */
import type { ApiCapabilityGroup, CatalogCustomApplication } from '../../../../common/api/apps';
import type { DeveloperMarketplaceCategory } from '../../../../common/api/developer';
import { teamSeeds } from '../../companySeed';

/**
 * Taken by position: reordering the team seeds would give the two listings that use these names
 * other developers.
 */
const [company, studio] = teamSeeds;

/**
 * The team catalogue puts code applications into 'own' and installed shared ones into
 * 'third-party' by these literal keys. Renaming either key here would leave those applications
 * without a matching category.
 */
export const platformCategories = [
  { categoryKey: 'office', name: '协同办公', sortOrder: 50 },
  { categoryKey: 'business', name: '经营管理', sortOrder: 40 },
  { categoryKey: 'creation', name: 'AI 创作', sortOrder: 30 },
  { categoryKey: 'own', name: '自建应用', sortOrder: 20 },
  { categoryKey: 'third-party', name: '第三方应用', sortOrder: 10 },
];

// Key, name, category, icon, description; in their default order.
export const builtInApplications = [
  ['task-collaboration', '任务协作', 'office', 'checklist', '分派任务、跟进进展，沉淀每一份交付物'],
  ['approval-management', '审批管理', 'office', 'approval', '请假、报销与自定义审批，流程一目了然'],
  ['human-resources', '人事管理', 'office', 'badge', '员工档案、招聘、考勤、绩效与薪资'],
  ['enterprise-management', '企业管理', 'office', 'business', '企业主体、证照与品牌资料集中归档'],
  ['finance', '财务管理', 'business', 'payments', '一句话记账，凭证、往来与报表随时可查'],
  ['supply-chain', '供应链', 'business', 'local-shipping', '商品、采购、库存与供应商协同'],
  ['store-management', '门店管理', 'business', 'storefront', '查看各店铺的状态，核对余额是否充足'],
  ['asset-management', '资产管理', 'business', 'inventory', '拍照入库，资产领用与归还有据可查'],
  ['legal-compliance', '法务合规', 'business', 'gavel', '合同审查与台账、知识产权和诉讼管理'],
  ['image-generation', 'AI 生图', 'creation', 'palette', '用文字或参考图生成海报、商品图和插画'],
  ['video-generation', 'AI 视频', 'creation', 'movie', '用文字或图片生成短视频素材'],
].map(([appKey, name, categoryKey, iconKey, description], index) => ({
  appKey,
  name,
  categoryKey,
  iconKey,
  description,
  sortOrder: 200 - index * 10,
}));

/**
 * Has no id of its own; the team catalogue adds one when it seeds the record. The entry page is a
 * path that the catalogue turns into a hosted address.
 */
export const customApplicationSeed: CatalogCustomApplication = {
  name: '门店知识库',
  description: '冲泡标准、陈列规范与常见问答',
  iconUrl: '',
  entryPage: '/hosted/site',
  categoryKey: 'own',
  sortOrder: 0,
  enabled: true,
  ssoProvider: '',
  ssoClientId: '',
  hideSiteNav: false,
  hideRules: [],
  visibilityMode: 'all',
  visibleDepartmentIds: [],
  visibleUserIds: [],
};

/**
 * A separate set from platformCategories: 'office' and 'third-party' occur in both, but with
 * different names. No seeded listing uses the disabled category.
 */
export const marketplaceCategories: DeveloperMarketplaceCategory[] = [
  { key: 'third-party', name: '综合应用', status: 'enabled' },
  { key: 'retail', name: '门店零售', status: 'enabled' },
  { key: 'marketing', name: '营销增长', status: 'enabled' },
  { key: 'office', name: '办公效率', status: 'enabled' },
  { key: 'games', name: '休闲游戏', status: 'disabled' },
];

// Id, name, category, developer, description.
export const listingSeeds = [
  ['tea-table', '茶席设计助手', 'marketing', studio.name, '按季节、茶品和场地生成茶席方案与物料清单'],
  ['member-club', '会员俱乐部', 'retail', '杭州云杉科技有限公司', '积分、储值与生日关怀，让老客常回来'],
  ['shift-planner', '智能排班', 'retail', '杭州云杉科技有限公司', '按客流预测排班，员工自助换班'],
  ['review-insight', '评价洞察', 'marketing', '上海观澜数据有限公司', '汇总各平台顾客评价，找出最该改进的三件事'],
  ['live-script', '直播脚本工坊', 'marketing', '上海观澜数据有限公司', '输入商品卖点，生成整场直播脚本和话术'],
  ['meeting-notes', '会议纪要', 'office', '栖梧官方服务中心', '录音转写，自动整理结论与待办'],
  ['visitor-desk', '访客登记', 'office', '栖梧官方服务中心', '扫码登记来访，被访人即时收到通知'],
  ['shelf-life', '效期管家', 'retail', '苏州知鲜信息技术有限公司', '临期原料提前预警，减少门店损耗'],
  ['survey', '问卷调研', 'marketing', '陈默', '几分钟做好问卷，回收结果自动成图'],
  ['room-booking', '会议室预订', 'office', '陈默', '查看空闲时段，一键预订会议室'],
  ['training-camp', '培训考试', 'office', '南京勤学教育科技有限公司', '新员工课程、随堂测验与学习档案'],
  ['origin-trace', '产地溯源', 'third-party', company.name, '一物一码，从茶园到茶杯全程可查'],
  ['parcel-watch', '物流跟踪', 'third-party', '宁波快帆网络有限公司', '订单物流集中查看，异常件自动提醒'],
  ['quote-maker', '报价单助手', 'third-party', '宁波快帆网络有限公司', '按客户和数量生成报价单，历史价格随手可查'],
].map(([id, name, categoryKey, developerName, description]) => ({ id, name, categoryKey, developerName, description }));

/**
 * Expands short rows into a capability group. The classification and the egress policy are both
 * plain strings, so the type checker accepts them in the wrong order. A row without a fourth value
 * isn't billable, and every capability built here gets version v1.
 */
const group = (
  id: string,
  name: string,
  description: string,
  [dataClassification, egressPolicy]: [string, string],
  specs: [id: string, name: string, description: string, isBillable?: boolean][],
): ApiCapabilityGroup => ({
  id,
  name,
  description,
  scope: 'platform',
  dataClassification,
  egressPolicy,
  specs: specs.map(([id, name, description, isBillable = false]) => ({ id, name, description, version: 'v1', isBillable })),
});

/**
 * Group ids and capability ids are separate: 'notices' and 'files' each name both a group and the
 * capability inside it.
 */
export const capabilityGroups = [
  group(
    'ai',
    'AI 能力',
    '在应用中调用平台的文本、图片和识别模型',
    ['public', 'allowed'],
    [
      ['ai-text', '文本生成', '对话、改写与摘要', true],
      ['ai-image', '图片生成', '按描述生成图片', true],
      ['ai-reading', '票据识别', '识别发票、名片和证照', true],
    ],
  ),
  group(
    'organisation',
    '组织与成员',
    '读取使用者所在团队的成员和部门',
    ['enterprise', 'review'],
    [
      ['members', '成员信息', '成员的姓名、头像与角色'],
      ['departments', '部门架构', '部门层级与负责人'],
    ],
  ),
  group('notices', '消息通知', '向团队成员的桌面端发送通知', ['enterprise', 'allowed'], [['notices', '应用通知', '发送可点开应用的通知']]),
  group('files', '文件存储', '保存应用产生的图片和文件', ['enterprise', 'review'], [['files', '文件上传', '取得上传凭证与访问地址']]),
  group('finance', '财务数据', '读取团队的账目与往来', ['confidential', 'restricted'], [['finance-books', '账目查询', '按期间查询收支']]),
];
