import { clamp } from '../../common/clamp';
import { clip } from '../locator';
import type { NodeContext } from './nodeContext';

const selectedRange = () => {
  const selection = getSelection();
  const range = selection?.isCollapsed === false && selection.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && ([range.startContainer, range.startOffset, range.endContainer, range.endOffset] as const);
};

/** Tells what the user selects between pressing and releasing the mouse button. */
export function createTextSelection() {
  let before: ReturnType<typeof selectedRange>;
  return {
    begin() {
      before = selectedRange();
    },
    /** The text that has been selected since; undefined if the selection is an older one. */
    end(): NodeContext | undefined {
      const selected = selectedRange();
      const isNew = selected?.some((value, index) => value !== before?.[index]);
      return isNew ? selectionContext() : undefined;
    },
  };
}

/** The selected text, with its position inside the element that contains all of it. */
function selectionContext(): NodeContext | undefined {
  const selection = getSelection();
  if (!selection || selection.isCollapsed || !selection.rangeCount) return undefined;
  const selectionText = clip(selection.toString(), 500);
  const range = selection.getRangeAt(0);
  const node = range.commonAncestorContainer;
  const el = node instanceof Element ? node : node.parentElement;
  if (!selectionText || !el) return undefined;
  const box = range.getBoundingClientRect();
  const outer = el.getBoundingClientRect();
  if (!box.width || !box.height || !outer.width || !outer.height) return undefined;
  const region = {
    xRatio: clamp((box.left - outer.left) / outer.width, 0, 1),
    yRatio: clamp((box.top - outer.top) / outer.height, 0, 1),
    widthRatio: clamp(box.width / outer.width, 0.001, 1),
    heightRatio: clamp(box.height / outer.height, 0.001, 1),
  };
  return { kind: 'selection', el, x: box.right, y: box.bottom, selectionText, region };
}

/** Removes a selection, but not the caret of a field in which the user is typing. */
export function clearTextSelection() {
  const selection = getSelection();
  if (!selection?.isCollapsed) selection?.removeAllRanges();
}
