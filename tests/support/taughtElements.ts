// What the test of taught steps needs in a page: the recorder's way to name an element, and a run's way to find it.
import type { ElementLocator } from '../../common/locator';
import type { RecorderPageApi } from '../../common/recording';
import type { StepLocator } from '../../common/skill/pageOperations';
import { isHitTestVisible, recordedElement } from '../../pages/locator';
import { pick } from '../../pages/operations/candidates';
import { createRecorderState, createSession } from '../../pages/recorder/session';

const session = createSession(createRecorderState(), {} as RecorderPageApi, () => {});
const controls = 'a, button, input:not([type=hidden]), select, textarea, [role=button], label';

/** Each control of the page as a click on it would record it, with its place in the document. */
export function recordAll(most: number): { index: number; element: ElementLocator }[] {
  const all = Array.from(document.querySelectorAll('*'));
  const found = Array.from(new Set(Array.from(document.querySelectorAll(controls), recordedElement)));
  const shown = found.filter(element => element !== null && isHitTestVisible(element)) as Element[];
  const every = Math.max(1, Math.ceil(shown.length / most));
  return shown
    .filter((_, place) => place % every === 0)
    .map(element => ({ index: all.indexOf(element), element: session.describe(element).element as ElementLocator }));
}

const expected: Element[] = [];
/** Remembers the recorded elements, so that they are known after the page has changed. */
export function remember(indexes: number[]) {
  const all = document.querySelectorAll('*');
  expected.push(...indexes.map(index => all[index]));
}

/** What became of each locator: empty when it finds its element. */
export function findAll(locators: StepLocator[]): string[] {
  return locators.map((locator, place) => {
    const target = expected[place];
    const found = pick(locator, document);
    if (found.status !== 'hit') return `${found.status} ${found.count ?? ''}`;
    return target.contains(found.element) || found.element.contains(target) ? '' : `another: ${found.element.outerHTML.slice(0, 80)}`;
  });
}

/** Sorts every table and list the other way round. */
export function reorder() {
  for (const list of document.querySelectorAll('tbody, ul, ol, .row, .list-group')) list.append(...Array.from(list.children).reverse());
}

/** Writes other words wherever nothing was recorded. */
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
