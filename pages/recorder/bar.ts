/*
 * Draws the recording bar in a layer of its own and keeps it from lying on the page's controls.
 * Texts and button states are read from the shared recorder state whenever `updateHudMode` runs,
 * so whoever changes that state has to call it afterwards. `mountHud` adds the layer and starts a
 * timer that compares both lower corners; `unmountHud` ends both, after which the bar can be
 * mounted again.
 */
import { draw, type Layer, type Layers } from '../overlay/layers';
import type { RecorderState } from './session';

interface BarActions {
  onAnnotationMode(): void;
  onFinish(): void;
  onCancel(): void;
}

const marginPx = 16;
/** The bar looks this often whether it covers something. */
const lookMs = 500;

/** The recording bar in the lower right corner of the top page, or in the left one where it would cover controls of the page. */
export function createBar(state: RecorderState, layers: Layers, { onAnnotationMode, onFinish, onCancel }: BarActions) {
  let layer: Layer | undefined;
  let timer: ReturnType<typeof setInterval> | undefined;
  let isPicking = false;
  const status = draw('span', { className: 'status' });
  const annotate = draw('button', { className: 'annotate', type: 'button', onclick: onAnnotationMode });

  function updateHudMode() {
    // Nothing is drawn before mounting or after unmounting; `mountHud` catches up by calling this
    // itself.
    if (!layer) return;
    // The request to pick an element goes before the other texts, as the next click depends on it.
    if (isPicking) status.replaceChildren('请选择同行、同列或附近的辅助文字/字段');
    else if (!state.captureEnabled) status.replaceChildren('录制待命 · 打开网页后开始');
    else {
      const batch = state.activeIterationCapture ? ' · 正在添加批量操作步骤' : '';
      status.replaceChildren(`录制中${batch} · 已记录 `, draw('b', {}, String(state.stepCount)), ' 步');
    }
    annotate.textContent = `节点标注：${state.annotationMode ? '开' : '关'}`;
    annotate.classList.toggle('off', !state.annotationMode);
    annotate.hidden = !state.captureEnabled;
    annotate.ariaPressed = String(state.annotationMode);
  }

  function giveWay({ host }: Layer) {
    // The bar never moves from under the pointer, so a button can't slip away just before it is
    // pressed.
    if (host.matches(':hover') || !coversControl(host, host.getBoundingClientRect().x)) return;
    const isLeft = host.style.left !== 'auto';
    // In a window 1000 wide, a bar of 300 would begin at 1000 - 16 - 300 = 684 on the right and at
    // 16 on the left.
    const x = isLeft ? document.documentElement.clientWidth - marginPx - host.offsetWidth : marginPx;
    // With controls in both corners it stays where it is; otherwise it would jump from side to
    // side every 500 ms.
    if (coversControl(host, x)) return;
    host.style.setProperty('left', isLeft ? 'auto' : `${marginPx}px`, 'important');
    host.style.setProperty('right', isLeft ? `${marginPx}px` : 'auto', 'important');
  }

  return {
    updateHudMode,
    mountHud() {
      // Frames get no bar of their own, a second call changes nothing, and without a root element
      // there is nothing to attach it to.
      if (layer || window.top !== window || !document.documentElement) return;
      const added = layers.add({ id: '__qiwu_rec_hud', css, place: { left: 'auto', right: `${marginPx}px`, bottom: `${marginPx}px` } });
      layer = added;
      timer = setInterval(() => giveWay(added), lookMs);
      layer.root.append(
        draw(
          'div',
          { className: 'bar', role: 'status' },
          draw('i', { className: 'dot' }),
          status,
          annotate,
          draw('button', { className: 'finish', type: 'button', onclick: onFinish }, '完成录制'),
          draw('button', { className: 'cancel', type: 'button', onclick: onCancel }, '取消'),
        ),
      );
      updateHudMode();
    },
    unmountHud() {
      clearInterval(timer);
      layer?.remove();
      layer = undefined;
    },
    /** Shows that an auxiliary element is being picked. */
    setPicking(picking: boolean) {
      isPicking = picking;
      updateHudMode();
    },
  };
}
export type Bar = ReturnType<typeof createBar>;

const gapPx = 12;

/** Whether a control of the page would lie under the bar if its left edge were at `left`. */
function coversControl(host: HTMLElement, left: number): boolean {
  const { y, width, height } = host.getBoundingClientRect();
  // Tests a grid of points: a bar of 300 by 44 gives 26 columns and 4 rows, 104 points at most,
  // and the first hit ends the search.
  for (let x = left; x <= left + width; x += gapPx)
    for (let down = 0; down <= height; down += gapPx) if (isControl(elementUnder(document, x, y + down, host))) return true;
  return false;
}

function elementUnder(page: Document, x: number, y: number, host: HTMLElement): Element | undefined {
  // The list starts with the topmost element, so skipping the host yields what lies right beneath
  // the bar.
  const found = page.elementsFromPoint(x, y).find(element => element !== host);
  // `contentDocument` is null for a frame of another origin; the frame itself is then the answer.
  const inner = found instanceof HTMLIFrameElement && found.contentDocument;
  if (!inner) return found;
  const frame = found.getBoundingClientRect();
  // Coordinates inside a frame start within its border, hence the border widths are subtracted as
  // well.
  return elementUnder(inner, x - frame.x - found.clientLeft, y - frame.y - found.clientTop, host);
}

/**
 * `cursor` is inherited, so a text within a clickable area counts as a control too.
 */
const isControl = (element?: Element) =>
  element && (element.closest('a, button, input, select, textarea') || getComputedStyle(element).cursor === 'pointer');

const css = `
.bar { display: flex; align-items: center; gap: 10px; height: 44px; padding: 0 8px 0 16px; border-radius: 22px; white-space: nowrap;
  background: #1d2129; color: #f2f3f5; box-shadow: 0 6px 24px rgb(0 0 0 / .28); font-variant-numeric: tabular-nums; }
.dot { width: 8px; height: 8px; border-radius: 50%; background: #f53f3f; animation: blink 1.4s ease-in-out infinite; }
@keyframes blink { 50% { opacity: .25; } }
.status b { color: #7bc4ff; font-weight: 600; }
.annotate { padding: 0 4px; margin-left: 6px; color: #7bc4ff; }
.annotate.off { color: #86909c; }
.finish, .cancel { height: 30px; padding: 0 14px; border-radius: 15px; }
.finish { background: #165dff; color: #fff; }
.finish:hover { background: #4080ff; }
.cancel { color: #c9cdd4; }
.cancel:hover { background: rgb(255 255 255 / .1); }
button:focus-visible { outline: 2px solid #7bc4ff; outline-offset: 1px; }
[hidden] { display: none; }
@media (prefers-reduced-motion: reduce) { .dot { animation: none; } }
`;
