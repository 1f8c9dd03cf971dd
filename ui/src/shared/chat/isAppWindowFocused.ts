import { qiwu } from '../../host/desktop';

// The page's own focus is unreliable in the desktop window, because any native view takes it.
let windowFocused = true;
const note = (focused: boolean) => {
  windowFocused = focused;
};
qiwu?.onWindowFocus(note);
qiwu?.windowIsFocused().then(note, () => {}); // corrected by the next focus change

export const isAppWindowFocused = (): boolean => (qiwu ? windowFocused : document.visibilityState === 'visible' && document.hasFocus());
