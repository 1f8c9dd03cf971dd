import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { saveErrorOf } from '../data/errorTexts';
import { useLatest } from '../data/useLatest';
import { toast } from '../layout';
import type { Choice } from './fields';
import { isEntering, returnToField } from './nextField';
import { useFetchedChoices } from './useFetchedChoices';

export interface SearchChoiceOptions {
  value: string;
  onChange(next: string): void;
  options: Choice[] | ((typed: string, signal: AbortSignal) => Promise<Choice[]>);
  /** Also receives the chosen option, or undefined when the field is cleared. */
  onPick?(option: Choice | undefined): void;
  /** Creates an entry from a typed name; resolves to undefined if none was created. */
  onCreate?(name: string): Promise<Choice | undefined>;
  /** Allows any text; the value is then the text, even for a picked option. */
  freeText?: boolean;
  /** What is shown for a stored value that is not among the options. */
  chosenLabel?: string;
}

/** An option, or the offer to create one of the typed name. */
export type Entry = Choice & { creates?: string };

const plain = (text: string) => text.normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase().trim();
export const textOf = (option: Choice) => option.searchText ?? option.label;
const namesOf = (option: Choice) => [textOf(option), option.label, ...(option.names ?? [])];

/** The state behind a `SearchSelect`: what is typed, listed, chosen and being created. */
export function useSearchChoice({ value, onChange, options: source, onPick, onCreate, freeText, chosenLabel }: SearchChoiceOptions) {
  const fetched = useFetchedChoices(typeof source === 'function' ? source : undefined);
  const [made, setMade] = useState<Choice[]>([]);
  const [picked, setPicked] = useState<Choice>();
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const [creating, setCreating] = useState(false);
  const [typed, setTyped] = useState('');
  /** The search text, until an option is chosen. */
  const [searched, setSearched] = useState<string>();
  /** Enter was pressed while this text was being searched; the field may have been left since. */
  const [entered, setEntered] = useState<{ text: string; left?: boolean }>();
  const [open, setOpen] = useState(false);
  const byArrowKey = useRef(false);
  const running = useRef(false);
  const createdIn = useRef<HTMLElement>(null);

  const given = typeof source === 'function' ? fetched.options : source;
  // From then on the owner of the list decides whether an entry that was created here is offered.
  const isGiven = (option: Choice) => typeof source !== 'function' && source.some(other => other.value === option.value);
  if (made.some(isGiven)) setMade(made.filter(option => !isGiven(option)));
  const listed: Entry[] = [...given, ...made.filter(option => !given.some(other => other.value === option.value))];
  const known = listed.find(option => option.value === value) ?? (picked?.value === value ? picked : undefined);
  const hasChoice = !!known || !!value;
  const { label, searchText } = known ?? { label: chosenLabel ?? '' };
  // The Autocomplete takes another object for another choice, and then replaces what is being typed.
  const chosen = useMemo((): Entry | null => (hasChoice ? { value, label, searchText } : null), [hasChoice, value, label, searchText]);
  const isTree = listed.some(option => option.depth);
  // The owner of the value may trim it, but the space between two words must stay while the second is typed.
  const freeInput = typed.trim() === value ? typed : value;

  const isTyped = !!searched?.trim();
  const unsettled = !freeText && searched !== undefined && searched.trim() !== (chosen ? textOf(chosen).trim() : '');
  const named = (text: string) => listed.filter(option => namesOf(option).some(name => name.trim() === text));

  function pick(option: Entry | null) {
    setOpen(false);
    setEntered(undefined);
    setSearched(undefined);
    setPicked(option ?? undefined);
    onChange(option ? (freeText ? textOf(option) : option.value) : '');
    onPick?.(option ?? undefined);
  }

  const latestPick = useLatest(pick);

  async function create(typed: string) {
    if (running.current) return;
    running.current = true;
    createdIn.current = document.activeElement as HTMLElement | null;
    setCreating(true);
    try {
      const option = await onCreate!(typed);
      if (!option) return;
      setMade(old => [...old.filter(other => other.value !== option.value), option]);
      // The user may have changed other fields meanwhile.
      latestPick.current(option);
    } catch (failure) {
      toast.error(saveErrorOf(failure, '新建失败'));
    } finally {
      running.current = false;
      // A field that is disabled for less than a frame keeps the focus, but the Autocomplete takes no more text from it.
      if (createdIn.current === document.activeElement) createdIn.current?.blur();
      setCreating(false);
    }
  }
  useEffect(() => {
    if (creating) return;
    returnToField(createdIn.current);
    createdIn.current = null;
  }, [creating]);

  function shownFor(typed: string): Entry[] {
    const wanted = plain(typed);
    // While the server searches, the options are still those for an earlier text.
    const isFound = typeof source === 'function' && !fetched.loading;
    const fits = wanted
      ? listed.filter(option => isFound || namesOf(option).some(name => plain(name).includes(wanted)))
      : withoutCollapsed(listed, collapsed);
    const fresh = typed.trim();
    const isNew = onCreate && fresh && !fetched.loading && named(fresh).length === 0;
    return isNew ? [...fits, { value: '\0create', label: fresh, creates: fresh }] : fits;
  }

  /** What is saved must match what the field shows, so a fully typed name counts as chosen. */
  function takeTypedName() {
    if (freeText) endFreeText();
    else if (unsettled) takeNamed(searched);
  }

  function takeNamed(text: string): boolean {
    const [option, ...others] = named(text.trim());
    if (!option || option.disabled || others.length > 0) return false;
    pick(option);
    return true;
  }

  /** Ends a text that the user has entered. Returns whether it names an option. */
  function settle(text: string): boolean {
    const isNamed = takeNamed(text);
    if (!isNamed && freeText) setSearched(undefined);
    return isNamed;
  }

  /**
   * Enter means the option that the typed text names, which the server may still be searching; an option that is only highlighted because
   * it is the first comes after that. Returns whether Enter has been handled.
   */
  function enter(): boolean {
    if (!searched?.trim() || byArrowKey.current) return false;
    if (fetched.loading) {
      setEntered({ text: searched });
      return true;
    }
    return settle(searched);
  }
  // At once: what is typed in between belongs to the next choice.
  useLayoutEffect(() => {
    if (!entered || fetched.loading) return;
    setEntered(undefined);
    if (!settle(entered.text) && entered.left) endSearch();
  });

  /** A free text that was left or sent is complete, so it means the option that it names. What comes after it is another text. */
  function endFreeText() {
    if (!searched?.trim()) return;
    if (fetched.loading) setEntered({ text: searched, left: true });
    else settle(searched);
  }

  function endSearch() {
    fetched.type('');
    setSearched(undefined);
  }

  /** `undefined` ends the search: the field has restored its value's text. */
  function type(text: string | undefined) {
    if (text === undefined && entered) return setEntered({ ...entered, left: true });
    byArrowKey.current = false;
    setEntered(undefined);
    if (text === undefined) return endSearch();
    fetched.type(text);
    setSearched(text);
    if (!freeText) return;
    setTyped(text);
    onChange(text);
  }

  function choose(option: Entry | string | null) {
    if (typeof option === 'string') onChange(option);
    else if (option?.creates) void create(option.creates);
    else pick(option);
  }

  // The chosen option is always among them, so that the field accepts it; `shownFor` decides what is drawn.
  const accepted = chosen && !known ? [...listed, chosen] : listed;
  const branches = isTree ? { collapsed, onToggle: setCollapsed } : undefined;
  const popup = {
    open,
    onOpen() {
      if (isEntering()) return;
      setOpen(true);
      fetched.open();
    },
    onClose: () => setOpen(false),
    onHighlightChange(_event: unknown, _option: unknown, reason: string) {
      byArrowKey.current = reason === 'keyboard';
    },
  };
  return {
    fetched,
    accepted,
    chosen,
    freeInput,
    isTyped,
    isEntered: !!entered,
    unsettled,
    creating,
    branches,
    popup,
    shownFor,
    type,
    choose,
    enter,
    endFreeText,
    takeTypedName,
  };
}

/** Parents come before their children, so one pass hides whole branches. */
function withoutCollapsed(options: Entry[], collapsed: ReadonlySet<string>): Entry[] {
  const hidden = new Set<string>();
  return options.filter(option => {
    const below = option.parentValue !== undefined && (collapsed.has(option.parentValue) || hidden.has(option.parentValue));
    if (below) hidden.add(option.value);
    return !below;
  });
}
