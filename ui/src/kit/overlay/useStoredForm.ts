import { useCallback, useEffect, useRef } from 'react';
import { mergeChanges } from '../data/mergeChanges';
import type { Outcome } from '../data/outcome';
import { useLatest } from '../data/useLatest';
import type { FormStore } from '../form/fields';
import { overStored, type StoredRecord } from './storedRecord';

/**
 * Takes others' changes to a record over into its open form. The record is read when the form opens; the returned function reads it again
 * before a save and returns the values to send.
 */
export function useStoredForm<Form extends object>(form: FormStore<Form>, stored: StoredRecord<Form> | undefined) {
  const latest = useLatest({ form, stored });
  const sent = useRef<Form>(undefined);

  useEffect(() => {
    let open = true;
    const show = (current: Form) => {
      const { form, stored } = latest.current;
      const { value, clashes } = mergeChanges(form.start, form.values, current, stored);
      if (open && !clashes.length) form.reset(current, value);
    };
    // The form has the values of the list already; before it is saved, the record is read again anyway.
    latest.current.stored?.read().then(show, () => undefined);
    return () => {
      open = false;
    };
  }, [latest]);

  return useCallback(async (): Promise<Outcome<Form>> => {
    const { form, stored } = latest.current;
    if (!stored) return { ok: true, value: form.values };
    const merged = await overStored(form.start, form.values, stored, sent.current);
    if (!merged.ok) return merged;
    const { value, current } = merged.value;
    form.reset(current, value);
    sent.current = value;
    return { ok: true, value };
  }, [latest]);
}

/**
 * For a form that shows only part of its record: `latest` is the record as it was last read, from which a save takes the fields that the
 * form doesn't show.
 */
export function useStoredRow<Row, Form>(opened: Row | undefined, read: (opened: Row) => Promise<Row>, toForm: (row: Row) => Form) {
  const latest = useRef(opened);
  async function readForm(row: Row) {
    latest.current = await read(row);
    return toForm(latest.current);
  }
  return { latest, stored: opened && { read: () => readForm(opened) } };
}
