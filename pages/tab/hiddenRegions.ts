import type { HideRegionSelection } from '../../common/bridge/browser';
import type { BridgeApi } from '../../common/bridge/contract';
import type { PickToggle, pageBridge } from '../../common/browser/pageBridge';
import { clip, cssPath, isElement, queryAll, tagOf } from '../locator';
import { createLayer, draw, type Layer } from '../overlay/layers';

type Api = Pick<BridgeApi<typeof pageBridge>, 'pickQuery' | 'pickUpdate' | 'pickDone' | 'pickCancel' | 'onPickToggle'>;

const siteRegion = 'header, nav, aside, [role="banner" i], [role="navigation" i]';

/** A user who points at a link in a navigation bar means the whole bar. */
function pickTarget(raw: unknown): Element | undefined {
  if (!isElement(raw) || raw === document.documentElement || raw === document.body) return undefined;
  return raw.closest(siteRegion) ?? raw;
}

function briefOf(element: Element): string {
  const text = clip(element.textContent, 18);
  return text ? `${tagOf(element)}·${text}` : tagOf(element);
}

function place(box: HTMLElement, { left, top, width, height }: DOMRect) {
  for (const [name, size] of Object.entries({ left, top, width, height })) box.style.setProperty(name, `${size}px`);
}

/**
 * Lets an administrator pick the page's regions to hide. The main process starts the picking and stores the result. Only the top document
 * can be styled, so frames are excluded.
 */
export function startRegionPicking(api: Api): void {
  if (window.top !== window) return;
  let active = false;
  let selections: HideRegionSelection[] = [];
  let drawn: { layer: Layer; frame: HTMLElement; tip: HTMLElement; marks: HTMLElement; hud: Layer; count: HTMLElement } | undefined;

  const isPickHudEvent = (event: Event) => drawn !== undefined && event.composedPath().includes(drawn.hud.host);

  function ensureLayers() {
    if (!active || drawn || !document.documentElement) return;
    const layer = createLayer({ id: '__qiwu_pick_layer', css: layerCss, isPicture: true, place: { inset: '0' } });
    const frame = draw('div', { className: 'frame', hidden: true });
    const tip = draw('div', { className: 'tip', hidden: true });
    const marks = draw('div');
    layer.root.append(marks, frame, tip);
    drawn = { layer, frame, tip, marks, ...mountPickHud() };
    redrawMarks();
  }

  function mountPickHud() {
    const hud = createLayer({
      id: '__qiwu_pick_hud',
      css: hudCss,
      place: { inset: 'auto 0 20px', width: 'max-content', margin: '0 auto' },
    });
    const count = draw('b', {}, String(selections.length));
    hud.root.append(
      draw(
        'div',
        { className: 'bar' },
        draw('span', { role: 'status' }, '点击要隐藏的区域 · 已选 ', count, ' 处'),
        draw('small', {}, '再点一次取消 · Esc 退出'),
        draw('button', { type: 'button', className: 'main', onclick: () => api.pickDone() }, '完成'),
        draw('button', { type: 'button', onclick: () => api.pickCancel() }, '取消'),
      ),
    );
    return { hud, count };
  }

  function redrawMarks() {
    if (!drawn) return;
    drawn.count.textContent = String(selections.length);
    // A region that this page doesn't have stays selected.
    const chosen = selections.flatMap(({ selector }) => queryAll(document, selector).slice(0, 1));
    drawn.marks.replaceChildren(
      ...chosen.map(element => {
        const mark = draw('div', { className: 'mark' });
        place(mark, element.getBoundingClientRect());
        return mark;
      }),
    );
  }

  function showRegion(event: Event) {
    if (!drawn) return;
    const { frame, tip } = drawn;
    const region = isPickHudEvent(event) ? undefined : pickTarget(event.target);
    frame.hidden = tip.hidden = !region;
    if (!region) return;
    const box = region.getBoundingClientRect();
    place(frame, box);
    tip.textContent = `${briefOf(region)} · ${Math.round(box.width)}×${Math.round(box.height)}`;
    tip.style.setProperty('left', `${Math.max(4, box.left)}px`);
    tip.style.setProperty('top', `${box.top > 22 ? box.top - 20 : box.bottom + 4}px`);
  }

  function pickRegion(event: Event) {
    if (isPickHudEvent(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
    const region = pickTarget(event.target);
    const selector = region && cssPath(region);
    if (!selector) return;
    const others = selections.filter(selection => selection.selector !== selector);
    selections = others.length < selections.length ? others : [...selections, { selector, note: briefOf(region) }];
    redrawMarks();
    api.pickUpdate(selections);
  }

  function leaveOnEscape(event: KeyboardEvent) {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    api.pickCancel();
  }

  const listeners: [name: string, listener: (event: never) => void][] = [
    ['pointermove', showRegion],
    ['click', pickRegion],
    ['keydown', leaveOnEscape],
    ['scroll', redrawMarks],
    ['resize', redrawMarks],
  ];

  function apply(toggle: PickToggle | undefined) {
    const next = toggle?.active === true;
    if (next === active) return;
    active = next;
    selections = active && Array.isArray(toggle?.selections) ? [...toggle.selections] : [];
    for (const [name, listener] of listeners) {
      if (active) window.addEventListener(name, listener as EventListener, true);
      else window.removeEventListener(name, listener as EventListener, true);
    }
    if (!active) {
      drawn?.layer.remove();
      drawn?.hud.remove();
      drawn = undefined;
    } else if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', ensureLayers, { once: true });
    else ensureLayers();
  }

  api.onPickToggle(apply);
  api.pickQuery().then(
    reply => reply?.active && apply(reply),
    () => {}, // if the query fails, picking stays off
  );
}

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
