/*
 * Chooses the notice for a reply from its metadata. A connection being recovered is checked before
 * the status, since the stored status may still say failed while the reply is being picked up
 * again. Replies with other statuses get no notice.
 */
import { normalizeReplyStatus } from '../../../../../common/assistantReply';

export interface StatusNotice {
  kind: 'recovering' | 'failed' | 'continued' | 'loop_limit' | 'stopped';
  title: string;
  detail: string;
  /** The notice offers to continue. */
  actionable: boolean;
}

/**
 * This text says nothing beyond the title, so it is replaced by the default detail.
 */
const placeholderDetail = '回复失败';
const defaultDetail = '本次回复未能完成，请稍后重试';

/** The notice shown under a reply that did not finish normally. */
export function replyStatusNotice(
  metadata: Record<string, unknown> = {},
  { isLatest = false, detail = '' }: { isLatest?: boolean; detail?: string } = {},
): StatusNotice | undefined {
  const notice = (kind: StatusNotice['kind'], title: string, text = '') => ({ kind, title, detail: text, actionable: false });
  if (metadata.connectionState === 'recovering') return notice('recovering', '正在恢复连接', '网络波动，正在接回本次回复');
  switch (normalizeReplyStatus(metadata.replyStatus ?? metadata.executionStatus)) {
    case 'error': {
      if (metadata.failureCode === 'code_task_stalled') return notice('failed', '本次执行失败，请重试');
      // A blank error message falls through to the detail passed by the caller.
      const reason = String(metadata.errorMessage ?? '').trim() || detail.trim();
      return notice('failed', '回复出错了', reason && reason !== placeholderDetail ? reason : defaultDetail);
    }
    case 'loop_limit': {
      if (metadata.continued === true) return notice('continued', '已继续执行', '已从这里继续处理');
      // A missing value becomes NaN and fails the check below, as 0 does, so no step count is
      // claimed.
      const turns = Number(metadata.maxTurns);
      const question =
        Number.isFinite(turns) && turns > 0 ? `已达最大步数（${turns} 步），任务尚未完成，是否继续？` : '本次任务执行较久，是否继续？';
      // Only the latest reply offers to continue; an older one shows the question without buttons.
      return { ...notice('loop_limit', '需要继续执行', question), actionable: isLatest };
    }
    case 'aborted':
      return notice('stopped', '已暂停');
    default:
      return undefined;
  }
}
