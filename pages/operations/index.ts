import type { PageAnswer, PageOperation, PageOperationKind, PageOperations } from '../../common/skill/pageOperations';
import { tagOf } from '../locator';
import {
  actInItem,
  actOn,
  checkState,
  clickNext,
  drag,
  hover,
  hoverReveal,
  hoverState,
  markFileInput,
  prepareTarget,
  visualClick,
} from './actions';
import { candidates, renderedText } from './candidates';
import { dismissDialogs, topDialog } from './dialogs';
import { pressKey } from './keys';
import { deriveItems, itemsOf, itemText, listSig, listState, pageText, verifyOutcome } from './lists';
import { collectLoadingState, isDisabled, loadingAround, readinessSnapshot, rootFor } from './readiness';
import { extract } from './values';

const stillLoading = () => document.readyState === 'loading';

function probe({ locator, loadingBaseline }: PageOperations['probe'][0]): PageOperations['probe'][1] {
  const root = rootFor(locator);
  if (!root) return { status: 'ok', count: 0, busy: stillLoading(), matches: [] };
  const found = candidates(locator ?? {}, root);
  const attribute = (element: Element, name: string) => element.getAttribute(name) ?? '';
  return {
    status: 'ok',
    count: found.length,
    busy: loadingAround(found[0], loadingBaseline).busy,
    url: location.href,
    matches: found.slice(0, 8).map(element => ({
      tag: tagOf(element),
      text: renderedText(element).slice(0, 160),
      role: attribute(element, 'role'),
      ariaLabel: attribute(element, 'aria-label'),
      placeholder: attribute(element, 'placeholder'),
      inputType: attribute(element, 'type'),
      disabled: isDisabled(element),
    })),
  };
}

function waitDialog({ loadingBaseline }: PageOperations['waitDialog'][0]): PageOperations['waitDialog'][1] {
  const dialog = topDialog();
  if (!dialog) return { status: 'ok', present: false, text: '', busy: stillLoading() };
  const loading = collectLoadingState(dialog, dialog, loadingBaseline);
  return { status: 'ok', present: true, text: renderedText(dialog).slice(0, 240), busy: stillLoading() || loading.busy, loading };
}

const operations: { [Kind in PageOperationKind]: (operation: PageOperations[Kind][0]) => PageOperations[Kind][1] } = {
  waitDialog,
  loadingState: ({ locator }) => {
    const root = rootFor(locator);
    return { status: 'ok', ...loadingAround(root && candidates(locator ?? {}, root)[0]).loading };
  },
  act: operation => actOn(operation, rootFor(operation.locator)),
  dismissDialogs,
  count: ({ over }) => ({ status: 'ok', count: itemsOf(over).length }),
  listState,
  exists: operation => {
    const { count, busy } = probe(operation);
    return { status: 'ok', count, busy };
  },
  targetState: ({ locator, loadingBaseline }) => readinessSnapshot(locator ?? {}, rootFor(locator), loadingBaseline),
  itemTargetState: ({ over, index, locator, loadingBaseline }) => {
    const item = itemsOf(over)[index];
    return item
      ? readinessSnapshot(locator ?? {}, item, loadingBaseline)
      : { status: 'ok', count: 0, busy: false, readyState: document.readyState, url: location.href };
  },
  probe,
  prepareTarget: operation => prepareTarget(operation, rootFor(operation.locator)),
  listSig,
  actItem: operation => actInItem(operation, itemsOf(operation.over)[operation.index]),
  scroll: ({ x, y }) => {
    scrollTo(Number(x) || 0, Number(y) || 0);
    return { status: 'ok' };
  },
  pageText,
  extractDom: operation => extract(operation, document, false),
  extractRegion: operation => extract(operation, document, true),
  extractItem: operation => extract(operation, itemsOf(operation.over)[operation.index], true),
  itemText,
  clickNext,
  hoverReveal,
  hover,
  hoverState,
  checkState,
  deriveItems,
  verifyOutcome,
  visualClick,
  drag,
  markFileInput,
  key: pressKey,
};

/** Runs one query or action of a run on this page. Never throws. */
export function runOperation<Kind extends PageOperationKind>(operation: PageOperation<Kind>): PageAnswer<Kind> {
  const run = Object.hasOwn(operations, operation.kind) ? operations[operation.kind as Kind] : undefined;
  if (!run) return { status: 'unknown-op' };
  try {
    return run(operation as PageOperations[Kind][0]);
  } catch (error) {
    return { status: 'error', error: (error as Error)?.message || String(error) };
  }
}
