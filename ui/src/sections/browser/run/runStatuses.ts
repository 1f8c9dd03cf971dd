/*
 * Gives a run's status the label and colours it is shown with; a status that isn't in the table
 * still gets a look.
 */
import type { RunStatus } from '../../../../../common/browser/executionWindow';
import { successTone } from '../../../kit';

interface RunStatusLook {
  label: string;
  foreground: string;
  background: string;
  dot: string;
}
const amber = { foreground: '#92400E', background: '#FFFBEB', dot: '#F59E0B' };

/**
 * Typed by `RunStatus`, so a status added there doesn't compile until it has a look here.
 */
const runStatusLabels: Record<RunStatus, RunStatusLook> = {
  preparing: { label: '准备中', foreground: '#1D4ED8', background: '#EFF6FF', dot: '#3B82F6' },
  running: { label: '进行中', foreground: '#C2410C', background: '#FFF7ED', dot: '#F56616' },
  pausing: { label: '即将暂停', ...amber },
  paused: { label: '已暂停', ...amber },
  stopping: { label: '停止中', ...amber },
  success: { label: '成功', foreground: successTone.main, background: successTone.light, dot: successTone.main },
  failed: { label: '失败', foreground: '#B91C1C', background: '#FEF2F2', dot: '#EF4444' },
  partial: { label: '部分完成', ...amber },
  stopped: { label: '已停止', foreground: '#475569', background: '#F1F5F9', dot: '#94A3B8' },
  needs_confirmation: { label: '待确认', ...amber },
};

/**
 * `Object.hasOwn` keeps inherited names such as `toString` from counting as statuses. An unknown
 * status shows its own text in the grey of `stopped`; an empty one shows 未知.
 */
export const runStatusLook = (status: string): RunStatusLook =>
  Object.hasOwn(runStatusLabels, status) ? runStatusLabels[status as RunStatus] : { ...runStatusLabels.stopped, label: status || '未知' };
