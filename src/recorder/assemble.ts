import type { ElementLocator } from '../../common/locator';
import type { RecordedStep, Recording, RecordingMeta, RecordingOutcome } from '../../common/recording';

/** The maximum JSON length of a recording. The server accepts 400000 characters. */
export const RECORDING_BUDGET = 300_000;

const optionalUiFields = ['interactive', 'nearby', 'siblings', 'ancestors'] as const;
const essentials = [
  ...(['tag', 'id', 'text', 'ariaLabel', 'role', 'placeholder', 'labelText', 'href'] as const),
  ...(['cssSelector', 'xpath', 'rect', 'viewport', 'checked'] as const),
];

/** A zoom that a run can restore. */
export const isZoomFactor = (value: unknown): value is number => typeof value === 'number' && value >= 0.25 && value <= 3;

export function sizeOf(recording: unknown): number {
  try {
    return JSON.stringify(recording).length;
  } catch {
    return 0;
  }
}

interface Parts {
  meta: RecordingMeta;
  startTs: number;
  now: number;
  steps: RecordedStep[];
  outcome: RecordingOutcome | null;
  zoomFactor?: number;
  log(message: string): void;
}

export function buildRecording({ meta, startTs, now, steps, outcome, zoomFactor, log }: Parts): Recording {
  const { name, origin, startUrl, intent } = meta;
  // Skip viewports recorded in frames: a run would make its window as narrow as the frame.
  const viewport = steps.find(({ element }) => element?.viewport && !element.inFrame)?.element?.viewport ?? { w: 0, h: 0 };
  const recording: Recording = {
    version: 2,
    site: { name, origin, startUrl },
    intent,
    recordedAt: new Date(now).toISOString(),
    durationMs: now - startTs,
    viewport: { ...viewport, ...(isZoomFactor(zoomFactor) && { zoomFactor }) },
    steps,
    outcome,
  };
  return shrinkToFit(withoutSentSecrets(recording), log);
}

/**
 * Removes secret field values that a form has put into an address: whatever the navigation after the field carries under its name, and
 * later values of the same length. Another page may use the name for something else.
 */
function withoutSentSecrets(recording: Recording): Recording {
  const { steps, outcome } = recording;
  const sent = steps.flatMap(({ valueSource, element }, index) => {
    if (valueSource?.kind !== 'secret' || !element?.name) return [];
    const next = steps.slice(index + 1).find(({ type }) => type === 'navigate')?.url ?? outcome?.url ?? '';
    return [{ name: element.name, length: valueSource.originalLength, next: URL.parse(next)?.searchParams.getAll(element.name) ?? [] }];
  });
  if (!sent.length) return recording;
  const text = JSON.stringify(recording).replace(
    /([?&]([^=&#?"\\\s]+)=)([^&#"\\\s]*)/g,
    (whole, key: string, name: string, value: string) => {
      const read = (part: string) => new URLSearchParams(`v=${part}`).get('v') ?? '';
      const [ownName, ownValue] = [read(name), read(value)];
      const isSecret = sent.some(one => one.name === ownName && (one.next.includes(ownValue) || one.length === ownValue.length));
      return isSecret ? key : whole;
    },
  );
  return JSON.parse(text);
}

/** Drops the steps' UI context, least important first, until the recording fits. Steps themselves are never dropped. */
export function shrinkToFit(recording: Recording, log: (message: string) => void): Recording {
  let size = sizeOf(recording);
  for (const stage of [...optionalUiFields, 'ui' as const]) {
    if (size <= RECORDING_BUDGET) return recording;
    const steps = recording.steps.filter(step => step.ui);
    for (const step of steps) {
      if (stage === 'ui') {
        // Without its caption, a field would be called by its internal name; the rest tells what a sheet can't enter, and how the site has accepted
        // the step.
        const { caption, otherSide, inputType, readOnly, doubleClick, accepted } = step.ui ?? {};
        const isKept = caption || inputType || readOnly || doubleClick || accepted;
        if (isKept) step.ui = { caption, otherSide, inputType, readOnly, doubleClick, accepted } as RecordedStep['ui'];
        else delete step.ui;
      } else if (step.ui) delete step.ui[stage as keyof typeof step.ui];
    }
    size = sizeOf(recording);
    if (steps.length) log(`录制过大，已精简 ${stage}（当前 ${size} 字符）`);
  }
  if (size <= RECORDING_BUDGET) return recording;
  for (const step of recording.steps) {
    const { element } = step;
    if (element)
      step.element = Object.fromEntries(
        essentials.filter(name => name in element).map(name => [name, element[name]]),
      ) as unknown as ElementLocator;
  }
  log(`录制仍过大，已精简元素指纹（当前 ${sizeOf(recording)} 字符）`);
  return recording;
}
