/*
 * Lays a cover over the page that takes the user's input and shows a pointer of its own. Page
 * actions steer it through events on `window`: a move sets a target, a click plays an animation,
 * and two others open and close the cover for pointer events. A loop that runs from construction
 * to `dispose` draws the pointer a little closer to its target on each frame. `show` and `hide`
 * only change visibility, so the loop and the listeners go on while the cover is hidden.
 */
import { nextFrame, startTimer } from './clean';
import { pointerEvents } from './dom/pageActions';
import { createGlow, type Glow } from './glow';
import { isPageDark } from './isPageDark';
import { createOwnElement, element, hostRule, keepInPage } from './ownElement';

/**
 * The path starts at the arrow's tip, at 4, 2.5. The offsets and `transform-origin` of `.border`
 * and `.filling` use the same numbers, which puts the tip on the pointer's exact position and
 * keeps it there while the shape scales. Change them together.
 */
const arrow = 'M4 2.5 L4 21 L8.8 16.6 L11.9 23.6 L15.4 22 L12.3 15.2 L18.8 14.9 Z';
const css = `
${hostRule(':host', 'all: initial; position: fixed; inset: 0; z-index: 2147483641; display: none; overflow: hidden; cursor: not-allowed;')}
${hostRule(':host(.visible)', 'display: block;')}
${hostRule(':host(.open)', 'pointer-events: none;')}
.pointer { position: absolute; left: 0; top: 0; width: 0; height: 0; filter: drop-shadow(0 2px 5px rgb(20 30 80 / 35%)); }
.pointer > * { position: absolute; pointer-events: none; }
.border, .filling { left: -4px; top: -2.5px; width: 24px; height: 28px; clip-path: path('${arrow}'); transform-origin: 4px 2.5px; transition: transform 120ms ease; }
.border { background: #fff; }
.filling { background: linear-gradient(150deg, #4f8bff, #7a5cf0); transform: translate(1.7px, 2.9px) scale(0.76); }
.ripple { left: -22px; top: -22px; width: 44px; height: 44px; border-radius: 50%; background: rgb(90 120 250 / 35%); opacity: 0; }
.clicking .ripple { animation: ripple 450ms ease-out; }
.clicking .border { animation: press 260ms ease; }
@keyframes ripple { from { opacity: 1; transform: scale(0.15); } to { opacity: 0; transform: scale(1.25); } }
@keyframes press { 40% { transform: scale(0.88); } }
`;

const swallowed = ['click', 'mousedown', 'mouseup', 'mousemove', 'wheel', 'keydown', 'keyup'];

/** Covers the page while a task runs: blocks the user's pointer and shows the agent's. */
export class SimulatorMask extends EventTarget {
  shown = false;
  readonly wrapper: HTMLElement;
  /**
   * Null if the glow could not be created; the mask works without it.
   */
  readonly motion: Glow | null;
  #disposed = false;
  #pointer = element('div', 'pointer', element('div', 'ripple'), element('div', 'border'), element('div', 'filling'));
  /**
   * `#current` is where the pointer is drawn and `#target` where it is heading. They are equal
   * when it rests.
   */
  #current = { x: 0, y: 0 };
  #target = { x: 0, y: 0 };

  constructor() {
    super();
    const { host, root } = createOwnElement('tendril-runtime_simulator-mask', css);
    this.wrapper = host;
    this.motion = this.#addGlow(root);
    const swallow = (event: Event) => {
      event.stopPropagation();
      event.preventDefault();
    };
    // `passive: false` makes sure that `preventDefault` takes effect for `wheel` too.
    for (const type of swallowed) host.addEventListener(type, swallow, { passive: false });
    // Added after the glow, so the pointer is painted above it.
    root.appendChild(this.#pointer);
    document.body.appendChild(host);
    this.#followTarget();
    this.#listen();
  }

  setCursorPosition(x: number, y: number) {
    // Doesn't move anything yet: the loop picks up the new target on its next frame.
    if (!this.#disposed) this.#target = { x, y };
  }

  triggerClickAnimation() {
    if (this.#disposed) return;
    this.#pointer.classList.remove('clicking');
    void this.#pointer.offsetHeight; // forces a reflow, which restarts the animation
    this.#pointer.classList.add('clicking');
  }

  /** Sets whether pointer events pass through the mask. */
  setPassThrough(isOpen: boolean) {
    this.wrapper.classList.toggle('open', isOpen);
  }

  show() {
    if (this.shown || this.#disposed) return;
    this.shown = true;
    keepInPage(this.wrapper);
    this.motion?.start();
    this.motion?.fadeIn();
    this.wrapper.classList.add('visible');
    this.#target = { x: window.innerWidth / 2, y: window.innerHeight / 2 };
    // Placed directly, so the pointer appears in the middle, at 640, 400 in a window of 1280x800,
    // and doesn't glide in from its last position.
    this.#place(this.#target);
  }

  hide() {
    if (!this.shown || this.#disposed) return;
    this.shown = false;
    this.motion?.fadeOut();
    this.motion?.pause();
    this.#pointer.classList.remove('clicking');
    // The cover stays displayed for 800ms so that the fade-out can be seen. If `show` was called
    // in the meantime, `shown` is true again and the cover must remain.
    startTimer(() => {
      if (!this.shown) this.wrapper.classList.remove('visible');
    }, 800);
  }

  dispose() {
    this.#disposed = true;
    this.motion?.dispose();
    this.wrapper.parentNode?.removeChild(this.wrapper);
    // Makes the listener added in `#listen` take the handlers off `window`. The frame loop stops
    // by itself when it next sees `#disposed`.
    this.dispatchEvent(new Event('dispose'));
  }

  /**
   * The glow is only decoration, so an error here is logged and doesn't keep the mask from being
   * created.
   */
  #addGlow(root: ShadowRoot): Glow | null {
    try {
      const glow = createGlow({ mode: isPageDark() ? 'dark' : 'light', styles: { position: 'absolute', inset: '0' } });
      root.appendChild(glow.element);
      glow.autoResize(this.wrapper);
      return glow;
    } catch (error) {
      console.warn('[SimulatorMask] Motion overlay unavailable:', error);
      return null;
    }
  }

  #listen() {
    // Kept as a list because removing a listener needs the very same function that was added.
    const listeners: [string, (event: Event) => void][] = [
      [
        pointerEvents.move,
        event => {
          const { x, y } = (event as CustomEvent<{ x: number; y: number }>).detail;
          if (this.shown) keepInPage(this.wrapper);
          this.setCursorPosition(x, y);
        },
      ],
      [pointerEvents.click, () => this.triggerClickAnimation()],
      [pointerEvents.passThrough, () => this.setPassThrough(true)],
      [pointerEvents.capture, () => this.setPassThrough(false)],
    ];
    for (const [type, listener] of listeners) window.addEventListener(type, listener);
    this.addEventListener('dispose', () => {
      for (const [type, listener] of listeners) window.removeEventListener(type, listener);
    });
  }

  /** The pointer covers a fifth of the way on each frame and snaps to the last two pixels. */
  #followTarget() {
    if (this.#disposed) return;
    // Each axis moves separately. From 0 to 100 the steps are 20, 36, 48.8 and so on; the rest
    // shrinks to 80% each time and falls below 2 on the 18th frame, which lands on 100. Without
    // the snap the pointer would only ever get closer.
    const step = (from: number, to: number) => {
      const next = from + (to - from) * 0.2;
      return Math.abs(to - next) < 2 ? to : next;
    };
    const next = { x: step(this.#current.x, this.#target.x), y: step(this.#current.y, this.#target.y) };
    // At rest no styles are written, though the loop keeps running to notice the next target.
    if (next.x !== this.#current.x || next.y !== this.#current.y) this.#place(next);
    nextFrame(() => this.#followTarget());
  }

  /**
   * Position and style change together here, so `#current` matches what is drawn.
   */
  #place({ x, y }: { x: number; y: number }) {
    this.#current = { x, y };
    this.#pointer.style.left = `${x}px`;
    this.#pointer.style.top = `${y}px`;
  }
}
