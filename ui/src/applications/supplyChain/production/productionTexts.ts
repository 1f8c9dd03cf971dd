/*
 * Maps the production codes to their Chinese labels and, for statuses, chip tones, so that lists,
 * chips and select options share one wording.
 */
import { codeTable } from '../../../kit';

/** The statuses of orders, exceptions and inspections. */
export const productionStatuses = codeTable({
  DRAFT: ['草稿', 'warning'],
  RELEASED: ['已下达', 'warning'],
  IN_PROGRESS: ['生产中', 'info'],
  PART_COMPLETED: ['部分完工', 'warning'],
  COMPLETED: ['已完工', 'success'],
  CLOSED: ['已关闭', 'success'],
  CANCELLED: ['已取消'],
  PROCESSING: ['处理中', 'info'],
  FAILED: ['失败', 'danger'],
  OPEN: ['待处理', 'warning'],
  RESOLVED: ['已解决', 'success'],
  IGNORED: ['已忽略'],
  QUALIFIED: ['合格', 'success'],
  PENDING_INSPECTION: ['待检', 'warning'],
  PARTIAL: ['部分合格', 'warning'],
  UNQUALIFIED: ['不合格', 'danger'],
});

/**
 * Options come out in the order the codes are passed, so each caller picks both the subset and its
 * sequence.
 */
export const productionChoices = (...codes: string[]) => codes.map(value => ({ value, label: productionStatuses.label(value) }));

export const exceptionTypes = codeTable({
  MATERIAL_SHORTAGE: ['生产缺料'],
  MATERIAL_VARIANCE: ['用料偏差'],
  COMPLETION_VARIANCE: ['完工差异'],
});
/**
 * Movement codes have labels but no tones.
 */
export const movementTypes = codeTable({ ISSUE: ['领料'], RETURN: ['退料'], SCRAP: ['损耗'], COMPLETE: ['完工入库'] });
