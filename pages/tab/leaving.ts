/**
 * While a document that wants to keep its user opens another address, calls `wait`, which returns once the user has answered. Leaving by the
 * browser's own buttons doesn't come here: the runtime gives the document no time for it.
 */
export function waitBeforeLeaving(wait: (isAskedFor: boolean) => void) {
  function leaving(event: BeforeUnloadEvent) {
    const { hasBeenActive, isActive } = navigator.userActivation;
    if (hasBeenActive && (event.defaultPrevented || event.returnValue !== '')) wait(isActive);
  }
  navigation.addEventListener('navigate', ({ destination }) => {
    if (destination.sameDocument) return;
    addEventListener('beforeunload', leaving); // now, to hear it after all listeners of the page
    setTimeout(() => removeEventListener('beforeunload', leaving));
  });
}
