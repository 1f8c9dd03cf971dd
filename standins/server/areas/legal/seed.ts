import type { LegalContract, LegalIntellectualProperty, LegalLitigation } from '../../../../common/api/legal';
import { beijingDay } from '../../beijingDay';
import { teamSeeds, tradePartners } from '../../companySeed';
import type { ServerKit } from '../../kit';
import { makeDocx, storeFile } from '../../storage';

const day = (fromToday: number) => beijingDay(Date.now() + fromToday * 86_400_000);
const owner = { version: 1, ownerUserId: 'user-29', ownerName: '高翔' };

export function seedContracts(kit: ServerKit, archiveSubjectId: string): LegalContract[] {
  const rows: [
    name: string,
    type: string,
    party: string,
    amount: number | null,
    status: string,
    signed: number | null,
    expires: number | null,
  ][] = [
    ['明前龙井年度采购合同', '采购', tradePartners.teaGrower, 860000, 'PERFORMING', -210, 155],
    ['西湖店房屋租赁合同', '租赁', tradePartners.landlord, 432000, 'PERFORMING', -345, 18],
    ['天猫旗舰店代运营服务合同', '服务', '上海云帆网络科技有限公司', 180000, 'SIGNING', null, 365],
    ['茶叶礼盒包装采购合同', '采购', tradePartners.packagingMaker, 265000, 'PERFORMING', -90, 25],
    ['冷链配送服务合同', '服务', tradePartners.carrier, 96000, 'REVIEWING', null, 365],
    ['滨江店装修工程合同', '工程', '杭州筑雅装饰工程有限公司', 318000, 'ARCHIVED', -500, -120],
    ['品牌联名合作协议', '合作', '杭州南山文创有限公司', null, 'DRAFT', null, null],
    ['茶饮设备维保合同', '服务', '宁波恒泰餐饮设备有限公司', 36000, 'PERFORMING', -400, -6],
    ['直播基地场地使用协议', '租赁', '杭州九堡文创园运营有限公司', 72000, 'TERMINATED', -280, -30],
    ['员工体检服务协议', '服务', '浙江康宁健康体检中心', 28800, 'PERFORMING', -40, 325],
  ];
  const files = rows.map(([name, , party], index) =>
    storeFile(kit, `${name}.docx`, index === 0 ? sampleContract() : makeDocx([name, `甲方：${teamSeeds[0].name}`, `乙方：${party}`])),
  );
  return rows.map(([contractName, contractType, counterparty, amount, status, signed, expires], index) => ({
    ...owner,
    id: `contract-${index + 1}`,
    archiveSubjectId,
    archiveSubjectName: '',
    contractName,
    contractNo: `QL-HT-2026-${String(index + 1).padStart(3, '0')}`,
    contractType,
    counterparty,
    amount,
    currency: 'CNY',
    status,
    signedAt: signed === null ? null : day(signed),
    effectiveAt: signed === null ? null : day(signed + 1),
    expiresAt: expires === null ? null : day(expires),
    fileUrl: files[index].url,
    fileName: files[index].name,
    archiveFileUrl: '',
    archiveFileName: '',
    attachments: [{ ...files[index], isImage: false }],
    description: index === 1 ? '到期前 30 天需书面提出续租。' : '',
  }));
}

export function seedProperties(archiveSubjectId: string, entityName: string): LegalIntellectualProperty[] {
  const rows: [type: string, name: string, categories: string, number: string, status: string, expires: number | null][] = [
    ['TRADEMARK', '青岚', '第30类 咖啡茶糖，第35类 广告销售', '52108841', '有效', 3152],
    ['TRADEMARK', '茶小满', '第30类 咖啡茶糖', '61330297', '审查中', null],
    ['TRADEMARK', '山野茶事', '第30类 咖啡茶糖，第43类 餐饮住宿', '58820016', '有效', 3232],
    ['PATENT', '一种冷泡茶萃取装置', '实用新型', 'ZL202320118876.5', '有效', 2932],
    ['PATENT', '茶叶低温干燥方法', '发明', '202410552031.9', '申请中', null],
    ['SOFTWARE', '青岚门店点单系统 V2.0', '应用软件', '2025SR0417783', '有效', null],
    ['WORK', '青岚十二时辰插画', '美术作品', '国作登字-2025-F-00213345', '有效', null],
  ];
  return rows.map(([propertyType, name, categories, number, legalStatus, expires], index) => ({
    ...owner,
    id: `property-${index + 1}`,
    archiveSubjectId,
    propertyType,
    name,
    entityName,
    categories,
    applicationNo: legalStatus === '有效' ? '' : number,
    registrationNo: legalStatus === '有效' ? number : '',
    legalStatus,
    status: 'ACTIVE',
    applicationDate: day(-900 + index * 60),
    registrationDate: legalStatus === '有效' ? day(-500 + index * 40) : null,
    expiresAt: expires === null ? null : day(expires),
    agency: '杭州知行知识产权代理有限公司',
    attachments: [],
    details: propertyType === 'TRADEMARK' ? { usageGoods: '茶；茶饮料；代用茶' } : {},
    description: '',
  }));
}

export function seedLitigations(archiveSubjectId: string): LegalLitigation[] {
  const rows: [number: string, plaintiff: string, defendant: string, status: string, progress: string, amount: number][] = [
    ['(2026)浙0106民初1024号', '杭州青岚茶业有限公司', '杭州山野茶叶商行', '审理中', '已完成证据交换，等待第二次开庭', 150000],
    ['(2026)浙0106民初332号', '杭州筑雅装饰工程有限公司', '杭州青岚茶业有限公司', '处理中', '收到起诉状，正在准备答辩', 31800],
    ['(2025)浙0106执2210号', '杭州青岚茶业有限公司', '上海叶上贸易有限公司', '执行中', '已冻结对方账户，执行到位 4.2 万元', 86000],
  ];
  return rows.map(([caseNumber, plaintiff, defendant, status, latestProgress, amount], index) => ({
    ...owner,
    id: `case-${index + 1}`,
    archiveSubjectId,
    archiveSubjectName: '',
    caseNumber,
    caseTitle: `${plaintiff}与${defendant}纠纷（${caseNumber}）`,
    caseType: index === 0 ? '商标侵权' : '合同纠纷',
    ourRole: index === 1 ? '被告' : '原告',
    courtName: '杭州市西湖区人民法院',
    counterparty: defendant,
    status,
    amount,
    openedAt: day(-120 + index * 30),
    nextActionAt: day(14 + index * 10),
    attachments: [],
    details: {
      plaintiff,
      defendant,
      latestProgress,
      collectionStatus: index === 2 ? '已回款 42000 元' : '',
      attorney: '浙江明理律师事务所 陈律师',
      attorneyFeeStatus: '已支付首期 1 万元',
    },
    description: latestProgress,
    followups: [
      { id: `followup-${index}-2`, content: latestProgress, createdByName: '高翔', followedAt: `${day(-6)}T02:30:00.000Z` },
      { id: `followup-${index}-1`, content: '委托律师并提交立案材料', createdByName: '高翔', followedAt: `${day(-60)}T08:00:00.000Z` },
    ],
  }));
}

/** A contract with a few gaps, for trying the AI reading and review. */
const sampleContract = () =>
  makeDocx([
    '明前龙井年度采购合同',
    '合同编号：QL-HT-2026-001',
    '甲方（采购方）：杭州青岚茶业有限公司',
    '乙方（供货方）：杭州梅家坞茶叶专业合作社',
    '一、乙方向甲方供应明前特级龙井 430 千克，合同金额：860000 元。',
    '二、甲方收到货物和发票后 30 日内支付货款。',
    '三、乙方保证茶叶产自西湖产区，并附检验报告。',
    '四、本合同自签订之日起生效，有效期至 2027 年 5 月 31 日。',
    '五、任何一方逾期履行，每日按未履行部分的 0.05% 支付违约金。',
    '六、因本合同发生的争议，由甲方所在地人民法院管辖。',
  ]);
