import { listenInBlankFrames } from '../tab/blankFrames';
import type { CaptureParts } from './captureParts';
import { createUserEvents } from './userEvents';

/** Listens to the user in this document while it is recorded. Create it before the page's own scripts run. */
export function createCapture(parts: CaptureParts) {
  const { session } = parts;
  const events = createUserEvents(parts);
  /** Set while this page is recorded. */
  let listening: AbortController | undefined;

  // Registered before any of the page's listeners, or the page would act on a click that is held back.
  window.addEventListener('click', event => listening && events.onClick(event), true);
  window.addEventListener('dblclick', event => listening && events.onDoubleClick(event), true);

  return {
    attach() {
      if (listening) return;
      listening = new AbortController();
      const options = { capture: true, signal: listening.signal };
      for (const [name, listener] of Object.entries(events.inDocument)) document.addEventListener(name, listener as EventListener, options);
      for (const [name, listener] of Object.entries(events.inWindow)) window.addEventListener(name, listener, options);
      listenInBlankFrames({ ...events.inDocument, click: events.onClick }, listening.signal);
      for (const field of document.querySelectorAll('input[type="password" i]')) session.isSecret(field);
      events.begin();
    },
    flush() {
      if (listening) events.flush();
    },
    detach() {
      if (!listening) return;
      listening.abort();
      listening = undefined;
      events.end();
      session.state.activeIterationCapture = null;
    },
  };
}
