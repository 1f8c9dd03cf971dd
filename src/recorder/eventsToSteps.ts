import type { LoadingBaseline } from '../../common/locator';
import { isRecord } from '../../common/looseValues';
import {
  type RecordEvent,
  type RecordedAnnotation,
  type RecordedIteration,
  type RecordedStep,
  repeatedClickMs,
  type SentAnnotation,
  type SentIteration,
} from '../../common/recording';

const count = (value: unknown) => Math.max(0, Number(value) || 0);
const whole = (value: unknown) => Math.round(Number(value) || 0);

/** Extracts the annotation fields of an event that are stored with the step. */
function annotationOf(event: SentAnnotation): RecordedAnnotation {
  const { selectionText, region, loadingBaseline, durationMs, iteration, nodeAction } = event;
  const kept: RecordedAnnotation = {};
  for (const name of ['nodeAction', 'nodeLabel', 'annotationSource', 'sourceMode'] as const) {
    const text = event[name];
    if (typeof text === 'string' && text) kept[name] = text;
  }
  if (typeof selectionText === 'string' && selectionText) kept.selectionText = selectionText.slice(0, 500);
  if (isRecord(region)) kept.region = region;
  if (isRecord(loadingBaseline)) kept.loadingBaseline = baselineOf(loadingBaseline);
  if (nodeAction === 'hover') kept.durationMs = Math.min(60_000, Math.max(0, Number(durationMs) || 2000));
  if (isRecord(iteration)) kept.iteration = iterationOf(iteration);
  return kept;
}

function baselineOf({ readyState, loaders }: LoadingBaseline): RecordedAnnotation['loadingBaseline'] {
  return {
    readyState: String(readyState ?? '').slice(0, 20),
    loaders: (Array.isArray(loaders) ? loaders : [])
      .slice(0, 24)
      .map(loader => {
        const { x, y, width, height } = loader?.rect ?? {};
        return {
          signature: String(loader?.signature ?? '').slice(0, 300),
          rect: { x: whole(x), y: whole(y), width: Math.max(0, whole(width)), height: Math.max(0, whole(height)) },
        };
      })
      .filter(({ signature }) => signature),
  };
}

function iterationOf({ requested, continuation, endBefore, over, count: found, matchedIndex }: SentIteration): RecordedIteration {
  return {
    ...(typeof requested === 'boolean' && { requested, decision: requested ? 'all' : 'single' }),
    ...(continuation === true && { continuation }),
    ...(endBefore === true && { endBefore }),
    over: isRecord(over) ? { css: String(over.css ?? '').slice(0, 500) } : {},
    count: count(found),
    matchedIndex: count(matchedIndex),
    source: 'recording-review',
  };
}

/** Elements in different documents are never the same, even if their selectors match. Neither are the entries of a list, which share one. */
function targetsSameElement(step: RecordedStep | undefined, event: Pick<RecordEvent, 'element'>): step is RecordedStep {
  const [one, other] = [step?.element, event.element];
  if (!one || !other) return false;
  return one.cssSelector === other.cssSelector && one.xpath === other.xpath && (one.frameUrl ?? '') === (other.frameUrl ?? '');
}

const isRepeated = (last: RecordedStep | undefined, event: RecordEvent, ts: number) =>
  last?.type === 'click' && targetsSameElement(last, event) && ts - last.ts < repeatedClickMs;

/** The longest time between the clicks of a double click that a system can be set to. */
const doubleClickMs = 1000;

/** Whether an event makes the last click a double click. The first one may have changed the element's classes, and with them its path. */
function endsDoubleClick(last: RecordedStep, event: RecordEvent, ts: number): boolean {
  if (!event.ui?.doubleClick || event.nodeAction || last.type !== event.type || ts - last.ts > doubleClickMs) return false;
  return last.element?.xpath === event.element?.xpath && last.element?.frameUrl === event.element?.frameUrl;
}

/** Some pages draw a form anew after each letter, and give its fields new ids each time. */
function isSameFieldRedrawn({ element: one, url }: RecordedStep, { element: other, url: otherUrl }: RecordEvent): boolean {
  if (!one?.rect || !other?.rect || url !== otherUrl) return false;
  return (['tag', 'frameUrl', 'placeholder', 'labelText', 'name', 'rect'] as const).every(name => sameJson(one[name], other[name]));
}

const sameJson = (one: unknown, other: unknown) => JSON.stringify(one ?? null) === JSON.stringify(other ?? null);

/** Uploads and downloads that were kept from the page. The user may click again because nothing happened, or because it was only a click. */
const heldBack = new WeakSet<RecordedStep>();

/** Adds a page's event to the steps, or merges it into an existing step. Returns false if nothing changed. */
export function addEvent(steps: RecordedStep[], event: RecordEvent, ts: number): boolean {
  const { type, element = null, ui = null } = event;
  const last = steps.at(-1);
  const step: RecordedStep = { type, ts, url: String(event.url ?? '') };
  const append = (fields: Partial<RecordedStep>) => {
    steps.push({ ...step, ...fields });
    return true;
  };
  /** If the last step is a node that was chosen before it had a value, this event supplies the value. */
  const completes = (nodeAction: string) => last?.nodeAction === nodeAction && targetsSameElement(last, event);
  const complete = (fields: Partial<RecordedStep>) => {
    Object.assign(last as RecordedStep, { type, ts, element, ...fields }, ui && { ui });
    return true;
  };
  const annotation = () => annotationOf(event);
  if (last && ui && endsDoubleClick(last, event, ts)) {
    last.ui = { ...ui, ...last.ui, doubleClick: true };
    return true;
  }
  const isHeldBack = last && heldBack.has(last) && targetsSameElement(last, event);

  switch (type) {
    case 'click':
      if (isHeldBack) {
        heldBack.delete(last);
        const { iteration } = last;
        return complete({ ...annotation(), ...(iteration && { iteration }) });
      }
      if (isRepeated(last, event, ts)) return false;
      return append({ element, ui, ...(event.point && { point: event.point }), ...annotation() });
    case 'input': {
      const { value = '', valueSource } = event;
      const typed = steps.findLast(one => one.type !== 'key');
      const isRepeated =
        typed?.type === 'input' &&
        targetsSameElement(typed, event) &&
        typed.url === step.url &&
        String(typed.value ?? '') === String(value) &&
        sameJson(typed.valueSource, valueSource);
      if (isRepeated) return false;
      if (completes('input')) return complete({ value, valueSource });
      if (last?.type === 'input' && (targetsSameElement(last, event) || isSameFieldRedrawn(last, event))) {
        Object.assign(last, { value, valueSource, ts });
        return true;
      }
      return append({ element, value, valueSource, ui, ...annotation() });
    }
    case 'select': {
      const { value = '', optionText = '' } = event;
      if (completes('select')) return complete({ value, optionText });
      if (last?.type === 'select' && targetsSameElement(last, event)) {
        Object.assign(last, { value, optionText, ts });
        return true;
      }
      return append({ element, value, optionText, ui, ...annotation() });
    }
    case 'upload': {
      const files = Array.isArray(event.files) ? event.files.slice(0, 20) : [];
      if (completes('upload')) return complete({ files });
      append({ element, files, ui, ...annotation() });
      if (!event.files) heldBack.add(steps.at(-1) as RecordedStep);
      return true;
    }
    case 'download':
      if (isHeldBack && last.type === type) return false;
      append({ element, ui, ...annotation() });
      heldBack.add(steps.at(-1) as RecordedStep);
      return true;
    case 'scroll':
      return append({ from: event.from ?? undefined, to: event.to ?? undefined, deltaY: event.deltaY, ...annotation() });
    case 'drag':
      return append({ from: event.from ?? undefined, to: event.to ?? undefined });
    case 'key': {
      const { key, metaKey, ctrlKey, altKey, shiftKey } = event;
      return append({ key, metaKey: !!metaKey, ctrlKey: !!ctrlKey, altKey: !!altKey, shiftKey: !!shiftKey, element });
    }
    case 'visualClick':
      // Without its place in a batch, the step would be repeated for each item although the user has ended the batch.
      return append({
        element,
        ui,
        ...(event.point && { point: event.point }),
        ...(isRecord(event.iteration) && { iteration: iterationOf(event.iteration) }),
      });
    default:
      return false; // an unknown event type, from a page script of another version
  }
}

const actions = new Set<RecordedStep['type']>(['click', 'input', 'key', 'select', 'upload', 'download']);

/** Whoever goes back to the list of the batch that is being recorded goes on with it. Other ways lead out of it. */
function continuedBatch(steps: RecordedStep[], url: string): Pick<RecordedStep, 'iteration'> {
  const begin = steps.findLast(({ iteration }) => iteration?.requested || iteration?.endBefore);
  if (!begin?.iteration?.requested || begin.url !== url) return {};
  return { iteration: iterationOf({ continuation: true, over: { css: begin.iteration.over.css ?? '' } }) };
}

/**
 * A navigation caused by an action is recorded as that action's result, not as an address to open. One that the user has chosen, by typing an
 * address or going back, is a step of its own: a run would take it for the last action's result if nothing came between.
 */
export function addNavigation(steps: RecordedStep[], url: string, title: string, ts: number, isChosen = false): boolean {
  const last = steps.at(-1);
  if (last?.type === 'navigate' && last.url === url) return false;
  const at = Math.max(1, ts); // time 0 identifies the page that was already open when the recording started
  const since = last ? ts - last.ts : -1;
  const follows = !!last && since >= 0 && since <= (last.navigationEffect ? 15_000 : actions.has(last.type) ? 5000 : -1);
  const element = steps.findLast(step => step.element)?.element;
  if (isChosen && last && element && (last.navigationEffect || actions.has(last.type))) {
    const node = { nodeAction: 'wait', nodeLabel: '等待' };
    steps.push({ type: 'click', ts: at, url: last.url, element, ui: null, ...node, ...continuedBatch(steps, url) });
  }
  steps.push({ type: 'navigate', ts: at, url, title, ...(follows && !isChosen && { navigationEffect: true }) });
  return true;
}

export function addTab(steps: RecordedStep[], url: string, ts: number): void {
  steps.push({ type: 'tab', ts, command: 'wait-new', url });
}

const transferMs = 3000;
const startedBy = (steps: RecordedStep[], ts: number, type: 'download' | 'upload') => {
  const last = steps.at(-1);
  return last && (last.type === 'click' || last.type === type) && ts - last.ts <= transferMs ? last : undefined;
};

/** Attaches a script-initiated download to the click that caused it. */
export function bindDownload(steps: RecordedStep[], url: string, ts: number): boolean {
  const step = startedBy(steps, ts, 'download');
  if (!step) return false;
  Object.assign(step, { type: 'download', nodeAction: 'download', nodeLabel: '下载文件' }, url && { downloadUrl: url.slice(0, 1000) });
  return true;
}

/** Attaches a blocked file dialog to the click that requested it, or adds it as a separate step. */
export function bindUpload(steps: RecordedStep[], chooser: { url?: unknown; element?: unknown }, ts: number): boolean {
  const node = { type: 'upload', nodeAction: 'upload', nodeLabel: '上传文件' } as const;
  const step = startedBy(steps, ts, 'upload');
  if (step) Object.assign(step, node);
  else if (isRecord(chooser.element)) {
    const element = chooser.element as unknown as RecordedStep['element'];
    steps.push({ ...node, ts, url: String(chooser.url ?? ''), element, ui: null, annotationSource: 'blocked-system-dialog' });
  } else return false;
  return true;
}
