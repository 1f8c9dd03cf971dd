// What the user does arrives in `userEvents.ts` and goes to the file for that kind of action: `clicks.ts`, `inputs.ts`, `keys.ts`, `hovers.ts`. In
// annotation mode `annotations.ts` first asks what the click is, and `duplicates.ts` which of several identical elements is meant. Every action
// is sent by `report` in `session.ts`; `src/recorder/eventsToSteps.ts` makes the steps of it.
import { type RecorderPageApi, type RecordToggle, stepUnanswered } from '../../common/recording';
import { createLayers } from '../overlay/layers';
import { markOwnFrame } from '../tab/blankFrames';
import { createAnnotations } from './annotations';
import { createAuxiliaryPick } from './auxiliaryPick';
import { createBar } from './bar';
import { createCapture } from './capture';
import { createHovers } from './hovers';
import { createInputs } from './inputs';
import { createNotice } from './notice';
import { createPageFocus } from './pageFocus';
import { createRecorderState, createSession } from './session';

/**
 * The recorder in one document, idle until the main process starts a recording. Call it before the page's own scripts run, so that its
 * listeners get each event first.
 */
export function startRecorder(api: RecorderPageApi): void {
  markOwnFrame();
  const state = createRecorderState();
  const layers = createLayers();
  const session = createSession(state, api);
  const focus = createPageFocus(layers.contains);
  const hovers = createHovers(session);
  const inputs = createInputs(session);
  const end = (notify: () => void) => () => {
    capture.flush();
    notify();
  };
  const bar = createBar(state, layers, {
    onAnnotationMode: () => api.annotationMode(setAnnotationMode(!state.annotationMode)),
    onFinish: end(api.stop),
    onCancel: end(api.cancel),
  });
  const picking = createAuxiliaryPick(layers, bar);
  const notice = createNotice(layers);
  const annotations = createAnnotations({ session, layers, focus, bar, hovers, inputs, picking, notice });
  const capture = createCapture({ session, layers, hovers, inputs, picking, annotations, notice });

  function setAnnotationMode(on: boolean) {
    state.annotationMode = on;
    if (!on) annotations.closeNodeMenu();
    bar.updateHudMode();
    return on;
  }
  const showBar = () => {
    if (!state.active) return;
    bar.mountHud();
    bar.updateHudMode();
  };

  function apply({ active, capture: captures, count, annotates, nodes, searched, iterationCapture }: RecordToggle) {
    const on = active === true;
    const captureEnabled = on && captures !== false;
    if (Array.isArray(nodes)) state.recordingNodeCatalog = nodes;
    state.searchedBefore = searched ?? [];
    state.stepCount = Number(count) || 0; // other tabs may have recorded steps since
    if (on === state.active && captureEnabled === state.captureEnabled) return bar.updateHudMode();
    if (!captureEnabled) capture.detach();
    Object.assign(state, { active: on, captureEnabled });
    if (!on) return bar.unmountHud();
    state.activeIterationCapture = iterationCapture ?? null;
    const isTop = window.top === window;
    state.annotationMode = isTop || annotates !== false;
    if (isTop && captureEnabled) api.annotationMode(true); // switch annotation back on if the previous page switched it off
    if (captureEnabled) capture.attach();
    if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', showBar, { once: true });
    else showBar();
  }

  api.onFlush(token => {
    capture.flush();
    const isAsking = annotations.isAsking();
    if (isAsking) notice.show(stepUnanswered);
    api.flushed(token, isAsking); // sent after the value, because the recording waits for this
  });
  api.onToggle(apply);
  api.onMenuOpened(annotations.onMenuOpened);
  // The top page has the switch; a late answer must not undo what has been pressed since.
  api.onAnnotationMode(on => void (window.top !== window && setAnnotationMode(on === true)));
  api.onCount(count => {
    state.stepCount = count;
    bar.updateHudMode();
  });
  // If the query fails, the page stays idle.
  api.query().then(
    reply => reply?.active && apply(reply),
    () => {},
  );
}
