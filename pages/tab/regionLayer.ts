/*
 * Draws what the picker shows over the page, in two layers: a picture with the marks, the
 * candidate's outline and its tip, and a bar with the count and buttons. The caller keeps the
 * selections and passes them in for each redraw; nothing here remembers them. Positions come from
 * viewport rectangles, so the caller must redraw the marks after scrolling or resizing.
 */
import type { HideRegionSelection } from '../../common/bridge/browser';
import { clip, queryAll, tagOf } from '../locator';
import { createLayer, draw } from '../overlay/layers';

/** A region as the administrator reads it. */
export function briefOf(element: Element): string {
  // An element without text is described by its tag alone, such as `main` instead of `main·正文`.
  const text = clip(element.textContent, 18);
  return text ? `${tagOf(element)}·${text}` : tagOf(element);
}

function place(box: HTMLElement, { left, top, width, height }: DOMRect) {
  for (const [name, size] of Object.entries({ left, top, width, height })) box.style.setProperty(name, `${size}px`);
}

/** Draws the chosen regions, the one under the pointer, and the bar that ends the picking. */
export function showRegionLayer({ onDone, onCancel }: { onDone(): void; onCancel(): void }) {
  const layer = createLayer({ id: '__qiwu_pick_layer', css: layerCss, isPicture: true, place: { inset: '0' } });
  const frame = draw('div', { className: 'frame', hidden: true });
  const tip = draw('div', { className: 'tip', hidden: true });
  const marks = draw('div');
  // All three are positioned, so their order here is their stacking order: the outline covers the
  // marks, and the tip lies over both.
  layer.root.append(marks, frame, tip);
  // Left and right are 0 and the width is that of the content, so the automatic margins centre the
  // bar, 20px above the bottom edge.
  const hudPlace = { inset: 'auto 0 20px', width: 'max-content', margin: '0 auto' };
  const hud = createLayer({ id: '__qiwu_pick_hud', css: hudCss, place: hudPlace });
  const count = draw('b');
  hud.root.append(
    draw(
      'div',
      { className: 'bar' },
      draw('span', { role: 'status' }, '点击要隐藏的区域 · 已选 ', count, ' 处'),
      draw('small', {}, '再点一次取消 · Esc 退出'),
      draw('button', { type: 'button', className: 'main', onclick: onDone }, '完成'),
      draw('button', { type: 'button', onclick: onCancel }, '取消'),
    ),
  );

  return {
    // The path names every node the event passes, so a press deep inside the bar is recognized by
    // the bar's host.
    isPickHudEvent: (event: Event) => event.composedPath().includes(hud.host),
    redrawMarks(selections: HideRegionSelection[]) {
      // Counts the selections, not the marks: with two selectors of which one matches nothing
      // here, the bar says 2 and one mark is drawn.
      count.textContent = String(selections.length);
      // A region that this page doesn't have stays selected.
      const chosen = selections.flatMap(({ selector }) => queryAll(document, selector).slice(0, 1));
      // The marks are built anew each time, so none is left over for a deselected region or at an
      // old position.
      marks.replaceChildren(
        ...chosen.map(element => {
          const mark = draw('div', { className: 'mark' });
          place(mark, element.getBoundingClientRect());
          return mark;
        }),
      );
    },
    /** Outlines the region that a click would choose. */
    showCandidate(region: Element | undefined) {
      frame.hidden = tip.hidden = !region;
      if (!region) return;
      const box = region.getBoundingClientRect();
      place(frame, box);
      tip.textContent = `${briefOf(region)} · ${Math.round(box.width)}×${Math.round(box.height)}`;
      // Keeps the tip at least 4px from the left edge, even if the region begins outside the
      // viewport.
      tip.style.setProperty('left', `${Math.max(4, box.left)}px`);
      // The tip is 18px high and sits 2px above the region: a top of 100 puts it at 80. Where
      // there is no room above, it goes below: a top of 0 and a bottom of 30 put it at 34.
      tip.style.setProperty('top', `${box.top > 22 ? box.top - 20 : box.bottom + 4}px`);
    },
    // Both layers must go, since each has a host of its own in the page.
    remove() {
      layer.remove();
      hud.remove();
    },
  };
}

/**
 * `left`, `top`, `width` and `height` are set on these elements from script, and the offsets take
 * effect because every `div` here is absolutely positioned.
 */
const layerCss = `
div { position: absolute; }
div[hidden] { display: none; }
.frame { border: 2px solid #f59e0b; background: rgb(245 158 11 / .14); transition: all 60ms linear; }
.mark { border: 2px solid #16a34a; background: rgb(22 163 74 / .14); }
.tip { max-width: 60vw; padding: 0 6px; overflow: hidden; border-radius: 4px; background: #1f2328; color: #fff; font-size: 11px;
  font-weight: 700; line-height: 18px; text-overflow: ellipsis; white-space: nowrap; }
`;
const hudCss = `
.bar { display: flex; align-items: center; gap: 12px; padding: 10px 12px 10px 18px; border-radius: 14px; background: #1f2328; color: #fff;
  white-space: nowrap; box-shadow: 0 10px 30px rgb(0 0 0 / .3); }
b { color: #4ade80; }
small { color: #9ca3af; font-size: 12px; }
button { height: 30px; padding: 0 14px; border-radius: 8px; color: #e5e7eb; }
button:hover { background: rgb(255 255 255 / .1); }
button.main { background: #f59e0b; color: #1f2328; font-weight: 600; }
button.main:hover { background: #fbbf24; }
button:focus-visible { outline: 2px solid #fff; outline-offset: 1px; }
`;
