import { type Caller, company } from '../../company';
import { teamSeeds } from '../../companySeed';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { approvalDesk } from './desk';
import { submitSample } from './samples';

// Days ago, template, applicant, sum or duration, what happened to it (+ approved, - rejected, < withdrawn, . nothing), reason.
const requests = `
41 expense 陆建明 3860 ++ 赴安吉茶园验收春茶的差旅费用
35 overtime 方佳宁 6 + 大促期间晚间直播加场
29 leave 顾清扬 2 + 感冒发烧，在家休息
24 expense 唐心怡 12800 +++ 天猫旗舰店达人合作的招待与样品费用
20 general 叶知秋 1 + 申请将新版包装样品寄送给经销商
16 expense 郭子航 980 - 投放素材拍摄的打车费用
12 overtime 陈思雨 4 + 周末处理店铺活动订单
9 leave 宋雨桐 1 < 身体不适，需要就医
6 materials 黄丽娟 2400 + 西湖店手提袋和试饮杯库存不足
4 materials 梁宇 1650 + 滨江店新品上市需要补充物料
2 expense 魏晨 6420 + 第三方农残检测的送检费用
1 leave 陈思雨 1 . 牙科复诊`;

const actions = { '+': 'approve', '-': 'reject', '<': 'withdraw' } as const;
const comments = { approve: '同意', reject: '缺少发票，请补充后重新提交', withdraw: '' };
const hourMs = 3_600_000;

/** Tells who is calling. The first call also plays the seeded requests through their flows, which books the balances they touch. */
export function approvalDoor(kit: ServerKit) {
  const people = company(kit);
  const seed = () => void kit.records.list('approval-seeded', () => playRequests(kit));
  const seeded = (caller: Caller) => {
    if (caller.team.id === teamSeeds[0].id) seed();
    return caller;
  };
  return {
    seed,
    caller: (call: Pick<Call, 'token'>) => seeded(people.caller(call)),
    manager: (call: Pick<Call, 'token'>) => seeded(people.manager(call)),
  };
}
export type ApprovalDoor = ReturnType<typeof approvalDoor>;

function playRequests(kit: ServerKit): string[] {
  return requests
    .trim()
    .split('\n')
    .flatMap(line => {
      try {
        return [playRequest(kit, line)];
      } catch (error) {
        // Somebody has changed the template or the employee before the first look at the records; the other requests still play.
        if (error instanceof Refusal) return [];
        throw error;
      }
    });
}

function playRequest(kit: ServerKit, line: string): string {
  const [daysAgo, template, name, size, history, reason] = line.split(' ');
  const employee = company(kit).employees.find(entry => entry.realName === name);
  if (!employee) throw new Refusal(404, '员工不存在');
  const at = (hours: number) => new Date(Date.now() - (Number(daysAgo) * 24 - hours) * hourMs).toISOString();
  const sizes = { amount: Number(size), duration: Number(size) };
  const sample = {
    templateId: `template-${template}`,
    employee,
    reason,
    leaveTypeId: 'leave-sick_leave',
    withFiles: template === 'expense',
  };
  const { id } = submitSample(kit, { ...sample, ...sizes, at: at(0) });
  for (const [index, mark] of [...history.replace('.', '')].entries()) {
    const action = actions[mark as keyof typeof actions];
    approvalDesk(kit).act(teamSeeds[0], id, action, comments[action], at(index + 1.3));
  }
  return id;
}
