export { activateOnEnterOrSpace } from './activateOnEnterOrSpace';
export { isComposing } from './keys';
export { moveKey, type Place } from './moveKey';
export { useDragReorder } from './useDragReorder';
export { useWindowPaste, useWindowShortcut } from './windowHooks';
