import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { BrowserSkill } from '../../../../../common/api/browser';
import { automationApi } from '../../../api/browser';
import { isComposing } from '../../../kit';

/** `start` is the position of the "/" or "@"; a list opened by a button has none. */
interface Opening {
  start?: number;
  query: string;
}

/** A list of suggestions above the composer: whether it is open, what it offers, and its keys. An Enter that comes while it loads waits for it. */
export function useSuggestions<Item>(
  candidatesFor: (query: string) => Item[],
  insert: (item: Item, start?: number) => void,
  loading: boolean,
  /** Called when an Enter has waited for a list that then offers nothing. */
  onNoMatch?: () => void,
) {
  const [opening, setOpening] = useState<Opening>();
  const [highlight, setHighlight] = useState(0);
  // The list follows the text at low priority, so a key can arrive before it is drawn.
  const latest = useRef<Opening>(undefined);
  const entered = useRef<Opening>(undefined);
  const candidates = opening ? candidatesFor(opening.query) : [];
  const index = Math.max(0, Math.min(highlight, candidates.length - 1));

  function show(next: Opening | undefined) {
    latest.current = next;
    setOpening(next);
    setHighlight(0);
  }
  function pick(item: Item) {
    insert(item, latest.current?.start);
    show(undefined);
  }

  useEffect(() => {
    const current = latest.current;
    if (loading || !current || entered.current !== current) return;
    const [first] = candidatesFor(current.query);
    if (first) pick(first);
    else onNoMatch?.();
  }, [loading]);

  /** True when the list handled the key. */
  function handleKey(event: KeyboardEvent): boolean {
    const current = latest.current;
    if (!current || isComposing(event)) return false;
    const offered = candidatesFor(current.query);
    const place = current === opening ? index : 0;
    const pickHighlighted = () => pick(offered[place]);
    const withCandidates: Record<string, () => void> = {
      ArrowDown: () => setHighlight(place + 1),
      ArrowUp: () => setHighlight(place - 1),
      Enter: pickHighlighted,
      ...(current.start !== undefined && { Tab: pickHighlighted }),
    };
    const whileLoading: typeof withCandidates = { Enter: () => (entered.current = current) };
    const keys = offered.length > 0 ? withCandidates : loading && !event.shiftKey ? whileLoading : {};
    const act = event.key === 'Escape' ? () => show(undefined) : keys[event.key];
    if (!act) return false;
    event.preventDefault();
    act();
    return true;
  }

  return { opening, candidates, index, show, pick, setHighlight, handleKey };
}

/** The user's enabled automations. `load` fetches them until it has succeeded once. */
export function useAutomations() {
  const [skills, setSkills] = useState<BrowserSkill[]>();
  const [hasFailed, setHasFailed] = useState(false);
  const isRequested = useRef(false);
  async function load() {
    if (isRequested.current) return;
    isRequested.current = true;
    setHasFailed(false);
    const answer = await automationApi.listBrowserSkills({ pageSize: 50 }).catch(() => undefined);
    isRequested.current = answer !== undefined;
    setSkills(answer?.skills.filter(skill => skill.isEnabled));
    setHasFailed(!answer);
  }
  // Also before `load` has been drawn: a key can arrive earlier.
  return { skills: skills ?? [], loading: !skills && !hasFailed, load };
}
