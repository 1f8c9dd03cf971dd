import type { PageOperations } from '../../common/skill/pageOperations';
import { cssPath, innermost, isHitTestVisible, listEntries } from '../locator';
import { renderedText } from './meaning';

/** The entries of the open list that a field shows for what was typed. */
export function suggestions(): PageOperations['suggestions'][1] {
  const shown = listEntries(document, element => renderedText(element) !== '' && isHitTestVisible(element));
  return { status: 'ok', entries: innermost(shown).map(element => ({ text: renderedText(element), css: cssPath(element) })) };
}
