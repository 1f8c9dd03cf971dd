import { useEffect, useRef } from 'react';
import { isEqual } from '../data/isEqual';
import { mergeChanges } from '../data/mergeChanges';
import type { FormStore } from './fields';

/** Adapts what the user has typed to a new start. */
export type FollowStart<Form> = (typed: Form, before: Form, start: Form) => Form;

/**
 * While the form is open, a changed `start` replaces the old one below what the user has typed. A line that it no longer has disappears,
 * also if the user has changed it: its figures would be out of date.
 */
export function useFollowedStart<Form extends object>(form: FormStore<Form>, start: Form, follows: boolean | FollowStart<Form>): void {
  const taken = useRef(start);
  useEffect(() => {
    if (!follows || isEqual(taken.current, start)) return;
    taken.current = start;
    const typed = mergeChanges(form.start, form.values, start, { takesTheirs: ({ current }) => current === undefined }).value;
    form.reset(start, typeof follows === 'function' ? follows(typed, form.values, start) : typed);
  });
}
