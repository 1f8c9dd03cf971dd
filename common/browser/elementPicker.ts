import { listen, listenAs, send } from '../bridge/contract';
import type { ElementLocator, LocatorRelation, UiSnapshot } from '../locator';

/** The caller's options for a pick; all are optional. */
export interface PickerOptions {
  url?: string;
  title?: string;
  /** The element that the pick should distinguish from its duplicates. */
  targetLocator?: Partial<ElementLocator>;
  /** All duplicates may be chosen at once, to be processed in page order. */
  allowListIteration?: boolean;
  /** The picked element narrows `targetLocator`, whose duplicates are then reviewed again. */
  resolveTargetDuplicates?: boolean;
  /** A box is dragged instead of an element clicked. */
  selectionMode?: 'region';
}
/** The options that are passed to the browsed page. */
export type PickerContext = Pick<PickerOptions, 'targetLocator' | 'allowListIteration' | 'resolveTargetDuplicates' | 'selectionMode'>;

/** An element that distinguishes the picked one from its duplicates. */
export interface AuxiliaryRecommendation {
  locator: Partial<ElementLocator>;
  relation: LocatorRelation;
  remainingMatchCount: number;
  /** Why it is expected to be stable, as shown to the user. */
  reason: string;
  score: number;
}
/** A loop over a list in which every item holds one of the duplicates. */
export interface ListIterationConfig {
  over: { css: string; desc: string };
  /** Finds the target within an item. */
  locator: Partial<ElementLocator>;
  count: number;
}

/** How well a locator distinguishes the picked element from others. */
export interface PickAnalysis {
  matchCount: number;
  /** 1-based, in page order. */
  selectedMatchIndex?: number;
  remainingMatchCount?: number;
  suggestedRelation?: LocatorRelation;
  suggestedAuxiliary?: AuxiliaryRecommendation;
  listIteration?: ListIterationConfig;
  listIterationRequested?: true;
  resolvedTargetLocator?: Partial<ElementLocator>;
  auxiliaryResolution?: true;
  selectionMode?: 'region';
}
export interface PickerSelection extends PickAnalysis {
  locator: Partial<ElementLocator>;
  url: string;
  /** The page around the element, as a recorded step has it. */
  ui?: UiSnapshot | null;
}

/** What the toolbar shows; it has default texts for omitted fields. */
export interface PickerMode {
  selecting?: boolean;
  title?: string;
  helper?: string;
  modeButton?: string;
}

/** Between the picker's web page and the main process. */
export const elementPickerPage = {
  selected: send('browser:elementPickerSelected', (selection: PickerSelection) => [selection], ['page']),
  cancel: send('browser:elementPickerCancel', () => [], ['page']),
  modeChanged: send('browser:elementPickerModeChanged', (mode: PickerMode) => [mode], ['page']),
  onSetMode: listen<boolean>('browser:elementPickerSetMode'),
};

/** Between the picker's toolbar and the main process. */
export const elementPickerHost = {
  setMode: send('browser:elementPickerHostSetMode', (selecting: boolean) => [Boolean(selecting)], ['picker']),
  cancel: send('browser:elementPickerHostCancel', () => [], ['picker']),
  onState: listenAs('browser:elementPickerHostState', (mode?: PickerMode): [PickerMode] => [mode ?? {}]),
};

const argument = '--qiwu-picker-context=';

/** The argument that passes the picker's context to the page's script. */
export const pickerContextArgument = (context: PickerContext) => argument + encodeURIComponent(JSON.stringify(context));

export function pickerContextFromArguments(values: readonly string[]): PickerContext {
  try {
    const value = values.find(value => value.startsWith(argument))?.slice(argument.length) ?? '';
    return (JSON.parse(decodeURIComponent(value)) as PickerContext | null) ?? {};
  } catch {
    return {}; // default to picking a plain element
  }
}
