export { activateOnEnterOrSpace } from './activateOnEnterOrSpace';
export { isFirstClick } from './isFirstClick';
export { isComposing } from './keys';
export { listEntry, listFocus } from './listFocus';
export { type DropPlace, moveKey } from './moveKey';
export { onDragAbove } from './onDragAbove';
export { useDragReorder } from './useDragReorder';
export { useWindowPaste, useWindowShortcut } from './windowHooks';
