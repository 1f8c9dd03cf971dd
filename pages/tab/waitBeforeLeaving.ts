/**
 * While a document that wants to keep its user opens another address, calls `wait`, which returns once the user has answered. Leaving by the
 * browser's own buttons doesn't come here: the runtime gives the document no time for it. Frames of other sites can't be heard, so `onOpening`
 * reports where the whole page is going, if that is an address alone.
 */
export function waitBeforeLeaving(wait: (isAskedFor: boolean) => void, onOpening: (url: string) => void) {
  function leaving(event: BeforeUnloadEvent) {
    const { hasBeenActive } = (event.currentTarget as Window).navigator.userActivation;
    if (hasBeenActive && (event.defaultPrevented || event.returnValue !== '')) wait(navigator.userActivation.isActive);
  }
  navigation.addEventListener('navigate', ({ destination, formData }) => {
    if (destination.sameDocument) return;
    if (window === top && !formData) onOpening(destination.url);
    const left = [window, ...framesIn(window)]; // the documents in its frames go with it
    for (const view of left) view.addEventListener('beforeunload', leaving); // now, to hear it after all listeners of the page
    setTimeout(() => {
      for (const view of left) view.removeEventListener('beforeunload', leaving);
    });
  });
}

/** Without those of other sites, which can't be reached. */
function framesIn(view: Window): Window[] {
  return Array.from({ length: view.length }, (_, place) => view[place]).flatMap(frame => {
    try {
      return frame.document ? [frame, ...framesIn(frame)] : [];
    } catch {
      return [];
    }
  });
}
