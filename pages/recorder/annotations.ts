import { readOnce, uiSnapshot } from '../locator';
import type { Layer } from '../overlay/layers';
import { type AnnotationParts, createAnnotatedSteps } from './annotatedSteps';
import { identityOf } from './identity';
import type { NodeContext } from './nodeContext';
import { showNodeMenu } from './nodeMenu';
import { clearTextSelection } from './textSelection';

/** Holds a click or a text selection back while a menu asks the user what kind of step it is. */
export function createAnnotations(parts: AnnotationParts) {
  const { session, layers, focus, hovers, inputs } = parts;
  const { state, api, locate } = session;
  const steps = createAnnotatedSteps(parts);
  const menuId = String(Math.random()); // `crypto.randomUUID` exists only on https pages
  let nodeMenu: Layer | null = null;
  let asked: NodeContext | undefined;

  function closeNodeMenu(releaseHover = true, clearFocus = false) {
    if (!nodeMenu) return;
    nodeMenu.remove();
    nodeMenu = null;
    focus.restoreRecordingPageFocus(clearFocus);
    if (releaseHover) hovers.releaseRecordedHoverHold();
  }

  function openNodeMenu(context: NodeContext) {
    closeNodeMenu();
    asked = context;
    const { el, kind } = context;
    focus.rememberRecordingPageFocus(el);
    context.locator ??= locate(el);
    readOnce(() => {
      context.identity = identityOf(el, session);
      context.ui ??= uiSnapshot(el, context.identity.twins);
    });
    context.loadingBaseline ??= inputs.baselineFor(el);
    api.menuOpened(menuId);
    nodeMenu = showNodeMenu(layers, {
      context,
      nodes: state.recordingNodeCatalog,
      inBatch: state.activeIterationCapture !== null,
      onChoose(choice, continuesBatch) {
        closeNodeMenu(false);
        steps.choose(context, choice, continuesBatch);
      },
    });
    if (kind === 'click') hovers.holdRecordedHover(el);
  }

  /** Drops the held-back click or the selected text. */
  function cancel() {
    closeNodeMenu(true, true);
    clearTextSelection();
    hovers.forget();
  }

  return {
    openNodeMenu,
    closeNodeMenu,
    isMenuOpen: () => nodeMenu !== null,
    /** Whether a step waits for the user's answer. In a frame that the page has hidden, nobody can give it. */
    isAsking: () => innerWidth > 0 && (nodeMenu !== null || steps.isAsking()),
    /** The click that the user is asked about was the first of a double click. */
    onSecondClick(el: Element) {
      if (asked?.kind === 'click' && asked.el === el) asked.isDoubleClick = true;
    },
    /** A menu has opened in one of the page's frames; only one is open at a time. */
    onMenuOpened(id: string) {
      if (id !== menuId && nodeMenu) cancel();
    },
    cancel,
    beforeValue: steps.beforeValue,
    settle: steps.settle,
    /** Ends whatever the user is being asked. */
    close() {
      steps.close();
      closeNodeMenu(true, true);
    },
  };
}
export type Annotations = ReturnType<typeof createAnnotations>;
