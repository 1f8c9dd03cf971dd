import type { UiSnapshot } from '../locator';
import { isInCalendar, isListEntry, recordedKinds } from '../locator/listEntries';
import { inFormOf } from './dateForm';
import { calledAs, shownNameOf } from './fieldName';
import { indexSteps } from './run';
import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition, Variables } from './spec';
import { hasPlaceholder, recordOf, textOf } from './values';

type Changes = Partial<BrowserSkillStep>;

/** A choice of the demonstration that the rows of a sheet can make differently. */
interface RecordedChoice {
  name: string;
  definition: ParamDefinition;
  /** What becomes of the steps if the rows give the value, by the steps' ids. */
  changes: Record<string, Changes>;
}

/** A step as these rules read it: other versions may have stored its fields in another form. */
function readStep(step: BrowserSkillStep): BrowserSkillStep {
  return { ...step, locator: recordOf(step.locator), ui: recordOf(step.ui) as UiSnapshot };
}

const shownBy = ({ locator = {} }: BrowserSkillStep) => textOf(locator.domText || locator.text).trim();

/** Whether a click chooses an entry of the list that the click before it has opened. */
const isEntry = ({ locator, ui }: BrowserSkillStep) => isListEntry(recordedKinds(locator, ui), true);
const isCalendarClick = ({ locator, ui }: BrowserSkillStep) => isInCalendar(recordedKinds(locator, ui));
const isDay = (step: BrowserSkillStep) => /^\d{1,2}$/.test(shownBy(step));

/** The clicks at the beginning that pass a test. */
function leading(steps: BrowserSkillStep[], test: (step: BrowserSkillStep) => boolean): BrowserSkillStep[] {
  const end = steps.findIndex(step => !isClick(step) || !test(step));
  return steps.slice(0, end < 0 ? undefined : end);
}

/** Chooses the entry with another text. Whatever else would lead to the recorded entry goes. */
function entryCalled(step: BrowserSkillStep, value: string): Changes {
  if (step.action === 'select') return { intent: `选择「${value}」`, value: '', optionText: value };
  const { tag, role, scope, inFrame, frameUrl, toggle, wantChecked } = step.locator ?? {};
  const text = shownBy(step) ? { domText: value } : { labelText: value };
  return { intent: `选择「${value}」`, locator: { tag, role, scope, inFrame, frameUrl, toggle, wantChecked, ...text } };
}

interface FoundChoice {
  /** Missing if a row can't make the choice. */
  definition?: ParamDefinition;
  changes: RecordedChoice['changes'];
  /** How many steps belong to it. */
  length: number;
}
type Finder = (steps: BrowserSkillStep[], name: string) => FoundChoice | undefined;

/** No choice takes more steps. */
const maxLength = 30;
const isClick = (step?: BrowserSkillStep) => step?.action === 'click';

/** Whether a click opens a menu of commands rather than the list of a field. */
const opensMenu = ({ locator }: BrowserSkillStep) =>
  /^(a|button)$/.test(locator?.tag ?? '') && !/^(combobox|listbox)$/.test(locator?.role ?? '');

/** The steps that choose in the list at the beginning: the one of a native list, or the clicks on a drawn one's entries. */
function entriesAt([field, ...others]: BrowserSkillStep[]): BrowserSkillStep[] {
  if (field?.action === 'select') return hasPlaceholder(textOf(field.optionText)) ? [] : [field];
  return isClick(field) && !isEntry(field) && !opensMenu(field) ? leading(others, isEntry) : [];
}

const lengthOf = (list: BrowserSkillStep[]) => list.length + (list[0].action === 'select' ? 0 : 1);

/** A year, a month and a day in lists of one name: none of them has the date of a row as an entry. */
const findDateLists: Finder = steps => {
  const nameOf = ({ locator, ui }: BrowserSkillStep) => shownNameOf(locator, ui);
  const chosen: string[] = [];
  let length = 0;
  while (steps[length]) {
    const entries = entriesAt(steps.slice(length));
    if (entries.length === 1 && nameOf(steps[length]) === nameOf(steps[0])) {
      chosen.push(textOf(entries[0].optionText) || shownBy(entries[0]));
      length += lengthOf(entries);
    } else if (length > 0 && steps[length].action === 'key')
      length++; // whoever chooses by keys passes other entries
    else break;
  }
  return /(^|\|)\d{4}年?\|\d{1,2}月?(\||$)/.test(chosen.join('|')) ? { changes: {}, length } : undefined;
};

/** Lists without a caption belong to the one before them: the towns beside the provinces. */
const findList: Finder = (steps, name) => {
  const entries = entriesAt(steps);
  if (entries.length === 0) return undefined;
  let length = lengthOf(entries);
  while (steps[0].ui?.caption && steps[length] && !steps[length].ui?.caption && !steps[length].locator?.labelText) {
    const more = entriesAt(steps.slice(length));
    if (more.length === 0) break;
    entries.push(...more);
    length += lengthOf(more);
  }
  const levels = entries.length;
  const valueAt = (level: number) => `{{${levels > 1 ? `${levelsName(name)}.${level}` : name}}}`;
  return {
    definition: { choice: 'option', levels },
    changes: Object.fromEntries(entries.map((entry, level) => [entry.id, entryCalled(entry, valueAt(level))])),
    length,
  };
};

const findCalendar: Finder = ([field, ...others], name) => {
  const days = isClick(field) ? leading(others, isCalendarClick) : [];
  if (days.filter(isDay).length !== 1) return undefined;
  // A button that shows the date takes no typed one either.
  if (field.ui?.readOnly || field.locator?.tag === 'button') return { changes: {}, length: days.length + 1 };
  const [first, ...unused] = days;
  const locator = { ...field.locator, ...calledAs(field) };
  return {
    definition: { choice: 'date' },
    changes: {
      // Without its surroundings the step counts as not recorded: a read-only field shows what it is given, but the page doesn't know of it.
      [field.id]: { action: 'input', intent: `填入「{{${name}}}」`, value: `{{${name}}}`, locator, ui: undefined },
      // Enter could also submit the form.
      [first.id]: { action: 'key', intent: '确认日期', key: 'Tab', locator },
      ...Object.fromEntries(unused.map(({ id }) => [id, { enabled: false }])),
    },
    length: days.length + 1,
  };
};

const isToggle = ({ action, locator, ui }: BrowserSkillStep) =>
  action === 'check' || typeof locator?.wantChecked === 'boolean' || (action === 'click' && ui?.inputType === 'radio');

/** Whether a step answers the question that its caption asks. Older recordings don't say what kind of control it is. */
function isAnswer({ action, locator, ui }: BrowserSkillStep, ownText: string): boolean {
  const kind = ui?.inputType ?? locator?.role;
  return kind === 'radio' || (!kind && action === 'click' && Boolean(ownText && ui?.caption) && ui?.caption !== ownText);
}

const findToggle: Finder = ([step], name) => {
  const { id, action, locator = {}, ui } = step;
  const value = `{{${name}}}`;
  const ownText = shownBy(step) || textOf(locator.labelText).trim();
  if (isAnswer(step, ownText)) {
    if (!ownText || !ui?.caption) return undefined;
    const { anchors, matchPolicy, matchIndex } = locator;
    const chosen = entryCalled(step, value);
    const inQuestion = { ...chosen.locator, anchors, matchPolicy, matchIndex, caption: ui.caption };
    return {
      definition: { description: ui.caption, choice: 'option' },
      changes: { [id]: { ...chosen, locator: inQuestion } },
      length: 1,
    };
  }
  const changed = action === 'check' ? { checked: value } : { locator: { ...locator, wantChecked: value as unknown as boolean } };
  return { definition: { type: 'boolean', choice: 'switch' }, changes: { [id]: changed }, length: 1 };
};

/**
 * The choices of a demonstration that can be repeated with another value: in native and drawn lists, in calendars, with switches and radio
 * buttons. What was typed to find an entry is a parameter already.
 */
export function recordedChoices(spec: Pick<BrowserSkillSpec, 'steps'>): RecordedChoice[] {
  const steps = indexSteps(spec).topLevel.filter(({ enabled }) => enabled !== false);
  const choices: RecordedChoice[] = [];
  for (let place = 0; place < steps.length; ) {
    const step = readStep(steps[place]);
    const name = `choiceStep${spec.steps.indexOf(steps[place]) + 1}`;
    const description = shownNameOf(step.locator, step.ui);
    const rest = steps.slice(place, place + maxLength).map(readStep);
    const find: Finder = isToggle(rest[0])
      ? findToggle
      : (...given) => findCalendar(...given) ?? findDateLists(...given) ?? findList(...given);
    const found = description ? find(rest, name) : undefined;
    place += found?.length ?? 1;
    if (!found?.definition) continue;
    const common = { type: 'string', description, source: 'recorded-choice', stepId: String(step.id) };
    choices.push({ name, definition: { ...common, ...found.definition }, changes: found.changes });
  }
  return choices;
}

/** The variable with the parts of a value that is chosen in several lists. */
const levelsName = (name: string) => `${name}Levels`;

/** The names of the entries to choose one after the other: 浙江省/杭州市 or 浙江省 杭州市. */
export const levelsOf = (value: unknown) =>
  textOf(value)
    .split(/[\s/\\>＞→、,，:：-]+/)
    .filter(Boolean);

/** A flow and its rows, changed so that the rows make their own choices. */
export function withRowChoices(spec: BrowserSkillSpec, rows: Variables[]): { spec: BrowserSkillSpec; rows: Variables[] } {
  const made = recordedChoices(spec).filter(({ name }) => rows.some(row => textOf(row[name])));
  if (made.length === 0) return { spec, rows };
  const changes: RecordedChoice['changes'] = Object.assign({}, ...made.map(choice => choice.changes));
  const valuesOf = (row: Variables) =>
    made.flatMap(({ name, definition: { choice, levels = 1 } }) => {
      if (levels > 1) return [[levelsName(name), levelsOf(row[name])]];
      return choice === 'date' ? [[name, inFormOf('2000-01-01', row[name])]] : [];
    });
  return {
    spec: { ...spec, steps: spec.steps.map(step => (changes[step?.id] ? { ...step, ...changes[step.id] } : step)) },
    rows: rows.map(row => ({ ...row, ...Object.fromEntries(valuesOf(row)) })),
  };
}
