/*
 * Shows the modal dialog for a target that has duplicates, and passes the person's decision to one
 * of four callbacks. The wording depends on how far the review has come: first the duplicates as
 * found, then what the added anchors leave, or the failure of the last pick. The dialog is a
 * picture of one state: it neither updates nor closes itself, so the caller removes the returned
 * layer and shows a new one for the next state.
 */
import type { ItemSelectorHint, LocatorAnchor } from '../../common/locator';
import { draw, type Layers } from './layers';

/** How far a person has come in telling duplicates apart. */
export interface ReviewState {
  /**
   * Describes the duplicates before any anchor narrows them down; matchedIndex counts from 0.
   */
  item: ItemSelectorHint;
  /**
   * The auxiliary elements kept so far. A pick that failed isn't meant to be among them, as the
   * dialog tells the person that it wasn't saved.
   */
  anchors: LocatorAnchor[];
  /** How many targets the anchors leave. */
  remainingCount: number;
  /** The element picked last left no target at all. */
  auxiliaryError: boolean;
}

/**
 * The order of the cases matters: a failed pick is reported even if earlier anchors exist, and the
 * plain list of duplicates appears only when there are neither.
 */
function textsOf({ item, anchors, remainingCount, auxiliaryError }: ReviewState) {
  // The dialog speaks of several elements, so a count of 0 or 1 is shown as 2.
  const count = Math.max(2, item.count);
  // A remainingCount of 0 falls back to the full count here, as the sentence is about the targets
  // that matched before the failed pick.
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
      title: `辅助信息筛选后仍有 ${remainingCount} 个目标`,
      position: '系统已重新检查当前页面',
      description: '当前辅助信息仍不能确定唯一目标。你可以继续添加辅助元素，或明确忽略重复并继续使用。',
      summary: ['辅助元素校验结果', `已添加 ${anchors.length} 个辅助元素`, `重新校验后仍匹配 ${remainingCount} 个目标。`],
    };
  }
  // The position is shown counting from 1: a matchedIndex of 2 becomes 3, and -1, for an element
  // that wasn't found, becomes 1. The batch is offered in this case only, and only if there is a
  // selector for the repeated item; its value is then the count on the button.
  return {
    title: `当前页面发现 ${count} 个相同元素`,
    position: `你选择的是当前页面第 ${Math.max(1, item.matchedIndex + 1)} 个`,
    description: '这个选择会作为当前录制步骤的辅助定位信息。请选择只操作当前项，或对这些元素执行“批量操作”。',
    summary: ['已验证的重复范围', item.sel.slice(0, 160), '该范围已在当前页面验证，包含本次选择的元素，可辅助后续定位和批量范围判断。'],
    batch: item.sel && count,
  };
}

interface Choices {
  onCancel(): void;
  onKeep(): void;
  onPick(): void;
  /**
   * Can be reached only while textsOf returns a batch count.
   */
  onBatch(): void;
}

/** Asks what to do about several equal elements. */
export function showReview(layers: Layers, state: ReviewState, { onCancel, onKeep, onPick, onBatch }: Choices) {
  // The three entries of summary are a caption, the finding in bold and an explanation, in this
  // order.
  const { title, position, description, summary, batch } = textsOf(state);
  const button = (label: string, onclick: () => void, className = '') => draw('button', { type: 'button', className, onclick }, label);
  // Covers the whole frame, so the mask keeps presses from reaching the page while the question is
  // open.
  const layer = layers.add({ id: '__qiwu_rec_duplicate_review', css, closed: true, place: { inset: '0' } });
  layer.root.append(
    draw(
      'div',
      { className: 'mask' },
      draw(
        'section',
        { role: 'dialog', ariaModal: 'true', attributes: { 'aria-labelledby': 'title' } },
        draw('h1', { id: 'title' }, title),
        draw('p', { className: 'position' }, position),
        draw('p', {}, description),
        !!batch &&
          draw(
            'div',
            { className: 'batch' },
            draw('b', {}, '要按页面顺序处理这些元素吗？'),
            draw('p', {}, '系统会自动创建“批量操作”，并对每个元素执行当前操作。'),
            button(`按顺序处理当前页面全部 ${batch} 个`, onBatch, 'main'),
          ),
        draw('div', { className: 'summary' }, draw('span', {}, summary[0]), draw('b', {}, summary[1]), draw('small', {}, summary[2])),
        draw(
          'footer',
          {},
          button('取消本次操作', onCancel, 'quiet'),
          button('忽略重复，继续使用', onKeep),
          button('手动选择辅助元素', onPick),
        ),
      ),
    ),
  );
  return layer;
}

/**
 * The bold summary line may hold up to 160 characters of a selector without a space, so it may
 * break anywhere. The automatic margin of the quiet button pushes cancelling to the left, away
 * from the two choices that go on.
 */
const css = `
.mask { position: absolute; inset: 0; display: grid; place-items: center; background: rgb(29 33 41 / .45); }
section { width: min(600px, calc(100vw - 48px)); max-height: calc(100vh - 48px); overflow: auto; padding: 24px; border-radius: 14px;
  background: #fff; box-shadow: 0 18px 50px rgb(29 33 41 / .28); }
h1 { margin: 0; font-size: 18px; font-weight: 600; line-height: 26px; }
p { margin: 8px 0 0; color: #4e5969; }
.position { margin-top: 2px; color: #86909c; }
.batch { margin-top: 16px; padding: 16px; border-radius: 10px; background: #f2f7ff; }
.batch b { font-size: 14px; font-weight: 600; }
.batch p { margin: 2px 0 12px; }
.summary { display: grid; gap: 2px; margin-top: 16px; padding: 12px 16px; border-radius: 10px; background: #f7f8fa; }
.summary span, .summary small { color: #86909c; font-size: 12px; }
.summary b { font-weight: 500; overflow-wrap: anywhere; }
footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
button { height: 36px; padding: 0 16px; border-radius: 8px; background: #f2f3f5; }
button:hover { background: #e5e6eb; }
button.main { background: #165dff; color: #fff; }
button.main:hover { background: #4080ff; }
button.quiet { margin-right: auto; background: none; color: #4e5969; }
button.quiet:hover { background: #f2f3f5; }
button:focus-visible { outline: 2px solid #165dff; outline-offset: 1px; }
`;
