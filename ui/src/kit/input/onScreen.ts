/** True while an element can be used: shown, not in a hidden tab, and not covered by a dialog. */
export function isOnScreen(element: Element | null | undefined): boolean {
  return (
    !!element?.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[aria-hidden="true"], [inert]')
  );
}
