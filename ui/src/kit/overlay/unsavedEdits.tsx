import { createContext, type ReactNode, useCallback, useContext, useEffect, useId, useMemo } from 'react';
import { useLatest } from '../data/useLatest';
import { desktopBridge } from '../desktopBridge';
import { confirm, type Question } from './questions';

/** True, or a question worded for the form, while something would be lost. */
export type Unsaved = boolean | Partial<Question> | undefined;

interface Edits {
  places: readonly string[];
  question(): Question;
  staysOpen: boolean;
}

const edits = new Set<Edits>();
const Places = createContext<readonly string[]>([]);

const wordingOf = (unsaved: Unsaved): Question => ({
  title: '放弃未保存的修改？',
  message: '填写的内容还没有保存，离开后会丢失。',
  confirmText: '放弃修改',
  danger: true,
  ...(typeof unsaved === 'object' && unsaved),
});

/** True while a confirmed action runs, so that the steps inside it don't ask again. */
let confirmed = false;
let asking = false;

async function askAndRun(question: Question, leave: () => void): Promise<void> {
  if (asking) return;
  asking = true;
  const discard = await confirm(question);
  asking = false;
  if (!discard) return;
  confirmed = true;
  try {
    leave();
  } finally {
    confirmed = false;
  }
}

/** The browser, or the main process, then asks with a question of its own. */
const askBeforeUnload = (event: Event) => event.preventDefault();

/** Guards the page itself while there are edits. */
function guardPage(on: boolean): void {
  if (on) window.addEventListener('beforeunload', askBeforeUnload);
  else window.removeEventListener('beforeunload', askBeforeUnload);
  desktopBridge?.setUnsavedEdits?.(on);
}

function register(mine: Edits): () => void {
  edits.add(mine);
  if (edits.size === 1) guardPage(true);
  return () => {
    if (edits.delete(mine) && !edits.size) guardPage(false);
  };
}

/** After the user has given them up, for an action that takes the page away later, such as a reload. */
export function forgetEdits(): void {
  edits.clear();
  guardPage(false);
}

/** A part of the window that can be closed or replaced by itself: a section, an application, a module. */
export function EditsPlace({ name, children }: { name: string; children: ReactNode }) {
  const around = useContext(Places);
  const places = useMemo(() => [...around, name], [around, name]);
  return <Places value={places}>{children}</Places>;
}

/**
 * For an editor that fills a page: while `unsaved`, everything that would discard it asks first. The returned function does the same for
 * the editor's own way out: `<Button onClick={() => leave(onBack)}>返回</Button>`.
 *
 * With `staysOpen`, the module with the editor stays mounted while the user works in another one, and only closing the application asks.
 */
export function useUnsavedEdits(unsaved: Unsaved, { staysOpen = false } = {}): (leave: () => void) => void {
  return useEdits(unsaved, useContext(Places), staysOpen);
}

function useEdits(unsaved: Unsaved, places: readonly string[], staysOpen = false): (leave: () => void) => void {
  const latest = useLatest(unsaved);
  const changed = !!unsaved;
  useEffect(() => {
    if (!changed) return;
    return register({ places, staysOpen, question: () => wordingOf(latest.current) });
  }, [changed, staysOpen, places, latest]);
  return useCallback(
    leave => {
      if (!latest.current || confirmed) leave();
      else void askAndRun(wordingOf(latest.current), leave);
    },
    [latest],
  );
}

/** For an overlay: `close` asks when the overlay is `unsaved`, or something inside its `EditsPlace` is. */
export function useGuardedClose(unsaved: Unsaved, onClose: () => void): { place: string; close(): void } {
  const place = useId();
  const around = useContext(Places);
  useEdits(
    unsaved,
    useMemo(() => [...around, place], [around, place]),
  );
  return { place, close: () => confirmLeaving(onClose, place) };
}

/** Closes the overlay around a component as its ✕ does. */
export const CloseOverlay = createContext(() => {});

/** Runs `leave` at once, or after a confirmation when it would discard edits in this place (anywhere, without `place`). */
export function confirmLeaving(leave: () => void, place?: string): void {
  const question = questionBeforeLeaving(place);
  if (!question || confirmed) leave();
  else void askAndRun(question, leave);
}

/** For an action that asks about more than edits: their part of its question, or undefined if there are none. */
export function questionBeforeLeaving(place?: string): Question | undefined {
  const lost = editsIn(place);
  return lost.length > 1 ? wordingOf(true) : lost[0]?.question();
}

const editsIn = (place?: string) => [...edits].filter(({ places }) => place === undefined || places.includes(place));

/** True if the place has edits, and all of them can stay open while it is hidden. */
export function canStayOpen(place: string): boolean {
  const found = editsIn(place);
  return found.length > 0 && found.every(({ staysOpen }) => staysOpen);
}
