import type { PageTarget } from './chromiumProcess';

type PopupTaker = (target: PageTarget, close: (targetId: string) => void) => void;

// A file without imports: windows and sessions know each other, and both are there when this is.
let takePopup: PopupTaker = (target, close) => close(target.id);

/** Hears of every page that a page opened. */
export const onPopup = (take: PopupTaker) => void (takePopup = take);
export const popupOpened: PopupTaker = (target, close) => takePopup(target, close);
