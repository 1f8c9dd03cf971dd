/*
 * Supplies the sample profiles and registry data that the archive starts with. The profiles are
 * used by the subjects' storage, and seedRegistries builds the matching registry for the first
 * seeded team, drawing and storing a picture for each of its licences. Registry is imported as a
 * type only, so the import of this code by the registry module makes no cycle at run time.
 */
import { createCanvas } from '@napi-rs/canvas';
import type { ArchiveProfileFields } from '../../../../common/api/archive';
import { beijingDay } from '../../beijingDay';
import { teamSeeds } from '../../companySeed';
import type { ServerKit } from '../../kit';
import { storeFile } from '../../storage';
import type { Registry } from './registry';

/**
 * The name is left out because the subject takes it from its team.
 */
export const ownProfile: Omit<ArchiveProfileFields, 'name'> = {
  shortName: '青岚茶业',
  unifiedSocialCreditCode: '91330106MA2QL0001X',
  legalRepresentative: '林晓',
  companyType: '有限责任公司（自然人投资或控股）',
  registrationStatus: '存续',
  establishDate: '2016-05-18',
  industry: '精制茶加工',
  registeredCapital: '1000',
  paidInCapital: '800',
  registrationAuthority: '杭州市西湖区市场监督管理局',
  registeredAddress: '浙江省杭州市西湖区龙井路 88 号',
  businessScope: '茶叶制品生产；食品销售；餐饮服务；茶具销售；互联网销售。',
  contactPhone: '0571-88000001',
  contactEmail: 'contact@qinglan.example',
  website: 'www.qinglan.example',
};

/**
 * The name is also used as the investment in the seeded registry, so the graph node and this
 * subject carry the same name.
 */
export const shopsProfile = {
  name: '杭州青岚门店管理有限公司',
  shortName: '青岚门店',
  unifiedSocialCreditCode: '91330108MA2QL0002Y',
  legalRepresentative: '马小军',
  registrationStatus: '存续',
  establishDate: '2020-09-01',
  industry: '餐饮管理',
  registeredCapital: '200',
};

/**
 * Not a pure function: each call stores three new image files. Only the team's own subject gets a
 * registry here; the shops subject receives an empty one from registryOf on first use.
 */
export function seedRegistries(kit: ServerKit): Registry[] {
  const [team] = teamSeeds;
  // Days are counted from the moment of seeding, so one licence has 400 days left and another ran
  // out 20 days ago whenever the data is created.
  const inDays = (days: number) => beijingDay(Date.now() + days * 86_400_000);
  const license = (id: string, name: string, validUntil: string) => {
    const { url, name: imageFileName } = storeFile(kit, `${name}.png`, drawLicense(name, team.name));
    // A licence without an end day is marked long-term.
    return { id, name, imageUrl: url, imageFileName, validUntil, isLongTerm: !validUntil };
  };
  // Amounts follow from the ratio: 60 gives 600 subscribed and 480 paid. The ratios 60, 15 and 25
  // add up to 100, so the totals are 1000 and 800, the same as the capital figures in ownProfile.
  const holder = (id: string, shareholderName: string, shareholderType: string, ownershipRatio: number) => {
    return {
      id,
      shareholderName,
      shareholderType,
      ownershipRatio,
      subscribedCapital: ownershipRatio * 10,
      paidCapital: ownershipRatio * 8,
      remark: '',
    };
  };
  // The id has to match the one archiveSubjects builds for the team's primary subject, or
  // registryOf wouldn't find this entry.
  const own: Registry = {
    id: `subject-${team.id}`,
    externalProfile: {
      taxNumber: ownProfile.unifiedSocialCreditCode,
      englishName: 'Hangzhou Qinglan Tea Co., Ltd.',
      staffNumRange: '少于 50 人',
      socialStaffNum: 33,
      isMicroEnterprise: true,
      city: '杭州市',
      district: '西湖区',
      industryClassification: { category: '制造业', categoryBig: '酒、饮料和精制茶制造业', categorySmall: '精制茶加工' },
      tags: ['存续', '小微企业'],
      providerUpdatedAt: `${inDays(-45)}T02:30:00.000Z`,
    },
    shareholders: [
      holder('holder-1', '林晓', '自然人', 60),
      holder('holder-2', '周远', '自然人', 15),
      holder('holder-3', '杭州茶山投资合伙企业', '合伙企业', 25),
    ],
    personnel: [
      { id: 'person-1', name: '林晓', position: '执行董事兼总经理', isCurrent: true, remark: '' },
      { id: 'person-2', name: '谢慧敏', position: '财务负责人', isCurrent: true, remark: '' },
      { id: 'person-3', name: '汪海', position: '监事', isCurrent: false, remark: '' },
    ],
    investments: [{ name: shopsProfile.name, ownershipRatio: 100 }],
    branches: [],
    licenses: [
      license('license-1', '营业执照', ''),
      license('license-2', '食品经营许可证', inDays(400)),
      license('license-3', '有机产品认证证书', inDays(-20)),
    ],
  };
  return [own];
}

function drawLicense(title: string, holder: string): Buffer {
  const canvas = createCanvas(840, 594);
  const paper = canvas.getContext('2d');
  paper.fillStyle = '#fdfaf2';
  paper.fillRect(0, 0, 840, 594);
  // Sets the fill colour along with the stroke, so the texts below are brown; the background must
  // already be painted by then.
  paper.strokeStyle = paper.fillStyle = '#9a6b1f';
  paper.lineWidth = 6;
  paper.strokeRect(24, 24, 792, 546);
  // With centred text, x = 420 is the middle of the 840 wide canvas.
  paper.textAlign = 'center';
  paper.font = '44px "Noto Sans CJK SC", sans-serif';
  paper.fillText(`${title}（示例）`, 420, 220);
  paper.font = '26px "Noto Sans CJK SC", sans-serif';
  paper.fillText(holder, 420, 330);
  return canvas.toBuffer('image/png');
}
