import { isOnScreen } from './onScreen';

/** Everything that reacts to clicks, or keeps them from the row around it. */
const controls = 'a, button, input, label, [tabindex], [data-keeps-clicks]';

/**
 * The browser sends no click to a control that moves away from under the pointer, or whose content is redrawn, between press and release:
 * because data arrives at that moment, or because the field that is left shows an error. Here such a control gets its click after all.
 * Returns the function that ends this.
 */
export function deliverLostClicks(): () => void {
  const ended = new AbortController();
  const always = { capture: true, signal: ended.signal };
  let pressed: { control: HTMLElement; target: Element; place: DOMRect } | undefined;

  function press(event: PointerEvent) {
    const target = event.target as Element;
    const control = event.button === 0 && event.pointerType === 'mouse' && target.closest<HTMLElement>(controls);
    pressed = control ? { control, target, place: control.getBoundingClientRect() } : undefined;
  }

  function release({ clientX: x, clientY: y, target: end }: PointerEvent) {
    if (!pressed) return;
    const { control, target, place } = pressed;
    // Here no click is lost; on a scroll bar, or with Ctrl on a Mac, there is none.
    if (target.isConnected && control.contains(end as Node)) return;
    // Releasing the mouse beside the control is how users change their mind.
    const isMeant = x >= place.left && x <= place.right && y >= place.top && y <= place.bottom;
    if (!isMeant || !isOnScreen(control)) return;

    const clicked = new AbortController();
    const check = (click: MouseEvent) => {
      if (control.contains(click.target as Node)) clicked.abort();
      // The browser sends it to what contains both places, for example a row that opens a record.
      else click.stopImmediatePropagation();
    };
    window.addEventListener('click', check, { capture: true, signal: clicked.signal });
    // The browser's own click comes in the same task as the release.
    setTimeout(() => {
      if (clicked.signal.aborted) return;
      clicked.abort();
      control.click();
    });
  }

  window.addEventListener('pointerdown', press, always);
  window.addEventListener('pointerup', release, always);
  // Whoever captures the pointer is dragging.
  window.addEventListener('gotpointercapture', () => (pressed = undefined), always);
  return () => ended.abort();
}
