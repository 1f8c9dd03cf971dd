/*
 * Builds the modal card that asks the user what to do about several identical elements. The text
 * helpers supply the title and position lines of a question, and the caller adds a description, an
 * optional summary, an optional batch offer and the answer buttons. showReview draws all of this
 * into a new layer and returns that layer. Pressing a button only runs its handler, so the caller
 * has to remove the layer.
 */
import { draw, type Layers } from './layers';

/** The texts shown to the user about several identical elements. */
export interface ReviewQuestion {
  title: string;
  position: string;
  description: string;
  /** The known feature that could distinguish them: its label, its value, and an explanation. */
  summary?: readonly [label: string, value: string, line: string];
}
/**
 * `look` becomes the class name of the button, so each value needs a matching `button.…` rule in
 * `css`. Without it the button keeps the plain grey style.
 */
interface ReviewButton {
  label: string;
  onPress(): void;
  look?: 'main' | 'outlined' | 'quiet';
  isFocused?: boolean;
}
interface Options {
  id: string;
  question: ReviewQuestion;
  /** Offers to process all elements in page order. */
  batch?: { count: number; onPress(): void };
  buttons: ReviewButton[];
}

/**
 * Both numbers are printed as given, so `position` must already count from 1. For example, (3, 2)
 * says that 3 elements were found and that the second is selected.
 */
export const duplicatesFound = (count: number, position: number) => ({
  title: `当前页面发现 ${count} 个相同元素`,
  position: `你选择的是当前页面第 ${position} 个`,
});
export const duplicatesLeft = (count: number) => ({
  title: `辅助信息筛选后仍有 ${count} 个目标`,
  position: '系统已重新检查当前页面',
});

export const keepDuplicates = '忽略重复，继续使用';
export const pickAuxiliary = '手动选择辅助元素';

/** Asks what to do about several identical elements. */
export function showReview(layers: Layers, { id, question, batch, buttons }: Options) {
  const { title, position, description, summary } = question;
  // `look` is widened to a string so that it can default to an empty class name.
  const button = ({ label, onPress, look = '' }: Pick<ReviewButton, 'label' | 'onPress'> & { look?: string }) =>
    draw('button', { type: 'button', className: look, onclick: onPress }, label);
  // The answers are created before the tree so that the same nodes can go into the footer and be
  // focused afterwards. They keep the order of `buttons`, which the index lookup at the end relies
  // on.
  const answers = buttons.map(button);
  const layer = layers.add({ id, css, closed: true, place: { inset: '0' } });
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
            button({ label: `按顺序处理当前页面全部 ${batch.count} 个`, onPress: batch.onPress, look: 'main' }),
          ),
        !!summary &&
          draw('div', { className: 'summary' }, draw('span', {}, summary[0]), draw('b', {}, summary[1]), draw('small', {}, summary[2])),
        draw('footer', {}, ...answers),
      ),
    ),
  );
  // Focus has no effect on a detached node, so this follows the append. The first button marked as
  // focused wins. If none is marked, the index is -1 and nothing gets focus.
  answers[buttons.findIndex(({ isFocused }) => isFocused)]?.focus();
  return layer;
}

/**
 * In a low window the footer sticks to the bottom, so the answers stay in view while the card
 * scrolls. At 240px or less the explanations are hidden as well, which leaves room for the title,
 * the position and the buttons. The auto margin of `quiet` pushes that button to the left end,
 * apart from the others.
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
@media (max-height: 400px) {
  section { max-height: calc(100vh - 12px); padding: 12px 16px 0; }
  footer { position: sticky; bottom: 0; margin-top: 8px; padding: 8px 0; background: #fff; }
}
@media (max-height: 240px) {
  .summary, .batch b, .batch p, section > p:not(.position) { display: none; }
  .batch { margin-top: 4px; padding: 0; }
}
button { height: 36px; padding: 0 16px; border-radius: 8px; background: #f2f3f5; }
button:hover { background: #e5e6eb; }
button.main { background: #165dff; color: #fff; }
button.main:hover { background: #4080ff; }
button.outlined { border: 1px solid #165dff; background: none; color: #165dff; }
button.outlined:hover { background: #f2f7ff; }
button.quiet { margin-right: auto; background: none; color: #4e5969; }
button.quiet:hover { background: #f2f3f5; }
button:focus-visible { outline: 2px solid #165dff; outline-offset: 1px; }
`;
