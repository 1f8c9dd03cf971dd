import type { EmploymentStatus } from '../../common/api/hr/employees';
import { beijingDay } from './beijingDay';

// A tea company with shops, an online business and a small second team. One line per person: name, position, department, level, then any
// special attributes.
const staff = `
林晓 总经理 总经办 M5 account=owner
周远 运营总监 营销中心 M4 account=admin
沈若溪 总经理助理 总经办 P5 account
许文博 产品研发经理 产品研发部 M3 account
顾清扬 茶饮研发工程师 产品研发部 P5 account
蒋一诺 茶饮研发工程师 产品研发部 P4
韩东升 供应链总监 供应链中心 M4 account
陆建明 采购经理 采购部 M3 account
吴小满 采购专员 采购部 P4
邓志强 仓储主管 仓储物流部 M2 account
何大勇 仓库管理员 仓储物流部 P3
罗春燕 仓库管理员 仓储物流部 P3
魏晨 品控主管 品控部 M2 account
唐心怡 电商运营经理 电商运营部 M3 account
陈思雨 电商运营专员 电商运营部 P4 account
方佳宁 直播运营 电商运营部 P4 account
郭子航 投放专员 电商运营部 P4 new
叶知秋 品牌设计师 品牌设计部 P5 account
宋雨桐 平面设计师 品牌设计部 P4 account
马小军 门店管理经理 门店管理部 M3 account
黄丽娟 西湖店店长 门店管理部 M1 account
梁宇 滨江店店长 门店管理部 M1 account
曾晓梅 客服主管 客户服务部 M2 account
彭丽 客服专员 客户服务部 P3 new
丁文静 人力资源经理 人力资源部 M3 account=admin
潘晓彤 人事专员 人力资源部 P4 account
谢慧敏 财务经理 财务部 M3 account
袁梦 会计 财务部 P4 account
高翔 法务经理 法务部 M3 account
程立 信息技术主管 信息技术部 M2 account
杜可欣 电商运营实习生 电商运营部 P1 intern
冯子墨 研发实习生 产品研发部 P1 intern
汪海 顾问 - P6
田野 采购专员 采购部 P4 resigned account=disabled
苏敏 客服专员 客户服务部 P3 resigned`;

// Department, parent department, and its responsibility.
const organisation = `
总经办 - 经营决策、重大合同与对外合作
产品研发部 总经办 新品研发、配方管理与口味测试
供应链中心 - 采购、仓储与品质的统一管理
采购部 供应链中心 茶叶、包材与设备采购，供应商管理
仓储物流部 供应链中心 入库、出库、盘点与配送
品控部 供应链中心 原料与成品检验，质量追溯
营销中心 - 品牌、线上与门店的销售目标
电商运营部 营销中心 天猫、抖音店铺运营与直播
品牌设计部 营销中心 包装、海报与门店视觉
门店管理部 营销中心 直营门店的开业、排班与巡店
客户服务部 营销中心 售前咨询、售后处理与会员维护
职能中心 - 人力、财务、法务与信息化支持
人力资源部 职能中心 招聘、考勤、薪资与员工关系
财务部 职能中心 记账、报税、应收应付与预算
法务部 职能中心 合同审核、知识产权与诉讼
信息技术部 职能中心 办公系统、设备与数据安全`;

const words = (text: string) =>
  text
    .trim()
    .split('\n')
    .map(line => line.split(' '));

export const departmentSeeds = words(organisation).map(([name, parent, duty], index) => ({
  id: `dept-${index + 1}`,
  name,
  parent: parent === '-' ? undefined : parent,
  duty,
}));

/** The owner founded the company; interns and new employees joined about three months ago. */
function hireDateOf(number: number, marks: string[]): string {
  if (marks.includes('account=owner')) return '2016-05-18';
  if (marks.includes('intern') || marks.includes('new')) return beijingDay(Date.now() - 95 * 86_400_000);
  return `${2019 + (number % 7)}-${String((number % 12) + 1).padStart(2, '0')}-01`;
}

export const staffSeeds = words(staff).map(([name, position, department, level, ...marks], index) => {
  const account = marks.find(mark => mark.startsWith('account'));
  const employmentStatus: EmploymentStatus = marks.includes('intern') ? 'intern' : marks.includes('resigned') ? 'resigned' : 'active';
  return {
    number: index + 1,
    name,
    position,
    department: department === '-' ? undefined : department,
    level,
    employmentStatus,
    hiredAt: hireDateOf(index + 1, marks),
    /** Most employees also have an account in the team; a few are only in the archive. */
    account: account && { mark: account.split('=')[1] },
  };
});

/** Somebody outside the company who uses the product alone. */
export const personalSeed = { userId: 'user-personal', teamId: 'team-personal', name: '顾念', phone: '13700000001' };

/** The firms that appear in more than one application: in contracts, orders and the books. */
export const tradePartners = {
  teaGrower: '杭州梅家坞茶叶专业合作社',
  packagingMaker: '苏州锦礼包装制品有限公司',
  carrier: '浙江顺捷冷链物流有限公司',
  landlord: '杭州湖滨商业管理有限公司',
  hotel: '西子大酒店',
  supermarket: '万家福连锁超市',
};

export const teamSeeds = [
  { id: 'team-qinglan', name: '杭州青岚茶业有限公司' },
  { id: 'team-studio', name: '青岚茶文化工作室' },
];
