import { inFormOf } from './dateForm';
import { shownNameOf } from './fieldName';
import { indexSteps } from './run';
import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition, Variables } from './spec';
import { hasPlaceholder, textOf } from './values';

type Changes = Partial<BrowserSkillStep>;

/** A choice of the demonstration that the rows of a sheet can make differently. */
interface RecordedChoice {
  name: string;
  definition: ParamDefinition;
  /** What becomes of the steps if the rows give the value, by the steps' ids. */
  changes: Record<string, Changes>;
}

const entryRole = /^(option|menuitem|menuitemradio|menuitemcheckbox|treeitem)$/;
const entryClass = /option|tree-?node/i;
const calendarClass = /date|calendar|picker/i;

const classesAround = ({ ui }: BrowserSkillStep, levels: number) => (ui?.ancestors ?? []).slice(0, levels);
const shownBy = ({ locator = {} }: BrowserSkillStep) => textOf(locator.domText || locator.text).trim();

/** Whether a click chooses an entry of a list that the page has drawn. */
function isEntry(step: BrowserSkillStep): boolean {
  const { role = '', tag = '', css = '' } = step.locator ?? {};
  const own = { role, tag, cls: [css.split(' > ').at(-1) ?? ''] };
  return [own, ...classesAround(step, 2)].some(
    one => entryRole.test(one.role) || /^(li|dd)$/.test(one.tag) || one.cls.some(name => entryClass.test(name)),
  );
}

/** Whether a click is made in a calendar that the page has drawn. */
const isInCalendar = (step: BrowserSkillStep) =>
  step.locator?.tag !== 'input' && classesAround(step, 6).some(({ cls }) => cls.some(name => calendarClass.test(name)));
const isDay = (step: BrowserSkillStep) => /^\d{1,2}$/.test(shownBy(step));

/** The steps from a place on that pass a test. */
function following(steps: BrowserSkillStep[], place: number, test: (step: BrowserSkillStep) => boolean): BrowserSkillStep[] {
  const end = steps.findIndex((step, index) => index >= place && !(step.action === 'click' && test(step)));
  return steps.slice(place, end < 0 ? undefined : end);
}

/** Chooses the entry with another text. Whatever else would lead to the recorded entry goes. */
function entryCalled(step: BrowserSkillStep, value: string): Changes {
  const { tag, role, scope, inFrame, frameUrl, toggle, wantChecked } = step.locator ?? {};
  const text = shownBy(step) ? { domText: value } : { labelText: value };
  return { intent: `选择「${value}」`, locator: { tag, role, scope, inFrame, frameUrl, toggle, wantChecked, ...text } };
}

/** What a step chooses, together with those right after it, and how they choose another value. */
function choiceAt(steps: BrowserSkillStep[], place: number, name: string): Omit<RecordedChoice, 'name'> | undefined {
  const step = steps[place];
  const { id, action, locator = {}, ui } = step;
  const description = shownNameOf(locator, ui);
  if (!description) return undefined;
  const value = `{{${name}}}`;
  const common = { type: 'string', description, source: 'recorded-choice', stepId: String(id) };

  if (action === 'select' && !hasPlaceholder(textOf(step.optionText)))
    return {
      definition: { ...common, choice: 'option' },
      changes: { [id]: { intent: `在「${description}」选择「${value}」`, value: '', optionText: value } },
    };
  const ownText = shownBy(step) || textOf(locator.labelText).trim();
  // The caption of a radio button is the question that it answers.
  if (action === 'click' && locator.wantChecked && ownText && ui?.caption && ui.caption !== ownText)
    return {
      definition: { ...common, description: ui.caption, choice: 'option' },
      changes: { [id]: entryCalled(step, value) },
    };
  if (action === 'check' || (action === 'click' && typeof locator.wantChecked === 'boolean'))
    return {
      definition: { ...common, type: 'boolean', choice: 'switch' },
      changes: { [id]: action === 'check' ? { checked: value } : { locator: { ...locator, wantChecked: value as unknown as boolean } } },
    };
  if (action !== 'click' || isEntry(step)) return undefined;

  const inCalendar = following(steps, place + 1, isInCalendar);
  if (inCalendar.filter(isDay).length === 1) {
    const [first, ...others] = inCalendar;
    return {
      definition: { ...common, choice: 'date' },
      changes: {
        ...Object.fromEntries(others.map(other => [other.id, { enabled: false }])),
        [id]: { action: 'input', intent: `在「${description}」填入「${value}」`, value },
        // Enter could also submit the form.
        [first.id]: { action: 'key', intent: '确认日期', key: 'Tab', locator },
      },
    };
  }
  const entries = following(steps, place + 1, isEntry);
  const levels = entries.length;
  const valueAt = (level: number) => (levels > 1 ? `{{${levelsName(name)}.${level}}}` : value);
  return levels === 0
    ? undefined
    : {
        definition: { ...common, choice: 'option', levels },
        changes: Object.fromEntries(entries.map((entry, level) => [entry.id, entryCalled(entry, valueAt(level))])),
      };
}

/**
 * The choices of a demonstration that can be repeated with another value: in native and drawn lists, also those that follow one another, in
 * calendars, and with switches. What was typed to find an entry is a parameter already.
 */
export function recordedChoices(spec: Pick<BrowserSkillSpec, 'steps'>): RecordedChoice[] {
  const steps = indexSteps(spec).topLevel.filter(({ enabled }) => enabled !== false);
  return steps.flatMap((step, place) => {
    const name = `choiceStep${spec.steps.indexOf(step) + 1}`;
    const choice = choiceAt(steps, place, name);
    return choice ? { name, ...choice } : [];
  });
}

/** The variable with the parts of a value that is chosen in several lists. */
const levelsName = (name: string) => `${name}Levels`;

/** The names of the entries to choose one after the other: 浙江省/杭州市 or 浙江省 杭州市. */
export const levelsOf = (value: unknown) =>
  textOf(value)
    .split(/[\s/\\>＞→、,，-]+/)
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
