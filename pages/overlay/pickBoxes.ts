/*
 * Draws two labelled outlines over the page in a layer that lets pointer events through. Showing
 * creates the layer and both boxes, highlighting moves the second box to another element, and
 * closing drops everything. All of them share `layer` and `boxes`, and the outlines are placed by
 * one redraw, which callers can also run when the page has moved.
 */
import { draw, type Layer, type Layers } from './layers';

/** Outlines shown while an auxiliary element is picked: one around the operated element, one around the candidate. */
export function createPickBoxes(layers: Layers, id: string) {
  let layer: Layer | undefined;
  let boxes: { box: HTMLElement; element?: Element }[] = [];

  function redrawAuxiliarySelection() {
    for (const { box, element } of boxes) {
      // A missing or detached element gets an empty rectangle, which hides its box.
      const { left, top, width, height } = element?.isConnected ? element.getBoundingClientRect() : new DOMRect();
      box.hidden = !width || !height;
      const sizes = { left, top, width, height };
      for (const [name, size] of Object.entries(sizes)) box.style.setProperty(name, `${Math.round(size)}px`);
      // A label needs 26px above the element: at a top of 20 it would start at -6, so it goes
      // below.
      box.classList.toggle('low', top < 30);
    }
  }

  return {
    redrawAuxiliarySelection,
    showAuxiliarySelection(target: Element) {
      layer?.remove();
      layer = layers.add({ id, css, closed: true, isPicture: true, place: { inset: '0' } });
      const box = (className: string, label: string) => draw('div', { className }, draw('span', {}, label));
      boxes = [{ box: box('target', '操作元素'), element: target }, { box: box('auxiliary', '辅助元素') }];
      layer.root.append(...boxes.map(one => one.box));
      redrawAuxiliarySelection();
    },
    highlightAuxiliaryCandidate(element: Element | undefined) {
      // Before showing and after closing there is no second box, so this does nothing.
      if (!boxes[1] || boxes[1].element === element) return;
      boxes[1].element = element;
      redrawAuxiliarySelection();
    },
    closeAuxiliarySelection() {
      layer?.remove();
      layer = undefined;
      boxes = [];
    },
  };
}

const css = `
div { position: absolute; box-sizing: content-box; margin: -3px; border: 3px solid; border-radius: 4px; }
div[hidden] { display: none; }
.target { border-color: #ff7d00; background: rgb(255 125 0 / .08); }
.auxiliary { border-color: #2563eb; background: rgb(37 99 235 / .08); }
span { position: absolute; left: -3px; bottom: calc(100% + 4px); padding: 0 8px; border-radius: 4px; color: #fff; font-size: 12px;
  line-height: 22px; white-space: nowrap; }
.low span { bottom: auto; top: calc(100% + 4px); }
.target span { background: #ff7d00; }
.auxiliary span { background: #2563eb; }
`;
