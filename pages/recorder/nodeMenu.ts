/*
 * Builds the menu that opens at a click or a selection, and hands the chosen action to onChoose.
 * The buttons carry their action in a data attribute, and a single listener on the menu reads it
 * back, so a new button needs no wiring of its own. The menu is attached to its layer first, then
 * sized, then measured and placed, because each step depends on the one before. It doesn't close
 * itself: the caller gets the layer and has to remove it.
 */
import type { RecordingNode } from '../../common/recording';
import { draw, type Layers, onPersonClick } from '../overlay/layers';
import type { NodeContext } from './nodeContext';

/** `auto` leaves the kind of step to the recorder; the other extra choices are not steps on the clicked element. */
export type MenuChoice = RecordingNode['action'] | 'auto' | 'cancel-selection' | 'page-extract';

/**
 * Pixels kept free between the menu and the edges of the frame.
 */
const gap = 12;
/**
 * Height reserved when the menu is placed, not a limit on it: its maximum height follows from the
 * frame alone.
 */
const tallest = 520;
const width = 286;

const suggestedActions: Record<NodeContext['kind'], readonly RecordingNode['action'][]> = {
  selection: ['extract', 'extractRecord', 'verify', 'waitFor'],
  click: ['click', 'hover', 'upload', 'download'],
};

interface MenuOptions {
  context: NodeContext;
  nodes: readonly RecordingNode[];
  /** A batch is being recorded: the menu asks whether the step belongs to it. */
  inBatch: boolean;
  /**
   * continuesBatch is the state of the checkbox at the time of the press, whichever button was
   * pressed.
   */
  onChoose(choice: MenuChoice, continuesBatch: boolean): void;
}

/** Asks what kind of step a click or a text selection is. */
export function showNodeMenu(layers: Layers, { context, nodes, inBatch, onChoose }: MenuOptions) {
  const isSelection = context.kind === 'selection';
  const choice = (action: MenuChoice, label: string, className: string, more = {}, ...children: (Node | string)[]) =>
    draw('button', { type: 'button', className, dataset: { action }, ...more }, label, ...children);
  // Created even outside a batch. It isn't drawn then and stays checked, so onChoose gets true for
  // continuesBatch.
  const batch = draw('input', { type: 'checkbox', checked: true });
  // Keeps the order of suggestedActions, not that of nodes. An action that nodes doesn't contain
  // yields an empty array, which flatMap drops, so it gets no button.
  const quick = suggestedActions[context.kind].flatMap(action => nodes.find(node => node.action === action) ?? []);
  // A Set keeps the order of first appearance, so the headings follow the order of nodes even if a
  // category's nodes are scattered.
  const categories = Array.from(new Set(nodes.map(({ category }) => category)));
  const menu = draw(
    'div',
    { className: 'menu', role: 'dialog', ariaLabel: '选择本次录制节点' },
    draw('h1', {}, '这一步是什么节点？'),
    draw('p', { className: 'hint brief' }, isSelection ? '已选中文字，建议记录为数据节点' : '点击类节点确认后继续网页操作'),
    inBatch &&
      draw(
        'label',
        { className: 'batch' },
        batch,
        draw('span', {}, draw('b', {}, '继续批量操作'), draw('small', {}, '默认继续；关闭后，本节点及后续节点只执行一次')),
      ),
    draw('div', { className: 'quick brief' }, ...quick.map(({ action, label }) => choice(action, label, 'node'))),
    choice('auto', '自动判断并继续', 'auto brief'),
    isSelection && choice('cancel-selection', '取消框选', 'plain brief'),
    draw(
      'details',
      {},
      draw('summary', {}, '全部节点'),
      draw(
        'div',
        { className: 'all' },
        ...categories.flatMap(category => [
          draw('h2', {}, category),
          ...nodes
            .filter(node => node.category === category)
            .map(({ action, label, recordable, reason = '' }) => {
              // Only an explicit false disables a node; one without the property can be chosen.
              const isDisabled = recordable === false;
              // The style sheet clips this text to a single pixel, so screen readers get the
              // reason while others see it as the button's title.
              const reasonLine = isDisabled ? [draw('span', { className: 'reason' }, reason)] : [];
              return choice(action, label, 'node', { disabled: isDisabled, title: reason }, ...reasonLine);
            }),
        ]),
      ),
    ),
    draw('div', { className: 'page' }, draw('span', {}, '通用步骤'), choice('page-extract', '采集本页数据', 'plain')),
    draw('footer', { className: 'brief' }, 'Esc 取消本次操作 · 可在录制条关闭“节点标注”'),
  );
  onPersonClick(menu, event => {
    // The press may land on an element inside the button, hence closest. Between the buttons, or
    // on the summary, it finds nothing and the menu just stays open.
    const button = (event.target as Element).closest<HTMLButtonElement>('[data-action]');
    if (button && !button.disabled) onChoose(button.dataset.action as MenuChoice, batch.checked);
  });

  // No place yet: it depends on the size of the menu, which is known only once it is in the
  // document.
  const layer = layers.add({ id: '__qiwu_rec_node_menu', css, place: {} });
  layer.root.append(menu);
  const max = innerHeight - 2 * gap;
  // The width is 286 px unless the frame is narrower than 310 px; a frame of 240 px gives 216 px.
  // It has to be set before the heights are read, since it decides how the text wraps.
  menu.style.width = `${Math.min(width, innerWidth - 2 * gap)}px`;
  menu.style.maxHeight = `${max}px`;
  // In a small frame, the usual answer comes first.
  menu.classList.toggle('cut', menu.scrollHeight > menu.clientHeight);
  // Reserves room for the menu as it grows when the list of all nodes is opened, because it isn't
  // placed again. In a frame of 600 px, max is 576, so a menu of 300 px is placed as if it were
  // 520 px tall.
  const height = Math.max(menu.offsetHeight, Math.min(tallest, max));
  // Starts 8 px past the point and moves back if the menu would cross the far edge. With at = 300,
  // size = 520 and available = 600, that is min(308, 68) = 68 px. The outer max comes last, so in
  // a frame that is too small the near edge keeps its gap.
  const place = (at: number, size: number, available: number) => `${Math.round(Math.max(gap, Math.min(at + 8, available - size - gap)))}px`;
  layer.host.style.setProperty('left', place(context.x, menu.offsetWidth, innerWidth), 'important');
  layer.host.style.setProperty('top', place(context.y, height, innerHeight), 'important');
  return layer;
}

/**
 * Opening the list of all nodes hides the parts with the class brief to make room for it. In a
 * menu that is cut off, the negative orders move the title and the automatic choice to the top
 * without changing the DOM. The parts of the menu don't shrink, so it scrolls instead of squeezing
 * them.
 */
const css = `
.menu > * { flex-shrink: 0; }
.menu { display: flex; flex-direction: column; gap: 8px; overflow: auto; scrollbar-width: none; padding: 14px; border-radius: 12px;
  background: #fff; border: 1px solid #e5e6eb; box-shadow: 0 12px 36px rgb(29 33 41 / .2); }
h1 { margin: 0; font-size: 15px; font-weight: 600; line-height: 22px; }
.hint { margin: -6px 0 2px; color: #86909c; font-size: 12px; }
.quick, .all { display: grid; grid-template-columns: 1fr 1fr; gap: 6px; }
.node { min-height: 34px; padding: 0 10px; border-radius: 8px; background: #f2f3f5; text-align: left; }
.node:hover:enabled { background: #e8f3ff; color: #165dff; }
.node:disabled { color: #a9aeb8; background: #f7f8fa; }
.reason { position: absolute; width: 1px; height: 1px; overflow: hidden; clip-path: inset(50%); }
.auto { height: 36px; border-radius: 8px; background: #165dff; color: #fff; }
.auto:hover { background: #4080ff; }
.plain { height: 28px; padding: 0 10px; border-radius: 8px; color: #165dff; }
.plain:hover { background: #e8f3ff; }
.batch { display: flex; gap: 8px; padding: 8px 10px; border-radius: 8px; background: #fff7e8; cursor: pointer; }
.batch input { margin: 3px 0 0; accent-color: #165dff; }
.batch b { display: block; font-weight: 600; }
.batch small { color: #86909c; font-size: 12px; }
summary { height: 28px; line-height: 28px; color: #4e5969; cursor: pointer; border-radius: 8px; }
summary:hover { color: #165dff; }
.all { max-height: min(388px, calc(100vh - 138px)); overflow: auto; scrollbar-width: none; }
.all::-webkit-scrollbar { display: none; }
.menu.cut { scrollbar-width: thin; }
.menu.cut h1 { order: -2; }
.menu.cut .auto { order: -1; }
.menu.cut .all { max-height: none; }
h2 { grid-column: 1 / -1; margin: 6px 0 0; font-size: 12px; font-weight: 500; color: #86909c; }
.page { display: flex; align-items: center; justify-content: space-between; padding-top: 8px; border-top: 1px solid #f2f3f5; color: #86909c; }
footer { color: #a9aeb8; font-size: 12px; }
.menu:has(details[open]) .brief { display: none; }
button:focus-visible, summary:focus-visible { outline: 2px solid #165dff; outline-offset: 1px; }
`;
