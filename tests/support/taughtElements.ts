// The page code for the tests of taught steps: the recorder's locator builder and the runner's element lookup.
import type { ElementLocator } from '../../common/locator';
import type { RecorderPageApi } from '../../common/recording';
import { calledAs } from '../../common/skill/fieldName';
import type { StepLocator } from '../../common/skill/pageOperations';
import { isHitTestVisible, recordedElement } from '../../pages/locator';
import { candidatesOfAnyForm, pick } from '../../pages/operations/candidates';
import { createRecorderState, createSession } from '../../pages/recorder/session';

const session = createSession(createRecorderState(), {} as RecorderPageApi);
const controls = 'a, button, input:not([type=hidden]), select, textarea, [role=button], label';

/** The locator that a click would record for each control of the page, with its index in the document. */
export function recordAll(max: number): { index: number; element: ElementLocator }[] {
  const all = Array.from(document.querySelectorAll('*'));
  const found = Array.from(new Set(Array.from(document.querySelectorAll(controls), recordedElement)));
  const shown = found.filter(element => element !== null && isHitTestVisible(element)) as Element[];
  const every = Math.max(1, Math.ceil(shown.length / max));
  return shown
    .filter((_, place) => place % every === 0)
    .map(element => ({ index: all.indexOf(element), element: session.describe(element).element as ElementLocator }));
}

const marked = '[data-marked]';

/** What a step on the marked element records of it, with the name that the user reads beside it. */
export function recordMarked(): { element: ElementLocator; called: Pick<StepLocator, 'caption' | 'otherSide'> } {
  const { element, ui } = session.describe(document.querySelector(marked) as Element);
  return { element: element as ElementLocator, called: calledAs({ locator: element ?? {}, ui }) };
}

/** Whether a locator finds the marked element, nothing, or another element, which is then named. */
export function findMarked(locator: StepLocator): string {
  const found = pick(locator, document);
  if (found.status !== 'hit') return 'nothing';
  const { element } = found;
  // A run waits for the element before it acts, and doesn't know its caption then.
  if (candidatesOfAnyForm({ ...locator, caption: undefined }, document).length === 0) return 'found too late';
  return element.matches(marked) || (element as HTMLLabelElement).control?.matches(marked) ? 'marked' : `another: ${element.outerHTML}`;
}

const expected: Element[] = [];
/** Remembers the recorded elements, so that they can be identified after the page has changed. */
export function remember(indexes: number[]) {
  const all = document.querySelectorAll('*');
  expected.push(...indexes.map(index => all[index]));
}

/** The problem with each locator; empty when it finds its element. */
export function findAll(locators: StepLocator[]): string[] {
  return locators.map((locator, place) => {
    const target = expected[place];
    const found = pick(locator, document);
    if (found.status !== 'hit') return `${found.status} ${found.count ?? ''}`;
    return target.contains(found.element) || found.element.contains(target) ? '' : `another: ${found.element.outerHTML.slice(0, 80)}`;
  });
}

/** Reverses every table and list. */
export function reorder() {
  for (const list of document.querySelectorAll('tbody, ul, ol, .row, .list-group')) list.append(...Array.from(list.children).reverse());
}

/** Replaces the texts that were not recorded. */
export function translateAround(neighbours: string[]) {
  const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const isRecorded = (node: Node) =>
    expected.some(element => element.contains(node)) || neighbours.includes(node.parentElement?.textContent?.trim() ?? '');
  while (texts.nextNode()) {
    const node = texts.currentNode;
    if (node.textContent?.trim() && !isRecorded(node) && !node.parentElement?.closest('td, script, style'))
      node.textContent = `${node.textContent} 译`;
  }
}
