import { type Caller, company } from '../../company';
import { teamSeeds } from '../../companySeed';
import { type Call, Refusal, type ServerKit } from '../../kit';
import { audienceCheck } from '../apps/audience';
import { workdayTime } from '../hr/seedDays';
import { approvalDesk } from './desk';
import { submitSample } from './samples';

// Working days ago, time, template (with the leave type or option), applicant, sum or duration,
// what happened (+ approved, - rejected, < withdrawn, . nothing), reason.
const requests = `
29 10:12 expense:差旅费 陆建明 3860 ++ 赴安吉茶园洽谈明年订单的差旅费用
25 14:05 overtime 方佳宁 6 + 大促期间晚间直播加场
21 09:08 leave:sick_leave 顾清扬 2 + 感冒发烧，在家休息
17 11:26 expense:招待费 唐心怡 12800 +++ 天猫旗舰店达人合作的招待与样品费用
14 15:40 general 叶知秋 1 + 申请将新版包装样品寄送给经销商
12 13:52 expense:差旅费 郭子航 980 - 投放素材拍摄的打车费用
9 10:31 overtime 陈思雨 4 + 晚间处理店铺活动订单
7 09:17 leave:sick_leave 宋雨桐 1 < 身体不适，需要就医
4 11:03 materials 黄丽娟 2400 + 西湖店手提袋和试饮杯库存不足
3 14:48 materials 梁宇 1650 + 滨江店新品上市需要补充物料
2 10:45 expense:其他 魏晨 6420 + 第三方农残检测的送检费用
1 15:22 leave:sick_leave 陈思雨 1 . 牙科复诊`;

const actions = { '+': 'approve', '-': 'reject', '<': 'withdraw' } as const;
const comments = { approve: '', reject: '缺少发票，请补充后重新提交', withdraw: '' };
const minutesPerDecision = 47;

/**
 * Identifies the caller. The seeded team's first request also runs the seeded requests through their flows, which books the affected
 * balances.
 */
export function approvalAccess(kit: ServerKit) {
  const people = company(kit);
  const reader = audienceCheck(kit, 'approval-management');
  const seed = () => void kit.records.list('approval-seeded', () => playRequests(kit));
  const seeded = (caller: Caller) => {
    if (caller.team.id === teamSeeds[0].id) seed();
    return caller;
  };
  return {
    seed,
    caller: (call: Pick<Call, 'token'>) => seeded(reader(call)),
    manager: (call: Pick<Call, 'token'>) => seeded(people.manager(call)),
  };
}
export type ApprovalAccess = ReturnType<typeof approvalAccess>;

function playRequests(kit: ServerKit): string[] {
  return requests
    .trim()
    .split('\n')
    .flatMap(line => {
      try {
        return [playRequest(kit, line)];
      } catch (error) {
        // The template or the employee was changed before the records were first read; the other requests are still seeded.
        if (error instanceof Refusal) return [];
        throw error;
      }
    });
}

function playRequest(kit: ServerKit, line: string): string {
  const [workdaysAgo, time, form, name, size, history, reason] = line.split(' ');
  const [template, choice] = form.split(':');
  const employee = company(kit).employees.find(entry => entry.realName === name);
  if (!employee) throw new Refusal(404, '员工不存在');
  const submittedAt = Date.parse(workdayTime(Number(workdaysAgo), time));
  const at = (decisions: number) => new Date(submittedAt + decisions * minutesPerDecision * 60_000).toISOString();
  const sizes = { amount: Number(size), duration: Number(size) };
  const sample = {
    templateId: `template-${template}`,
    employee,
    reason,
    leaveTypeId: `leave-${choice}`,
    option: choice,
    withFiles: template === 'expense',
  };
  const { id } = submitSample(kit, { ...sample, ...sizes, at: at(0) });
  for (const [index, mark] of [...history.replace('.', '')].entries()) {
    const action = actions[mark as keyof typeof actions];
    approvalDesk(kit).act(teamSeeds[0], id, action, comments[action], at(index + 1));
  }
  return id;
}
