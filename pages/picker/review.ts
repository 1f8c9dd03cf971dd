/*
 * Builds the question shown when a picked element has duplicates. The analysis decides the
 * wording, the summary and the buttons, and each button or batch press is passed on to one of the
 * caller's callbacks. Nothing is resolved here: the dialog only reports what the user chose.
 */
import type { AuxiliaryRecommendation, PickAnalysis } from '../../common/browser/elementPicker';
import { compactText, type PartialLocator } from '../locator';
import type { Layers } from '../overlay/layers';
import { duplicatesFound, duplicatesLeft, keepDuplicates, pickAuxiliary, type ReviewQuestion, showReview } from '../overlay/reviewDialog';

const REVIEW_HOST_ID = '__qiwu_element_picker_review__';
const relationTexts: Record<string, string> = { sameColumn: '与目标在同一列', sameRow: '与目标在同一行' };

const descriptions = {
  found: {
    recommended: '页面里有多个相同目标，直接执行可能操作错对象。系统已优先从同一行、同一列中找到一条辅助信息，你可以直接采用。',
    alone: '页面里有多个相同目标，直接执行可能操作错对象。你可以继续在当前网页选择同一行、同一列或附近的文字作为辅助信息。',
  },
  resolving: {
    recommended: '刚才选择的辅助信息还不能确定唯一目标。系统又找到一条可用信息，你可以采用推荐或继续手动选择。',
    alone: '刚才选择的辅助信息还不能确定唯一目标。请继续选择同一行、同一列或附近的稳定文字，也可以忽略重复并继续使用。',
  },
};

/**
 * Takes the first name that is not empty after compacting, so visible text wins over the ARIA
 * label, and the title comes last before the generic fallback.
 */
function auxiliaryName({ text, ariaLabel, labelText, placeholder, title }: PartialLocator): string {
  const names = [text, ariaLabel, labelText, placeholder, title].map(name => compactText(name, 60));
  return names.find(name => name) ?? '页面辅助元素';
}

function summaryOf(recommendation: AuxiliaryRecommendation | undefined): ReviewQuestion['summary'] {
  if (!recommendation) {
    return [
      '自动分析结果',
      '未找到稳定的辅助元素',
      '已排除姓名、编号、金额、日期、手机号、文件名等动态业务内容。你可以手动选择固定字段标签，或按页面顺序批量处理。',
    ];
  }
  const { locator, reason, relation, remainingMatchCount } = recommendation;
  // Any relation other than the same row or column is described as being nearby.
  const place = relationTexts[relation] ?? '位于目标附近';
  const line = `${reason || '稳定的附近文字'}；${place}；采用后预计剩余 ${Math.max(0, remainingMatchCount)} 个候选`;
  return ['推荐辅助信息', auxiliaryName(locator), line];
}

interface Choices {
  /** Keeps the duplicates and identifies the target by its position among them. */
  onKeep(position: number, count: number): void;
  onPick(): void;
  onAccept(recommendation: AuxiliaryRecommendation): void;
  onBatch(): void;
}

/** Asks which of several identical elements is meant. */
export function showDuplicates(layers: Layers, analysis: PickAnalysis, { onKeep, onPick, onAccept, onBatch }: Choices) {
  const { auxiliaryResolution, suggestedAuxiliary, listIteration } = analysis;
  // The question makes sense only for two or more elements, so a lower count is raised to 2.
  const count = Math.max(2, analysis.matchCount);
  // Positions start at 1 and stay within the count: with 3 matches, index 5 becomes 3, and a
  // missing index becomes 1.
  const position = Math.min(count, Math.max(1, analysis.selectedMatchIndex ?? 1));
  // Two independent conditions select the text: whether an auxiliary element has already been
  // tried, and whether there is one to recommend now.
  const description = descriptions[auxiliaryResolution ? 'resolving' : 'found'][suggestedAuxiliary ? 'recommended' : 'alone'];
  return showReview(layers, {
    id: REVIEW_HOST_ID,
    question: {
      ...(auxiliaryResolution ? duplicatesLeft(count) : duplicatesFound(count, position)),
      description,
      summary: summaryOf(suggestedAuxiliary),
    },
    batch: listIteration && { count, onPress: onBatch },
    buttons: [
      { label: keepDuplicates, onPress: () => onKeep(position, count) },
      { label: pickAuxiliary, onPress: onPick, look: suggestedAuxiliary ? 'outlined' : 'main', isFocused: !suggestedAuxiliary },
      ...(suggestedAuxiliary
        ? [{ label: '采用推荐', onPress: () => onAccept(suggestedAuxiliary), look: 'main' as const, isFocused: true }]
        : []),
    ],
  });
}
