import type { PageOperations } from '../../common/skill/pageOperations';
import { optionClass } from '../../common/skill/typedTexts';
import { cssPath, innermost, isHitTestVisible, queryAll } from '../locator';
import { renderedText } from './candidates';

/** What libraries build the entries of their lists from; the first kind that is shown counts. */
const kinds = ['[role="option"]', 'li, dd', '[class*="option" i], [class*="suggest" i]'];

function isInList(element: Element): boolean {
  for (let node: Element | null = element, level = 0; node && level < 4; node = node.parentElement, level++)
    if (optionClass.test(node.getAttribute('class') ?? '') || node.getAttribute('role') === 'listbox') return true;
  return false;
}

/** The entries of the open list that a field shows for what was typed. */
export function suggestions(): PageOperations['suggestions'][1] {
  for (const kind of kinds) {
    const shown = queryAll(document, kind).filter(element => isInList(element) && renderedText(element) && isHitTestVisible(element));
    const entries = innermost(shown).map(element => ({ text: renderedText(element), css: cssPath(element) }));
    if (entries.length > 0) return { status: 'ok', entries };
  }
  return { status: 'ok', entries: [] };
}
