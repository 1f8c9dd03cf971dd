import type { DocumentState, ElementLocator, LoaderDescription, LoadingBaseline, RegionRatios } from '../locator';
import type { ShownItem } from './listItems';

/** The target of a replayed step: what was recorded, with what its compiler added. */
export interface StepLocator extends Partial<ElementLocator> {
  toggle?: boolean;
  wantChecked?: boolean;
  /** For an entry of a list that was found by typing something else than its name: the run's text, and the taught one. */
  foundBy?: { typed: string; taught: string };
  /** What the user reads beside the field, or the question that a radio button answers: tells it from others that are alike. */
  caption?: string;
  /** Whether caption and label were read on the other side of the field, see `UiSnapshot`. */
  otherSide?: boolean;
}

/** The repeated items of a list. */
export interface ListSelector {
  css?: string;
  text?: string;
  /** The records around items that say the same, as rows of buttons do. The page finds them; no task stores them. */
  record?: string;
  /** Whether each item begins with the number of its row, as the page has found. That number isn't part of what the item says. */
  isCounted?: boolean;
  /** Whether items show a time that runs, as the run has found. That isn't part of what they say either. */
  hasClock?: boolean;
}

/** One item of a list, with what is needed to find it again after the list has changed. With only `over` and `index`, its position counts. */
export interface ListItem {
  over: ListSelector;
  /** Zero-based. */
  index: number;
  /** The number of items when it was listed. */
  count?: number;
  /** Identifies its element until the document is replaced. */
  id?: string;
  text?: string;
  /** Its place among the items with the same text, and their number. */
  rank?: number;
  twins?: number;
  /** The words that no other item had. */
  ownWords?: string[];
}

export interface LoaderState extends LoaderDescription {
  meaningful: true;
  overlay: boolean;
  coversTarget: boolean;
  inScope: boolean;
  hitBlocksTarget: boolean;
}

export interface LoadingState {
  readyState: DocumentState;
  loaders: LoaderState[];
  relevantCount: number;
  targetBlocked: boolean;
  busy: boolean;
}

export interface ReadinessSnapshot {
  /** Whether something else lies over all that matches in the current list item. Elsewhere in the page, looking for that would take too long. */
  covered: boolean;
  status: 'ok';
  count: number;
  busy: boolean;
  loading?: LoadingState;
  readyState: DocumentState;
  url: string;
  targetSignature?: string;
  dialogPresent?: boolean;
  dialogSignature?: string;
}

interface PickFailure {
  status: 'miss' | 'ambiguous';
  count?: number;
  reason?: string;
  url?: string;
}

export interface ActionResult {
  matchedText?: string;
  valueVerified?: boolean;
  error?: 'input-value-mismatch' | 'input-read-only' | 'input-too-long' | 'not-a-select' | 'option-not-found' | 'select-value-mismatch';
  /** The text that the field shows after typing. */
  typed?: string;
  /** Identifies the document in which the text was typed. */
  document?: string;
  actualLength?: number;
  expectedLength?: number;
  skipped?: 'already-in-target-state';
}
export type ActionAnswer =
  | (ActionResult & {
      status: 'ok' | 'action-mismatch';
      /** The loading indicators around the target just before the action. */
      loadingState: LoadingState;
    })
  | PickFailure
  | { status: 'occluded' | 'offscreen'; count: number };

export interface ProbeMatch {
  tag: string;
  text: string;
  role: string;
  ariaLabel: string;
  placeholder: string;
  inputType: string;
  disabled: boolean;
}
export interface LocatorProbeResult {
  status: 'ok';
  count: number;
  busy: boolean;
  url?: string;
  matches: ProbeMatch[];
  /** Whether the target is there, but the page lets nobody use it. */
  isDisabled?: boolean;
  /** Texts of elements that were passed over because they say more than the target's text. */
  similar?: string[];
}

export interface PreparedTarget {
  status: 'ok' | 'occluded' | 'offscreen';
  count: number;
  url: string;
  viewport: { width: number; height: number };
  rect: LoaderDescription['rect'];
  matched: { tag: string; text: string };
  occluder: { tag: string; text: string; className: string } | null;
}

export interface ReadingRules {
  attribute?: string;
  regex?: string;
  regexFlags?: string;
  group?: number;
}
export type ReadValue =
  | { status: 'ok'; value: string; empty: boolean; selectedElements?: number }
  | { status: 'error'; reason: 'attribute-missing' | 'regex-no-match' | 'invalid-regex'; error: string };

export interface TypedField extends Target {
  value: string;
  /** A field of another document that looks alike isn't meant. */
  document?: string;
}

interface Target {
  locator?: StepLocator | null;
  /** The item that is searched if the locator's scope is `loopItem`. */
  item?: ListItem;
}
/** Has no target of its own: the locator only selects the frame. */
type Place = Pick<Target, 'locator'>;
interface WithBaseline {
  loadingBaseline?: LoadingBaseline | LoadingState | null;
}
interface Action {
  action?: string;
  value?: unknown;
  /** The value is one that the field's own picker gives, so a read-only field takes it. */
  isPicked?: boolean;
  /** The next step chooses one of the suggestions that the field shows for the value. */
  suggests?: boolean;
  optionText?: string;
  isDoubleClick?: boolean;
  /** Acts only if the target is in view and nothing covers it. */
  needsReach?: boolean;
}
type Ok<Fields = unknown> = { status: 'ok' } & Fields;

/** Something that a page tells its user. */
export interface SiteMessage {
  /** Identifies its element until the document is replaced. */
  id: string;
  /**
   * `field`: what is wrong with a field of a form; `done`: a plain text beside a form that says that something has been done; `text`: a short one
   * that floats over the page or stands out in red, which may say anything.
   */
  kind: 'notice' | 'field' | 'done' | 'text';
  /** Set for a text that looks like one about a field, but may be the state of a record in a list. */
  isOfRecord?: boolean;
  text: string;
  tone: 'error' | 'warning' | 'success' | '';
}

/** Every operation that a run performs on a page: kind → [input, result]. */
export interface PageOperations {
  waitDialog: [Place & WithBaseline, Ok<{ present: boolean; text: string; busy: boolean; loading?: LoadingState }>];
  act: [Target & Action, ActionAnswer];
  dismissDialogs: [Place, Ok<{ closed: number; remaining: boolean }>];
  count: [Place & { over: ListSelector }, Ok<{ count: number }>];
  /** `announced` is how many records the page says there are, on all pages; 0 if it doesn't. `at`: when it was read. */
  listItems: [
    Place & { over: ListSelector; max: number },
    Ok<{ items: ShownItem[]; total: number; record?: string; isCounted?: boolean; announced: number; at: number }>,
  ];
  listState: [
    Place & { over: ListSelector } & WithBaseline,
    Ok<{ count: number; busy: boolean; loading: LoadingState; explicitEmpty: boolean }>,
  ];
  exists: [Target & WithBaseline, Ok<{ count: number; busy: boolean }>];
  /** With `anyForm`, the locator's fallbacks count too. */
  targetState: [Target & WithBaseline & { anyForm?: boolean }, ReadinessSnapshot];
  probe: [Target & WithBaseline, LocatorProbeResult];
  prepareTarget: [Target, PreparedTarget | PickFailure];
  listSig: [Place & { over: ListSelector } & WithBaseline, Ok<{ sig: string; busy: boolean; loading: LoadingState }>];
  /** The places in `fields` of those whose text has changed since it was typed. */
  changedFields: [Place & { fields: TypedField[] }, Ok<{ changed: number[] }>];
  /**
   * The same and, if there is none, leaves the field that was filled last, as the press of a button does, and compares once more. Other targets,
   * such as suggestions, may need it as it is. The page may disable the button until the site has checked the field.
   */
  leaveField: [Target & { fields: TypedField[] }, Ok<{ changed: number[]; isDisabled?: boolean }>];
  /** Closes what the field that was filled last has opened over the next one or a button. */
  uncoverField: [Target, { status: 'ok' | 'miss' }];
  suggestions: [Place, Ok<{ entries: { text: string; css: string }[] }>];
  scroll: [{ x?: number; y?: number }, Ok];
  /** With a list, `begins` shows its beginning again; without one, it starts the search from the page's present state. */
  /** With `undrawn`, only a box moves that holds more items than it draws. */
  scrollOn: [Place & { over?: ListSelector; begins?: boolean; undrawn?: boolean }, Ok<{ moved: boolean }>];
  pageText: [unknown, Ok<{ text: string }>];
  extractDom: [Target & ReadingRules, ReadValue | PickFailure];
  extractRegion: [Target & ReadingRules & { region?: RegionRatios }, ReadValue | PickFailure];
  itemText: [Place & { item: ListItem }, { status: 'ok' | 'miss'; text: string }];
  clickNext: [
    Target & { anyOf?: boolean },
    Ok<{ matchedText?: string }> | (PickFailure & { reason?: 'disabled' }) | { status: 'occluded' },
  ];
  /** A point on the nearest displayed ancestor of a hidden target, and whether the pointer is on that ancestor. */
  hiddenUnder: [Target, Ok<{ x: number; y: number; hovered: boolean }> | { status: 'miss' }];
  hoverReveal: [{ ancestorTexts?: string[] }, Ok<{ hovered: number }>];
  hover: [Target, Ok<{ x: number; y: number; matchedText: string; tag: string }> | PickFailure];
  hoverState: [Target, Ok<{ hovered: boolean; x: number; y: number }> | PickFailure];
  checkState: [Target, Ok<{ checked: boolean; consistent: boolean; count: number }> | { status: 'unknown'; count: number }];
  deriveItems: [Target, Ok<{ sel: string; count: number; covered?: number }>];
  verifyOutcome: [
    { expectText?: string },
    Ok<{
      matched: boolean;
      where: 'notice' | 'page' | '';
      /** How often the text stands on the page, outside of notices. */
      times: number;
      /** How many notices with the text have come up since the page was first asked for it. */
      appeared: number;
      /** Identifies the document. */
      document: string;
      genericSuccess: boolean;
      notices: string[];
      url: string;
      title: string;
    }>,
  ];
  /** How often each text stands on the page, outside of notices, and how many notices with it have come up since it was first counted. */
  countTexts: [{ texts: string[] }, Ok<{ times: number[]; appeared: number[]; document: string }>];
  /**
   * `document` and `dialog` identify what is shown; `headline` is what a short page says, or the `headings` of a longer one, and `isMessage` is true if
   * there is nothing else; `fields` are the names of its fields, `filled` of those that hold something else than at first, and `entered` what the
   * text fields hold. `texts` is all that stands on the page outside records and controls, if that is asked for.
   */
  siteMessages: [
    Place & { withTexts?: boolean },
    Ok<{
      document: string;
      /** Whether the document isn't there as a whole yet. */
      isLoading: boolean;
      /** The ids of the open dialogs, the topmost first. */
      dialog: string;
      title: string;
      headline: string;
      headings: string;
      isMessage: boolean;
      fields: string[];
      filled: string[];
      entered: Record<string, string>;
      texts: string[];
      messages: SiteMessage[];
    }>,
  ];
  visualClick: [
    Target & { x?: number; y?: number; xRatio?: number; yRatio?: number; isDoubleClick?: boolean },
    Ok<{ matchedText: string; tag: string }> | PickFailure,
  ];
  drag: [{ from?: StepLocator; to?: StepLocator; item?: ListItem }, Ok | PickFailure];
  markFileInput: [Target, Ok<{ selector: string }> | PickFailure];
  key: [
    Target & {
      key?: string;
      code?: string;
      metaKey?: boolean;
      ctrlKey?: boolean;
      altKey?: boolean;
      shiftKey?: boolean;
      /** Only the field itself gets the key, so that it can't submit the form around it. */
      isForField?: boolean;
    },
    Ok | PickFailure,
  ];
}

export type PageOperationKind = keyof PageOperations;

/** Whether an operation changes something on the page or on its server. Those that do are never sent twice. */
export const operationActs: Readonly<Record<PageOperationKind, boolean>> = {
  act: true,
  clickNext: true,
  key: true,
  visualClick: true,
  drag: true,
  dismissDialogs: true,
  markFileInput: true,
  uncoverField: true,
  scrollOn: true, // it makes pages load more

  waitDialog: false,
  count: false,
  listItems: false,
  listState: false,
  exists: false,
  targetState: false,
  probe: false,
  prepareTarget: false,
  listSig: false,
  changedFields: false,
  leaveField: false,
  scroll: false,
  suggestions: false,
  pageText: false,
  extractDom: false,
  extractRegion: false,
  itemText: false,
  hiddenUnder: false,
  hoverReveal: false,
  hover: false,
  hoverState: false,
  checkState: false,
  deriveItems: false,
  verifyOutcome: false,
  countTexts: false,
  siteMessages: false,
};
export type PageOperation<Kind extends PageOperationKind = PageOperationKind> = {
  [Name in Kind]: {
    kind: Name;
    /** For an operation with a secret: the origin of the only site that may get it. */
    onlyAt?: string;
  } & PageOperations[Name][0];
}[Kind];
/** Failures that can be returned instead of the page's own result. */
type PageFailure =
  | { status: 'error'; error: string }
  /** The operation may still be carried out, or was without an answer. */
  | { status: 'timeout'; error: string }
  /** The page has not arrived, or its site can't be reached. */
  | { status: 'no-page'; error: string }
  /** It holds a secret that the page's site may not get. */
  | { status: 'foreign-site'; error: string }
  | { status: 'unknown-op' };
export type PageAnswer<Kind extends PageOperationKind> = PageOperations[Kind][1] | PageFailure;

/** An element found in a page's saved DOM snapshot. */
export interface OfflineMatch {
  frameUrl: string;
  tag: string;
  text: string;
  id: string;
  className: string;
}
/** Searches saved DOM snapshots instead of the live page. */
export interface OfflineProbe {
  frames: { url?: string; html?: string }[];
  locators: StepLocator[];
}
