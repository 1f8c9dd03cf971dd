import { useEffect, useRef } from 'react';
import { isEqual } from '../data/isEqual';
import { mergeChanges } from '../data/mergeChanges';
import type { FormStore } from './fields';

/** While the form is open, a changed `start` replaces the old one below what the user has typed. */
export function useFollowedStart<Form extends object>(form: FormStore<Form>, start: Form, follows: boolean): void {
  const taken = useRef(start);
  useEffect(() => {
    if (!follows || isEqual(taken.current, start)) return;
    taken.current = start;
    form.reset(start, mergeChanges(form.start, form.values, start).value);
  });
}
