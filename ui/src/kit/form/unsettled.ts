import type { SyntheticEvent } from 'react';
import { toast } from '../layout/toast';

/** Marks the input of a field whose text differs from its value; `problem` says what the user has to do. */
export const unsettledMark = (problem: string | false) => (problem ? { 'data-unsettled': problem } : undefined);

/** Returns true if a field in `scope` shows text that would not be saved, after focusing it and showing its problem. */
export function stopAtUnsettled(scope: Element | null): boolean {
  const field = scope?.querySelector<HTMLElement>('[data-unsettled]');
  if (!field) return false;
  field.focus();
  toast.error(field.dataset.unsettled!);
  return true;
}

/**
 * For `onClickCapture` of what saves fields elsewhere on the page, or replaces them with others: it does nothing while a field of the
 * page, dialog or application around it is unsettled.
 */
export function guardFields(event: SyntheticEvent<HTMLElement>): void {
  const around = '[data-personnel-page], [data-overlay-body], [data-desktop-application-workspace]';
  if (stopAtUnsettled(event.currentTarget.closest(around))) stop(event);
}

/** For `onClickCapture` of a footer: its main button does nothing while a field in the footer's parent is unsettled. */
export function guardMainButton(event: SyntheticEvent<HTMLElement>): void {
  const button = (event.target as Element).closest('.MuiButton-contained');
  if (!button || !event.currentTarget.contains(button) || !stopAtUnsettled(event.currentTarget.parentElement)) return;
  stop(event);
}

function stop(event: SyntheticEvent): void {
  event.preventDefault();
  event.stopPropagation();
}
