/**
 * Runs once no mouse button is held down: at once, or after the click that is under way. What grows when a field is left, such as its error
 * text, must not move a button between its press and its release, or the click is lost.
 */
export function afterPress(run: () => void): void {
  // At the time of a blur, only a press of the pointer makes an element active.
  if (!document.querySelector(':active')) {
    run();
    return;
  }
  const released = new AbortController();
  const onRelease = () => {
    released.abort();
    setTimeout(run); // the click follows in the same task
  };
  for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, onRelease, { capture: true, signal: released.signal });
}
