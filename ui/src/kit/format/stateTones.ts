import type { statusTones } from '../layout/tokens';

/** What a state means to the person who reads it, and its colour. A state that is in no line is neutral: 草稿, 停用, 关闭, 取消, 撤销, 忽略, 失效. */
const words: Partial<Record<keyof typeof statusTones, string>> = {
  // done, or as it should be
  success:
    '完成 结案 通过 启用 启用中 有效 生效 正常 成功 合格 解决 结算 核算 发货 收货 付款 完工 入账 到账 在线 在职 充足 解析成功 部署成功',
  // going on by itself
  info: '处理中 执行中 进行中 审核中 审查中 审理中 申请中 上传中 入库中 核算中 生成中 部署中 识别中 生产中',
  // somebody has to act
  warning:
    '待处理 待审批 待审核 待核对 待结算 待筛选 待邀约 待定 待归还 待检 待签署 待开庭 需要认证 部分发货 部分收货 部分付款 部分完工 部分合格',
  // gone wrong, or refused
  danger: '失败 驳回 拒绝 淘汰 不合格 过期 不足 解析失败 部署失败 核算失败 上传失败',
};
const tones = new Map(
  Object.entries(words).flatMap(([tone, list]) => list.split(' ').map(word => [word, tone as keyof typeof statusTones] as const)),
);

/** The colour of a state, by its word: the same everywhere. */
export const toneOfState = (word: string): keyof typeof statusTones => tones.get(word.replace(/^已/, '')) ?? 'neutral';
