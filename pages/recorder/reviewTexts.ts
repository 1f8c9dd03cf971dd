/*
 * Words the question put to the user about duplicates, choosing the text by how far the review has
 * come. A failed auxiliary pick takes precedence, then anchors already added, then the first
 * question about the duplicates.
 */
import type { ItemSelectorHint, LocatorAnchor } from '../../common/locator';
import { duplicatesFound, duplicatesLeft, type ReviewQuestion } from '../overlay/reviewDialog';

/** The user's progress in distinguishing duplicates. */
export interface ReviewState {
  item: ItemSelectorHint;
  anchors: LocatorAnchor[];
  /** How many targets the anchors leave. */
  remainingCount: number;
  /** The last picked element excluded all targets. */
  auxiliaryError: boolean;
}

export function questionOf({ item, anchors, remainingCount, auxiliaryError }: ReviewState): ReviewQuestion {
  // Duplicates mean at least two, so a count of 0 or 1 is shown as 2.
  const count = Math.max(2, item.count);
  if (auxiliaryError) {
    return {
      title: '这个辅助元素无法定位目标',
      position: '系统已重新检查当前页面',
      description: '刚才选择的辅助元素没有匹配到原操作元素，本次选择未保存。请重新选择同一行、同一列或附近的稳定文字。',
      summary: ['辅助元素校验结果', '未保存刚才选择的辅助元素', `此前的辅助信息仍匹配 ${remainingCount || count} 个目标。`],
    };
  }
  if (anchors.length) {
    return {
      ...duplicatesLeft(remainingCount),
      description: '当前辅助信息仍不能确定唯一目标。你可以继续添加辅助元素，或明确忽略重复并继续使用。',
      summary: ['辅助元素校验结果', `已添加 ${anchors.length} 个辅助元素`, `重新校验后仍匹配 ${remainingCount} 个目标。`],
    };
  }
  // The position is shown counting from one: a matchedIndex of 2 becomes 3, and -1 becomes 1.
  return {
    ...duplicatesFound(count, Math.max(1, item.matchedIndex + 1)),
    description: '这个选择会作为当前录制步骤的辅助定位信息。请选择只操作当前项，或对这些元素执行“批量操作”。',
    ...(item.sel && {
      summary: ['已验证的重复范围', item.sel.slice(0, 160), '该范围已在当前页面验证，包含本次选择的元素，可辅助后续定位和批量范围判断。'],
    }),
  };
}
