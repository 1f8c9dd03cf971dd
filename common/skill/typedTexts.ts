import type { ElementLocator } from '../locator';
import { isInNamedList, isListEntry, recordedKinds } from '../locator/listEntries';
import type { StepLocator } from './pageOperations';
import type { BrowserSkillStep } from './spec';
import { isRecord, textOf } from './values';

/** A text that was typed during a recording, with the placeholder that has replaced it. */
export interface TypedText {
  text: string;
  placeholder: string;
}
type Locator = Partial<ElementLocator>;

const buttons = /^(button|submit|reset)$/i;
const shownBy = ({ domText, text }: Locator) => textOf(domText || text).trim();
/** A code such as DD20260023. A word such as 同意 may be a remark as well as a link. */
const isCode = (text: string) => text.length > 3 && /\d/.test(text);

/** Whether a step chooses one of the suggestions that a field shows for what was typed, which the entry repeats. */
export function choosesSuggestion({ locator, ui }: Pick<BrowserSkillStep, 'locator' | 'ui'>): boolean {
  const kinds = recordedKinds(locator, ui);
  // What is inside an item of a list without a name can also belong to the page's menu.
  return isInNamedList(kinds) || isListEntry(kinds.slice(0, 1), true);
}

/** Whether a step chooses an entry of a list that says something else than what was typed to find it, for example a code or pinyin. */
const choosesFound = ({ action, locator, ui }: BrowserSkillStep) => action === 'click' && isListEntry(recordedKinds(locator, ui));

/** Puts the placeholder where the typed text stands. Whatever else would lead to the recorded element, without comparing its text, goes. */
function follow({ xpath: _path, textStable, fallbacks, ...locator }: Locator, typed: TypedText): Locator {
  const { text, placeholder } = typed;
  const filled: Locator = { ...locator };
  for (const name of ['domText', 'text', 'ariaLabel'] as const)
    if (typeof locator[name] === 'string') filled[name] = locator[name].replace(text, () => placeholder);
  if (textStable?.includes(text)) filled.textStable = textStable.replace(text, () => placeholder);
  const kept = (Array.isArray(fallbacks) ? fallbacks : []).filter(one => isRecord(one) && shownBy(one).includes(text));
  return { ...filled, ...(kept.length && { fallbacks: kept.map(one => follow(one, typed)) }) };
}

/** Where a target's record is told by a text that was typed to find it, each run's text tells it. */
export function followSearch<Target extends StepLocator | undefined>(target: Target, typed: TypedText[]): Target {
  if (!target?.anchors) return target;
  const anchors = target.anchors.map(anchor => {
    const same = typed.findLast(({ text }) => text === shownBy(anchor?.locator ?? {}));
    return same ? { ...anchor, locator: follow(anchor.locator, same) as ElementLocator } : anchor;
  });
  return { ...target, anchors };
}

/**
 * Where a step's target repeats what was typed, it is the suggestion chosen for it or the record found by it. Such a step follows the value
 * of each run: the recorded text would fit only one row of a sheet. `last` was typed by the step just before.
 */
export function followTypedTexts(step: BrowserSkillStep, typed: TypedText[], last?: TypedText): BrowserSkillStep {
  const { locator, intent } = step;
  if (!locator || typeof locator !== 'object' || typed.length === 0) return step;
  const own = followSearch(locator, typed);
  const shown = shownBy(locator);
  const isButton = [locator.tag, locator.role, locator.type].some(kind => buttons.test(kind ?? ''));
  const chosen = last && shown.includes(last.text) && choosesSuggestion(step) ? last : undefined;
  const repeated = chosen ?? typed.findLast(({ text }) => text === shown && isCode(text));
  if (!repeated && !isButton && last && shown && choosesFound(step))
    return { ...step, locator: { ...own, foundBy: { typed: last.placeholder, taught: last.text } } };
  if (!repeated || isButton) return { ...step, locator: own };

  // What else the entry says, such as the name beside a code, fits only the taught value.
  const foundBy = chosen && shown !== chosen.text ? { typed: chosen.placeholder, taught: chosen.text } : undefined;
  const followed = { ...follow(own, repeated), ...(foundBy && { foundBy }) };
  // Whoever typed a part of a name to find it may have whole names in the sheet.
  const { tag, role, scope, inFrame, frameUrl } = locator;
  const whole = { tag, role, scope, inFrame, frameUrl, domText: repeated.placeholder };
  return {
    ...step,
    intent: intent?.replace(shown, () => repeated.placeholder),
    locator: { ...followed, fallbacks: [...(followed.fallbacks ?? []), ...(shown === repeated.text ? [] : [whole])] },
  };
}

/** Short numbers and single letters can stand elsewhere by chance. A Chinese character often finds the entry of a list. */
export const isDistinctive = (text: string) => /\p{sc=Han}/u.test(text) || text.length > (/\p{L}/u.test(text) ? 1 : 3);
