import type { AuxiliaryRecommendation } from '../../common/browser/elementPicker';
import type { ElementLocator } from '../../common/locator';
import {
  compactText,
  contentOf,
  controlValue,
  innermost,
  isVisible,
  matchesRelation,
  pickerDialect,
  queryAll,
  relationBetween,
  renderedTextOf,
  semanticCandidates,
  tableRow,
} from '../locator';

// Finds an element near the picked one that distinguishes it from its duplicates even when the page shows other data: a label, a fixed
// action, or something with a stable attribute. Never a name, a number or a date.

const fieldGroup =
  'fieldset, [role="group"], .ant-form-item, .el-form-item, .arco-form-item, .MuiFormControl-root, .form-item, .form-group, .field-group';
const dataCell = 'td, [role="cell"], [role="gridcell"], [role="rowheader"]';
const table = 'table, [role="grid"], [role="table"]';
const labelElement = 'label, legend, th, dt, [role="columnheader"]';
const columnHeader = 'th, [role="columnheader"]';
const labelClass = /(^|[-_])(label|caption)($|[-_])/i;
const control = 'a, button, [role="button"], [role="link"]';
const candidateElement =
  'label,legend,th,dt,[role="columnheader"],td,span,strong,p,a,button,[data-testid],[data-test],[data-cy],[id],[name]';

/** Text that belongs to one record: numbers, amounts, dates, files, addresses, identifiers. */
const volatileText = new RegExp(
  [
    /\d{2}|[¥￥$€£@]|https?:\/\//,
    /\d[年月日时分秒:/.-]\d/,
    /\.(pdf|docx?|xlsx?|csv|zip|png|jpe?g|gif|webp|mp4)\b/,
    /\b([0-9a-f]{8}-)+[0-9a-f-]{8,}\b/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'i',
);
const actionWords = new Set(
  (
    '下载 查看 详情 编辑 删除 提交 确认 取消 保存 领取 打开 关闭 选择 导出 上传 下一页 上一页 更多 搜索 查询 重试 返回 新增 添加 移除 发送 ' +
    '复制 打印 设置 操作 download view edit delete submit confirm cancel save open close select export upload more search retry back add ' +
    'send copy print setting settings'
  ).split(' '),
);

const maxAuxiliaryCandidates = 12;
const maxInScope = 160;
const relationWeight: Record<string, number> = { sameRow: 160, sameColumn: 110 };

/** Where to look, the nearest first. */
function auxiliaryScopes(target: Element): Element[] {
  const parent = target.parentElement;
  const grandparent = parent?.parentElement;
  const scopes = [
    target.closest(fieldGroup),
    target.closest(tableRow),
    parent,
    grandparent,
    grandparent?.parentElement,
    target.closest(table),
  ];
  const { body, documentElement } = target.ownerDocument;
  return [...new Set(scopes)].filter(scope => !!scope && scope !== body && scope !== documentElement) as Element[];
}

/** A stable attribute set by the page's authors, as `name=value`; empty if there is none. */
function stableAuxiliaryAttribute(element: Element): string {
  const find = (names: string[], passing: RegExp) => {
    for (const name of names) {
      const value = compactText(element.getAttribute(name), 100);
      if (value && !passing.test(value)) return `${name}=${value}`;
    }
    return '';
  };
  return find(['data-testid', 'data-test', 'data-cy'], /\{\{|\}\}/) || find(['id', 'name'], /\d{4}|[0-9a-f]{8}|\{\{|\}\}/i);
}

/** Whether an element's text will stay the same when the page shows other data, and why. */
export function auxiliaryTextQuality(element: Element, text: string) {
  const labelLike = !!element.closest(labelElement) || labelClass.test(element.getAttribute('class') ?? '');
  const interactive = element.matches(control);
  const inRecord = !!element.closest(dataCell) || (!!element.closest(tableRow) && !labelLike && !interactive);
  const dynamicBusinessContent = volatileText.test(text) || inRecord;
  const fixedControl = interactive && !dynamicBusinessContent && actionWords.has(text.toLowerCase());
  const attribute = stableAuxiliaryAttribute(element);
  let reason = '动态业务内容，不用于自动定位';
  if (attribute) reason = `稳定页面结构（${attribute}）`;
  else if (labelLike) reason = '固定字段标签';
  else if (fixedControl) reason = '固定操作文案';
  return {
    labelLike,
    dynamicBusinessContent,
    autoEligible: !!attribute || (!dynamicBusinessContent && (labelLike || fixedControl)),
    reason,
    score: (labelLike ? 260 : 0) + (attribute ? 180 : 0) + (fixedControl ? 90 : 0),
  };
}

function locatorWithoutDynamicText(locator: ElementLocator): Partial<ElementLocator> {
  const { text, domText, sampleText, ariaLabel, labelText, placeholder, ...rest } = locator;
  return rest;
}

type Locate = (element: Element) => ElementLocator;
interface Candidate {
  element: Element;
  relation: AuxiliaryRecommendation['relation'];
  quality: ReturnType<typeof auxiliaryTextQuality>;
  score: number;
}

/** The best element for distinguishing a target from its duplicates. `deadline` is a `performance.now()` time. */
export function recommendedAuxiliary(
  target: Element | undefined,
  targets: Element[],
  locate: Locate,
  deadline = Number.POSITIVE_INFINITY,
): AuxiliaryRecommendation | undefined {
  if (!target || targets.length < 2) return undefined;
  const candidates = collectCandidates(target, deadline).sort((one, other) => other.score - one.score);
  const choices: AuxiliaryRecommendation[] = [];
  for (const { element, relation, quality, score } of candidates.slice(0, maxAuxiliaryCandidates)) {
    if (performance.now() >= deadline) break;
    const full = locate(element);
    const locator = quality.dynamicBusinessContent ? locatorWithoutDynamicText(full) : full;
    const references = semanticCandidates(locator, pickerDialect);
    const remainingMatchCount = targetsNear(targets, references, relation).length;
    if (remainingMatchCount === 0 || remainingMatchCount === targets.length) continue;
    // What is near one row now is near another once the table has been sorted.
    if (relation === 'near' && remainingMatchCount > 1) continue;
    const isSettled = remainingMatchCount === 1;
    const bonus = (isSettled ? 1000 : 0) + (references.length === 1 ? 40 : 0);
    choices.push({ locator, relation, remainingMatchCount, reason: quality.reason, score: score + bonus });
    if (isSettled && quality.labelLike) break;
  }
  return choices.sort((one, other) => other.score - one.score)[0];
}

/** The targets that have the given relation to one of the references. */
export function targetsNear(targets: Element[], references: Element[], relation: string): Element[] {
  return targets.filter(target => references.some(reference => reference !== target && matchesRelation(target, reference, relation)));
}

/** A cheap first pass that selects candidates by text, kind and position. */
function collectCandidates(target: Element, deadline: number): Candidate[] {
  const own = compactText(renderedTextOf(target) || controlValue(target), 160);
  const candidates: Candidate[] = [];
  for (const scope of auxiliaryScopes(target)) {
    if (performance.now() >= deadline) return candidates;
    for (const element of innermost(queryAll(scope, candidateElement).slice(0, maxInScope))) {
      if (performance.now() >= deadline) return candidates;
      if (element.contains(target) || target.contains(element)) continue;
      const text = compactText(contentOf(element), 80);
      if (!text || text === own || text.length > 60 || !isVisible(element)) continue;
      const quality = auxiliaryTextQuality(element, text);
      if (!quality.autoEligible) continue;
      const relation = relationBetween(target, element);
      if (relation === 'near' && element.closest(columnHeader)) continue;
      const score = (relationWeight[relation] ?? 50) + Math.max(0, 40 - text.length) + quality.score;
      candidates.push({ element, relation, quality, score });
    }
  }
  return candidates;
}
