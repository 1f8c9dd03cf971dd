import type { DragEvent, KeyboardEvent } from 'react';
import { clamp } from '../../../../../common/clamp';
import { isComposing } from '../../../kit';

const namedKey = /^(F([1-9]|1[0-2])|Enter|Tab|Escape|Backspace|Delete|Insert|Home|End|Page(Up|Down)|Arrow(Up|Down|Left|Right))$/;

/** Uses the row as the drag image, anchored where the pointer grabbed it. */
export function startStepRowDrag({ dataTransfer, currentTarget, clientX, clientY }: DragEvent<HTMLElement>, stepId: string) {
  dataTransfer.effectAllowed = 'move';
  dataTransfer.setData('text/plain', stepId);
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  dataTransfer.setDragImage?.(currentTarget, clamp(clientX - left, 0, width), clamp(clientY - top, 0, height));
}

export function dropPosition({ currentTarget, clientY }: DragEvent<HTMLElement>): 'before' | 'after' {
  const { top, height } = currentTarget.getBoundingClientRect();
  return clientY >= top + height / 2 ? 'after' : 'before';
}

/** The name under which a pressed key is stored; empty for a key that is typing or editing the field. */
export function readShortcutKey(event: KeyboardEvent, hasValue: boolean): string {
  const { key } = event;
  const hasModifier = event.ctrlKey || event.metaKey || event.altKey || event.shiftKey;
  if (isComposing(event) || (hasValue && !hasModifier && (key === 'Backspace' || key === 'Delete'))) return '';
  if (key === ' ' || key === 'Spacebar') return 'Space';
  return (hasModifier && key.length === 1) || namedKey.test(key) ? key : '';
}
