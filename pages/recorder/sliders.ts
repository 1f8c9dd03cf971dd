const thumb = '[role="slider"], input[type="range" i]';
const otherControls = 'a[href], button, select, textarea, input:not([type="range" i]):not([type="hidden" i])';
const maxLevels = 6;
const maxThickness = 60;

/** The slider drawn by the page that an element belongs to: the track with its thumbs. The browser's own slider is a field. */
export function sliderOf(element: Element): Element | undefined {
  let node: Element | null = element.matches('input') ? null : element;
  for (let level = 0; node && level < maxLevels; level++, node = node.parentElement) {
    const own = node.querySelector(thumb)?.getBoundingClientRect();
    const { width, height } = node.getBoundingClientRect();
    if (!own || !width || !height || Math.max(width, height) < 3 * Math.max(own.width, own.height)) continue;
    return Math.min(width, height) <= maxThickness && !node.querySelector(otherControls) ? node : undefined;
  }
  return undefined;
}
