/*
 * Keeps a numbered snapshot of the page and carries out actions on the elements behind the
 * numbers. `updateTree` builds the tree, its text and two maps from one reading; actions then use
 * the maps to find an element and to name it in their message. Until the first snapshot, and again
 * after `dispose`, element actions and scrolling are refused. Errors in actions are turned into
 * results and not thrown. The optional mask is created shortly after construction and lets
 * pointers through while the page is read.
 */
import { now } from './clean';
import { flatTreeToString, getElementTextMap, getSelectorMap } from './dom/elementList';
import { type FlatTree, type FlatTreeElement, getFlatTree, resolveViewportExpansion } from './dom/flatTree';
import { cleanUpHighlights, removeHighlightContainer } from './dom/highlights';
import {
  clickElement,
  inputTextElement,
  isAnchorElement,
  isHTMLElement,
  isOnPage,
  scrollHorizontally,
  scrollVertically,
  selectOptionElement,
} from './dom/pageActions';
import { describePage, getPageInfo } from './dom/pageInfo';
import { SimulatorMask } from './SimulatorMask';
import type { PageOptions } from './types';

export interface BrowserState {
  url: string;
  title: string;
  header: string;
  content: string;
  footer: string;
}

/** The outcome of a page action; the message is for the model. */
interface ActionResult {
  /**
   * False only if the action threw; a successful message can still contain a warning.
   */
  success: boolean;
  message: string;
}

/**
 * Set on application roots by the constructor, turned into a blacklist by `updateTree` and taken
 * off again by `dispose`.
 */
const notInteractive = 'data-tendril-not-interactive';
/**
 * Matching elements get no number of their own, but their content does: in `<div id="root"
 * style="cursor: pointer"><button>` only the button is listed.
 */
const applicationRoots =
  '[data-reactroot], [data-reactid], [data-react-checksum], #root, #app, [id^="root-"], [id^="app-"], #adex-wrapper, #adex-root';
/**
 * The list's value while there is no snapshot.
 */
const noList = '<EMPTY>';

/** The agent's single handle on the page. Dispatches `beforeUpdate` and `afterUpdate` around each reading of it. */
export class PageController extends EventTarget {
  flatTree: FlatTree | null = null;
  selectorMap = new Map<number, FlatTreeElement>();
  /**
   * Lines by element number, for messages only. A number may be missing here and still be valid in
   * `selectorMap`.
   */
  elementTextMap = new Map<number, string>();
  simplifiedHTML = noList;
  lastTimeUpdate = 0;
  isIndexed = false;
  mask: SimulatorMask | null = null;
  maskReady: Promise<void> | null = null;
  #disposed = false;
  /**
   * Only the roots marked by this instance, so `dispose` leaves alone a mark that was there
   * before.
   */
  #markedRoots: Element[] = [];

  constructor(readonly config: PageOptions = {}) {
    super();
    for (const root of document.querySelectorAll(applicationRoots)) {
      if (root.hasAttribute(notInteractive)) continue;
      root.setAttribute(notInteractive, 'true');
      this.#markedRoots.push(root);
    }
    if (config.enableMask) this.initMask();
  }

  initMask() {
    // Repeated calls share one promise. The mask is created a microtask later, so a `dispose` that
    // directly follows the constructor still prevents it.
    this.maskReady ??= Promise.resolve().then(() => {
      if (!this.#disposed) this.mask = new SimulatorMask();
    });
  }

  async getCurrentUrl() {
    return location.href;
  }

  async getLastUpdateTime() {
    return this.lastTimeUpdate;
  }

  async getBrowserState(): Promise<BrowserState> {
    const url = location.href;
    const { title } = document;
    // Uses the same expansion setting as the snapshot, so that the header describes the range the
    // list covers.
    const page = describePage(url, title, getPageInfo(), resolveViewportExpansion(this.config.viewportExpansion));
    const content = await this.updateTree();
    return { url, title, header: page.header, content, footer: page.footer };
  }

  /** Takes a new snapshot; the previous snapshot's element numbers become invalid. */
  async updateTree(): Promise<string> {
    // Listeners run synchronously, before anything is read, so changes they make to the page are
    // part of the snapshot.
    this.dispatchEvent(new Event('beforeUpdate'));
    this.lastTimeUpdate = now();
    // The mask lies over the whole page. Without this, a hit test at any point would find the mask
    // instead of the page's element.
    this.mask?.setPassThrough(true);
    try {
      cleanUpHighlights();
      const { interactiveBlacklist = [], includeAttributes, keepSemanticTags } = this.config;
      // Queried anew for each snapshot, which also picks up marks set since the last one. The
      // configured blacklist is copied below and doesn't grow.
      const roots = document.querySelectorAll(`[${notInteractive}]`);
      this.flatTree = getFlatTree({ ...this.config, interactiveBlacklist: [...interactiveBlacklist, ...roots] });
      this.simplifiedHTML = flatTreeToString(this.flatTree, includeAttributes, keepSemanticTags);
      this.selectorMap = getSelectorMap(this.flatTree);
      this.elementTextMap = getElementTextMap(this.simplifiedHTML);
      // Set only after both maps are filled, so a first reading that fails leaves actions refused.
      this.isIndexed = true;
    } finally {
      // Also runs when the reading throws; the mask would otherwise stay open to the user's
      // pointer. `afterUpdate` is sent only after a successful reading.
      this.mask?.setPassThrough(false);
    }
    this.dispatchEvent(new Event('afterUpdate'));
    return this.simplifiedHTML;
  }

  async cleanUpHighlights() {
    console.log('[PageController] cleanUpHighlights');
    cleanUpHighlights();
  }

  assertIndexed() {
    if (!this.isIndexed) throw new Error('DOM tree not indexed yet. Can not perform actions on elements.');
  }

  clickElement(index: number, signal?: AbortSignal): Promise<ActionResult> {
    return attempt('click element', async () => {
      const element = this.#find(index);
      const label = this.#label(index);
      // Read before the click, because the page's handlers may change the link.
      const opensTab = isAnchorElement(element) && element.target === '_blank';
      await clickElement(element, signal);
      return `✅ Clicked element (${label}).${opensTab ? ' ⚠️ Link opened in a new tab.' : ''}`;
    });
  }

  inputText(index: number, text: string, signal?: AbortSignal): Promise<ActionResult> {
    return attempt('input text', async () => {
      await inputTextElement(this.#find(index), text, signal);
      return `✅ Input text (${text}) into element (${this.#label(index)}).`;
    });
  }

  selectOption(index: number, text: string): Promise<ActionResult> {
    return attempt('select option', async () => {
      await selectOptionElement(this.#find(index), text);
      return `✅ Selected option (${text}) in element (${this.#label(index)}).`;
    });
  }

  scroll({ down, numPages, pixels, index }: { down?: boolean; numPages?: number; pixels?: number; index?: number }): Promise<ActionResult> {
    return attempt('scroll', () => {
      const element = this.#findContainer(index);
      // `pixels` wins over `numPages`. In a window 800px high, 0.5 pages are 400px; with neither
      // given the amount is 0.
      const amount = pixels ?? (numPages ?? 0) * window.innerHeight;
      // A negative amount means up. Only an explicit `false` reverses the direction, so leaving
      // `down` out scrolls down.
      return scrollVertically(down === false ? -amount : amount, element);
    });
  }

  scrollHorizontally({ right, pixels, index }: { right?: boolean; pixels: number; index?: number }): Promise<ActionResult> {
    return attempt('scroll horizontally', () => {
      const element = this.#findContainer(index);
      return scrollHorizontally(right === false ? -pixels : pixels, element);
    });
  }

  /** Runs a script written by the model in the page; only for hosts that enable this. */
  async executeJavascript(script: string, signal?: AbortSignal): Promise<ActionResult> {
    try {
      // This constructor has no global name, so it is taken from an async function. The script
      // becomes a function body, which is why it can use `return` and `await` and can read
      // `signal`. Syntax errors are thrown here as well and end up in the result.
      const AsyncFunction = (async () => {}).constructor as new (...parts: string[]) => (signal?: AbortSignal) => Promise<unknown>;
      return { success: true, message: `✅ Executed JavaScript. Result: ${await new AsyncFunction('signal', script)(signal)}` };
    } catch (error) {
      return { success: false, message: `❌ Error executing JavaScript: ${error}` };
    }
  }

  async showMask() {
    // Without waiting, a call right after construction would find no mask and do nothing.
    await this.maskReady;
    this.mask?.show();
  }

  async hideMask() {
    await this.maskReady;
    this.mask?.hide();
  }

  dispose() {
    // Comes first, so that a mask still waiting to be created sees it.
    this.#disposed = true;
    cleanUpHighlights();
    removeHighlightContainer();
    this.flatTree = null;
    this.selectorMap = new Map();
    this.elementTextMap = new Map();
    this.simplifiedHTML = noList;
    this.isIndexed = false;
    this.mask?.dispose();
    this.mask = null;
    for (const root of this.#markedRoots) root.removeAttribute(notInteractive);
    this.#markedRoots = [];
  }

  /**
   * Without an index the scroll function gets no element and picks the target itself.
   */
  #findContainer(index?: number) {
    this.assertIndexed();
    return index === undefined ? undefined : this.#find(index);
  }

  /**
   * Turns a number into a live element, or throws with a message that `attempt` passes on. It
   * doesn't take a new snapshot, so the number has to come from the latest one.
   */
  #find(index: number): HTMLElement {
    this.assertIndexed();
    const entry = this.selectorMap.get(index);
    if (!entry) throw new Error(`No interactive element found at index ${index}`);
    if (!entry.ref) throw new Error(`Element at index ${index} does not have a reference`);
    if (!isHTMLElement(entry.ref)) throw new Error(`Element at index ${index} is not an HTMLElement`);
    // A click on an element that the page has replaced would have no effect but look successful.
    if (!isOnPage(entry.ref)) throw new Error(`Element at index ${index} is no longer on the page`);
    return entry.ref;
  }

  #label(index: number): string {
    return this.elementTextMap.get(index) ?? String(index);
  }
}

/** A failed action doesn't end the task: the model reads the error on its next step. */
async function attempt(what: string, action: () => Promise<string>): Promise<ActionResult> {
  try {
    return { success: true, message: await action() };
  } catch (error) {
    return { success: false, message: `❌ Failed to ${what}: ${error}` };
  }
}
