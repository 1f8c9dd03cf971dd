import type { Acceptance } from '../skill/acceptance';

/** A target's relation to an auxiliary element that narrows down duplicates. */
export type LocatorRelation = 'within' | 'contains' | 'sameRow' | 'sameColumn' | 'near';

export interface LocatorAnchor {
  relation: LocatorRelation;
  /** For `near`, in CSS pixels. For `sameRow`, it can be a number of levels, see `itemLevelsIn`. */
  maxDistance: number;
  locator: ElementLocator;
}

/** The tolerance in pixels between centres for elements in the same row or column. */
export const alignment = 24;

/** The distance stored in a new anchor with this relation. */
export const anchorDistance = (relation: LocatorRelation) => (relation === 'near' ? 300 : alignment);

export const maxItemLevels = 10;
/**
 * The levels that the distance of a `sameRow` anchor stands for if it is small: the element so many levels above the target is its item of a list,
 * which also holds the other element. Undefined for a greater distance, which means a row of a table, or elements at the same height.
 */
export const itemLevelsIn = (maxDistance: number) => (maxDistance <= maxItemLevels ? maxDistance : undefined);

export type MatchPolicy = 'unique' | 'first' | 'last' | 'nth';
type LocatorScope = 'page' | 'dialog' | 'loopItem';

interface LocatorRect {
  x: number;
  y: number;
  w: number;
  h: number;
  vw?: number;
}

export interface RegionRatios {
  xRatio: number;
  yRatio: number;
  widthRatio: number;
  heightRatio: number;
}

/** The description of one element of a page, stored as JSON in recordings and skill steps. */
export interface ElementLocator {
  tag: string;
  id: string;
  classes: string[];
  text: string;
  domText: string;
  cssSelector: string;
  /** The same selector under the name that skill steps use. */
  css?: string;
  xpath: string;
  ariaLabel: string;
  role: string;
  name: string;
  placeholder: string;
  labelText: string;
  scope: LocatorScope;
  title: string;
  alt: string;
  href: string;
  type: string;
  multiple?: boolean;
  checkedAfter?: boolean;
  checked?: boolean | null;
  rect: LocatorRect;
  viewport: { w: number; h: number; zoomFactor?: number };
  inFrame: boolean;
  frameUrl: string;
  anchors?: LocatorAnchor[];
  matchPolicy?: MatchPolicy;
  /** 1-based, used with the policy `nth`. */
  matchIndex?: number;
  fallbacks?: Partial<ElementLocator>[];
  /** The recorded text holds changing parts such as counts. */
  textVolatile?: boolean;
  /** The longest piece of a volatile text without digits. */
  textStable?: string;
  sampleText?: string;
  selectionMode?: 'region';
  region?: RegionRatios;
  dynamicContent?: boolean;
}

const position = /([^\s>]*):nth-of-type\(\d+\)(?= > )/;
const rowPosition = /^(.*(?:^|> )(?:tr|li)):nth-of-type\(\d+\)(?= > )/;

/** Generalizes a path within one record of a list to all records, by removing the record's position. That of a cell is its column, which all have. */
export const pathInRecords = (css: string) =>
  rowPosition.test(css)
    ? css.replace(rowPosition, '$1')
    : css.replace(position, (step, element) => (/^t[dh]\b/.test(element) ? step : element));

const blankFramePrefix = 'about:blank#frame=';
/** The `frameUrl` of a frame that has no address, from the selector of its element. */
export const blankFrameUrl = (selector: string) => blankFramePrefix + selector;
/** The selector in such a `frameUrl`; undefined for a real address. */
export const blankFrameSelector = (frameUrl = '') =>
  frameUrl.startsWith(blankFramePrefix) ? frameUrl.slice(blankFramePrefix.length) : undefined;

/** Where the repeated record of a list begins and ends. */
export interface ItemSelectorHint {
  /** Empty when no container was found. */
  sel: string;
  count: number;
  matchedIndex: number;
}

/** The user's decision about duplicates during recording. */
export interface IterationEvidence {
  requested: boolean;
  decision: 'all' | 'single';
  over: { css: string };
  count: number;
  matchedIndex: number;
  source: 'recording-review';
  anchors?: LocatorAnchor[];
  matchPolicy?: 'nth';
  matchIndex?: number;
}

export interface ElementBrief {
  tag: string;
  role: string;
  text: string;
  href: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface ContainerBrief extends ElementBrief {
  id: string;
  cls: string[];
  sibCount?: number;
  sibSameCls?: number;
}

/** The page around a recorded target, in text and numbers. */
export interface UiSnapshot {
  url: string;
  title: string;
  viewport: { w: number; h: number };
  scrollY: number;
  /** The field's name as the user reads it, without colon and required mark: its label, the text beside it, or its column's header. */
  caption?: string;
  /**
   * Whether the field's name stands behind it or, for a radio button, before it. Older recordings lack this, and call such a field by the text on the usual
   * side, which is its neighbour's name.
   */
  otherSide?: boolean;
  /** The type of a field that takes only what it can hold, such as `date` or `number`, and the kind of a toggle. */
  inputType?: string;
  /** How the site has accepted what the step had sent. */
  accepted?: Acceptance;
  /** Nothing can be typed into the field; the page sets it. */
  readOnly?: true;
  /** The step is a double click. The cells of many tables open only by one. */
  doubleClick?: true;
  inDialog?: boolean;
  ancestors?: ContainerBrief[];
  item?: ItemSelectorHint | null;
  siblings?: (ElementBrief & { isTarget: boolean })[];
  nearby?: (ElementBrief & { dist: number })[];
  interactive: ElementBrief[];
}

export interface LoaderDescription {
  signature: string;
  rect: { x: number; y: number; width: number; height: number };
}

/** The loading indicators that were already visible before an action. */
export interface LoadingBaseline {
  readyState: DocumentState;
  loaders: LoaderDescription[];
  target: { css: string; rect: LocatorRect | null } | null;
}
export type DocumentState = 'loading' | 'interactive' | 'complete';
