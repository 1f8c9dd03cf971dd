import { qiwu } from '../../host/desktop';

// The page's own focus is no guide in the desktop window: it is lost to every native view.
let windowFocused = true;
const note = (focused: boolean) => {
  windowFocused = focused;
};
qiwu?.onWindowFocus(note);
qiwu?.windowIsFocused().then(note, () => {}); // the next change of focus tells it

export const isAppWindowFocused = (): boolean => (qiwu ? windowFocused : document.visibilityState === 'visible' && document.hasFocus());
