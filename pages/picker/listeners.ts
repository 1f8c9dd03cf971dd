import { type createSecrets, noteIcons, type PartialLocator, pickedElement } from '../locator';
import type { createPickBoxes } from '../overlay/pickBoxes';
import type { createRegionDrag } from './region';

/** A click that belongs to a pick comes within this time, by the events' own times: a busy page hears of it later. */
const clickFollowsMs = 800;

interface Options {
  isRegionMode: boolean;
  region: ReturnType<typeof createRegionDrag>;
  boxes: ReturnType<typeof createPickBoxes>;
  secrets: ReturnType<typeof createSecrets>;
  /** False once the pick has been submitted or cancelled. */
  isActive(): boolean;
  /** Whether the pointer selects elements instead of operating the page. */
  isPicking(): boolean;
  onHover(element: Element | null): void;
  onPick(element: Element): void;
  onRegion(locator: PartialLocator, container: Element): void;
  onCancel(): void;
}

/** Captures the window's pointer and key events for the picker. Returns the listeners, for use in blank frames. */
export function listenForPicks(options: Options) {
  const { isRegionMode, region, boxes, secrets, isActive, isPicking, onHover, onPick, onRegion, onCancel } = options;
  let suppressClickUntil = 0;
  const listeners: Record<string, (event: never) => void> = {};
  function listen<Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) {
    listeners[name] = listener;
    window.addEventListener(name, listener, true);
  }

  listen('pointerover', noteIcons);
  listen('pointermove', event => {
    if (!isPicking()) return;
    if (isRegionMode) return region.move(event);
    onHover(pickedElement(event.target));
  });
  listen('pointerdown', event => {
    if (!isPicking() || !event.isTrusted || event.button !== 0) return;
    const element = pickedElement(event.target);
    if (!isRegionMode && !element) return;
    suppressClickUntil = event.timeStamp + clickFollowsMs;
    stop(event);
    if (isRegionMode) region.start(event);
    else if (element) onPick(element);
  });
  listen('pointerup', event => {
    if (!isPicking() || !region.isDraggedBy(event)) return;
    suppressClickUntil = event.timeStamp + clickFollowsMs;
    stop(event);
    const drawn = region.end(event);
    if (drawn) onRegion(drawn.locator, drawn.container);
  });
  listen('pointercancel', region.drop);
  listen('click', event => {
    if (event.timeStamp <= suppressClickUntil) stop(event);
  });
  listen('keydown', event => {
    // While Chinese is being typed, the key belongs to the input method.
    if (!isActive() || event.key !== 'Escape' || event.isComposing) return;
    stop(event);
    onCancel();
  });
  listen('scroll', boxes.redrawAuxiliarySelection);
  listen('resize', boxes.redrawAuxiliarySelection);
  // A field that is secret now may be showing its content by the time it is picked.
  for (const name of ['focusin', 'input'] as const) listen(name, event => void secrets.isSecret(event.target));

  return listeners;
}

function stop(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
