/*
 * Runs one operation on the page: runOperation checks the expected origin, looks the kind up in a
 * table of handlers, rules out the browser's error page and only then calls the handler. Most
 * handlers come from the neighbouring modules. Those written here resolve a root, search it for
 * candidates and report `busy` beside the count, so that a caller can tell "nothing there" from
 * "not there yet".
 */
import type { PageAnswer, PageOperation, PageOperationKind, PageOperations } from '../../common/skill/pageOperations';
import whyNothingIsFound from '../calls/whyNothingIsFound';
import { tagOf } from '../locator';
import { actOn, checkState, clickNext, prepareTarget, visualClick } from './actions';
import { candidates, covered, hiddenTarget, textsAround } from './candidates';
import { dismissDialogs, topDialog } from './dialogs';
import { drag } from './dragging';
import { markFileInput } from './fileInputs';
import { hiddenUnder, hover, hoverReveal, hoverState } from './hovering';
import { itemsOf, listItems } from './items';
import { pressKey } from './keys';
import { deriveItems, itemText, listSig, listState } from './lists';
import { renderedText } from './meaning';
import { collectLoadingState, isDisabled, loadingAround, readinessSnapshot } from './readiness';
import { scrollOn } from './scrolling';
import { siteMessages } from './siteMessages';
import { suggestions } from './suggestions';
import { rootFor } from './target';
import { countTexts, pageText, verifyOutcome } from './texts';
import { changedFields, leaveField } from './typing';
import { uncoverField } from './uncovering';
import { extract } from './values';

/**
 * Used where there is no root or dialog around which a loading state could be looked for.
 */
const stillLoading = () => document.readyState === 'loading';

/** What a locator matches, and whether the page is still loading there. */
function matched(operation: PageOperations['exists'][0]) {
  const root = rootFor(operation);
  const found = root ? candidates(operation.locator ?? {}, root) : [];
  // With a root but no match, found[0] is undefined and the loading check has no element to start
  // from.
  return { root, found, busy: root ? loadingAround(found[0], operation.loadingBaseline).busy : stillLoading() };
}

/**
 * Describes at most eight matches, while `count` is the number of all usable ones. A count of 0
 * with entries in `matches` therefore means that the target is there but covered.
 */
function probe(operation: PageOperations['probe'][0]): PageOperations['probe'][1] {
  const { locator } = operation;
  const { root, found, busy } = matched(operation);
  if (!root) return { status: 'ok', count: 0, busy, matches: [] };
  // What is covered can't be used, so it doesn't count, but tells why nothing is found.
  const shown = found.length > 0 ? found : covered(locator ?? {}, root);
  const attribute = (element: Element, name: string) => element.getAttribute(name) ?? '';
  return {
    status: 'ok',
    count: found.length,
    busy,
    url: location.href,
    matches: shown.slice(0, 8).map(element => ({
      tag: tagOf(element),
      text: renderedText(element).slice(0, 160),
      role: attribute(element, 'role'),
      ariaLabel: attribute(element, 'aria-label'),
      placeholder: attribute(element, 'placeholder'),
      inputType: attribute(element, 'type'),
      disabled: isDisabled(element),
    })),
    ...(shown.length === 0 && locator?.text && { similar: textsAround(locator.text, root) }),
  };
}

/**
 * Falls back to a hidden target when there is no candidate, but checkVisibility then has to
 * confirm that the element is rendered. A disabled entry in a closed menu doesn't count.
 */
function isTargetDisabled(operation: PageOperations['probe'][0]): boolean {
  const root = rootFor(operation);
  const locator = operation.locator ?? {};
  const target = root && (candidates(locator, root)[0] ?? hiddenTarget(locator, root));
  return target !== undefined && isDisabled(target) && target.checkVisibility();
}

/**
 * Looks for loading signs only within the top dialog. Without a dialog the answer has no
 * `loading`, and `busy` depends on the document alone.
 */
function waitDialog({ loadingBaseline }: PageOperations['waitDialog'][0]): PageOperations['waitDialog'][1] {
  const dialog = topDialog();
  if (!dialog) return { status: 'ok', present: false, text: '', busy: stillLoading() };
  const loading = collectLoadingState(dialog, dialog, loadingBaseline);
  return { status: 'ok', present: true, text: renderedText(dialog).slice(0, 240), busy: stillLoading() || loading.busy, loading };
}

/**
 * Handlers may answer at once or later, so callers have to await the result.
 */
type Soon<Answer> = Answer | Promise<Answer>;

/**
 * The mapped type ties each kind to its own request and answer, so a kind without a handler here
 * doesn't compile.
 */
const operations: { [Kind in PageOperationKind]: (operation: PageOperations[Kind][0]) => Soon<PageOperations[Kind][1]> } = {
  waitDialog,
  act: actOn,
  changedFields,
  leaveField,
  uncoverField,
  dismissDialogs,
  count: ({ over }) => ({ status: 'ok', count: itemsOf(over).length }),
  listItems,
  listState,
  exists: operation => {
    const { found, busy } = matched(operation);
    return { status: 'ok', count: found.length, busy };
  },
  targetState: readinessSnapshot,
  // The disabled state is looked up separately because probe itself describes covered elements but
  // not hidden ones.
  probe: operation => ({ ...probe(operation), isDisabled: isTargetDisabled(operation) }),
  prepareTarget,
  listSig,
  scroll: ({ x, y }) => {
    // A missing or unreadable coordinate becomes 0: with only y = 500, the page scrolls to (0,
    // 500).
    scrollTo(Number(x) || 0, Number(y) || 0);
    return { status: 'ok' };
  },
  scrollOn,
  suggestions,
  pageText,
  // Clears a region that came with the request, which is the only difference from extractRegion.
  extractDom: operation => extract({ ...operation, region: undefined }),
  extractRegion: extract,
  itemText,
  clickNext,
  hiddenUnder,
  hoverReveal,
  hover,
  hoverState,
  checkState,
  deriveItems,
  verifyOutcome,
  countTexts,
  siteMessages,
  visualClick,
  drag,
  markFileInput,
  key: pressKey,
};

/** Runs one query or action of a run on this page. Never throws. */
export function runOperation<Kind extends PageOperationKind>(operation: PageOperation<Kind>): Soon<PageAnswer<Kind>> {
  // The page can have changed since the run has looked.
  if (operation.onlyAt && operation.onlyAt !== window.origin)
    return { status: 'foreign-site', error: '网页已经换成另一个网站，没有把内容交给它' };
  // A plain lookup would also find inherited members, so a kind such as `toString` would be called
  // instead of answered with unknown-op.
  const run = Object.hasOwn(operations, operation.kind) ? operations[operation.kind as Kind] : undefined;
  if (!run) return { status: 'unknown-op' };
  // The browser's own error page has no elements, text or dialogs, which must not be taken for an answer.
  if (location.protocol === 'chrome-error:') return { status: 'no-page', error: whyNothingIsFound()?.sentence ?? '网页没有打开' };
  try {
    return run(operation as PageOperations[Kind][0]);
  } catch (error) {
    // Thrown values needn't be errors: a thrown string has no message and is reported as it is,
    // and an error with an empty message is reported by its name.
    return { status: 'error', error: (error as Error)?.message || String(error) };
  }
}
