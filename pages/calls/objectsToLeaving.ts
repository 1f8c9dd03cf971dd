/** Whether a document wants to keep its user, as browsers ask it before they close a page. Nothing is closed. */
export default function objectsToLeaving(): boolean {
  if (!navigator.userActivation.hasBeenActive) return false; // browsers ignore such a document too
  const event = document.createEvent('BeforeUnloadEvent');
  event.initEvent('beforeunload', false, true);
  dispatchEvent(event);
  return event.defaultPrevented || event.returnValue !== '';
}
