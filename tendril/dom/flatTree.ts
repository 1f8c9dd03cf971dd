/*
 * Takes a snapshot of the live page as a flat map of records and gives elements the numbers by
 * which they are addressed. One recursive walk covers the body, open shadow roots and readable
 * frames, testing elements for being rendered, uncovered and interactive; as a rule a test runs
 * when the one before it passed. The walk also builds the list of targets that is then drawn, so a
 * record's number and its label on the page agree. A set of elements seen earlier outlives the
 * calls and lets a snapshot mark what is new.
 */
import type { PageOptions } from '../types';
import { drawHighlights, type HighlightTarget, highlightContainerId } from './highlights';
import { createInteractivityTests, type ScrollExtra } from './interactive';
import { createLayout, isEditable, isFilled, type Layout } from './layout';
import { ariaStates, attributeCandidateTags, rejectedTags } from './tables';

export interface FlatTreeText {
  type: 'TEXT_NODE';
  text: string;
  isVisible: boolean;
}

/**
 * A missing flag means that its test was not reached, not that it failed: an element that is not
 * rendered has isVisible false and no isTopElement. The absent type separates elements from text
 * records.
 */
export interface FlatTreeElement {
  type?: undefined;
  tagName: string;
  /** Has no prototype, so that properties the page added to every object aren't mistaken for attributes. */
  attributes: Record<string, string>;
  children: string[];
  isVisible?: boolean;
  isTopElement?: boolean;
  isInteractive?: boolean;
  isInViewport?: boolean;
  /**
   * Index in the list of targets, counted from 0; absent when the element got no number.
   */
  highlightIndex?: number;
  /**
   * The live element, present once it was tested for interactivity, whatever the result.
   */
  ref?: Element;
  shadowRoot?: boolean;
  extra?: ScrollExtra;
  isNew?: boolean;
}

/** A snapshot of the page; children come before their parents, so the root has the highest id. */
export interface FlatTree {
  rootId?: string;
  map: Record<string, FlatTreeText | FlatTreeElement>;
}

const DEFAULT_VIEWPORT_EXPANSION = -1;
/**
 * An explicit 0 is kept, as the default replaces just null and undefined.
 */
export const resolveViewportExpansion = (value?: number) => value ?? DEFAULT_VIEWPORT_EXPANSION;

/**
 * The autocomplete half also matches current-password and new-password, so such a field is still
 * recognized after the page switches its type to text.
 */
const passwordField = 'input[type="password" i], input[autocomplete*="password" i]';

/** Every interactive element that an earlier snapshot saw. */
const newElementsCache = new WeakSet<Element>();

/** Reads the page, numbers what can be acted on and draws the numbers over it. */
export function getFlatTree(config: PageOptions = {}): FlatTree {
  const { tree, targets } = snapshotDomTree(config);
  drawHighlights(targets, config);
  for (const id of Object.keys(tree.map)) {
    const record = tree.map[id]!;
    // Elements are remembered once they are interactive, with or without a number. The first
    // snapshot therefore marks all of its interactive elements, and one that becomes interactive
    // later is marked then.
    if (record.type || !record.isInteractive || !record.ref || newElementsCache.has(record.ref)) continue;
    newElementsCache.add(record.ref);
    record.isNew = true;
  }
  return tree;
}

function snapshotDomTree(config: PageOptions): { tree: FlatTree; targets: HighlightTarget[] } {
  const layout = createLayout(resolveViewportExpansion(config.viewportExpansion));
  const { isInteractiveTarget, isDistinctTarget, extraOf } = createInteractivityTests(
    layout,
    listed(config.interactiveBlacklist),
    listed(config.interactiveWhitelist),
  );
  const map: FlatTree['map'] = {};
  const targets: HighlightTarget[] = [];
  let nextId = 0;
  // Ids follow the order in which records are finished. For a body with one paragraph of text, the
  // text gets 0, the paragraph 1 and the body 2.
  const add = (record: FlatTreeText | FlatTreeElement) => {
    const id = `${nextId++}`;
    map[id] = record;
    return id;
  };

  // The parent can be an element, a shadow root or a frame's document. The ids of recorded
  // children go into the given list in page order, and dropped nodes leave no gap.
  function walkChildren(parent: Node, frame: Element | undefined, underIndexed: boolean, into: string[]) {
    for (let child = parent.firstChild; child; child = child.nextSibling) {
      const id = snapshotNode(child, frame, underIndexed);
      if (id !== undefined) into.push(id);
    }
  }

  // Returns the id of the new record, or undefined for a dropped node. The early returns come
  // before the walk, so they drop the whole subtree.
  function snapshotNode(node: Node, frame: Element | undefined, underIndexed: boolean): string | undefined {
    if (node.nodeType === Node.TEXT_NODE) return snapshotText(node as Text);
    if (node.nodeType !== Node.ELEMENT_NODE) return;
    const element = node as HTMLElement;
    const tagName = element.localName.toLowerCase();
    if (rejectedTags.has(tagName)) return;
    const names = element.hasAttributes() ? element.getAttributeNames() : [];
    if (isLeftOut(element, names) || isOutOfReach(element, layout)) return;

    const record: FlatTreeElement = { tagName, attributes: noAttributes(), children: [] };
    // Other elements get their attributes further down, if they prove to be interactive.
    if (tagName === 'iframe' || tagName === 'body' || isAttributeCandidate(element, tagName, names)) {
      copyAttributes(element, names, record.attributes);
      // The checked attribute gives the initial state, so the property is read for the current
      // one.
      if (tagName === 'input' && /^(checkbox|radio)$/.test((element as HTMLInputElement).type))
        record.attributes.checked = String((element as HTMLInputElement).checked);
    }
    let isIndexed = false;
    record.isVisible = layout.isRendered(element);
    if (record.isVisible) {
      record.isTopElement = isTopLayerElement(element, layout);
      // Elements with these roles are tested for interactivity even when something covers them.
      if (record.isTopElement || /^(menu|menubar|listbox)$/.test(element.getAttribute('role') ?? '')) {
        record.isInteractive = isInteractiveTarget(element);
        record.ref = element;
        if (record.isInteractive) {
          // The number is assigned before the children are walked, so an outer element has a lower
          // number than those inside it, although its id is higher.
          isIndexed = assignHighlightIndex(element, record, frame, underIndexed);
          if (!hasAny(record.attributes)) copyAttributes(element, names, record.attributes);
        }
      }
    }

    // An element numbered only because it scrolls is not a control, so its contents are numbered normally.
    const isControl = isIndexed && !extraOf(element);
    // Content of a frame starts free of numbered ancestors outside it, and carries the frame
    // element so that the drawing can shift its boxes. A frame that can't be read stays as a
    // record without children.
    if (tagName === 'iframe') {
      const inner = frameDocument(element as HTMLIFrameElement);
      if (inner) walkChildren(inner, element, false, record.children);
    } else if (isEditingHost(element)) walkChildren(element, frame, isControl, record.children);
    else {
      // Shadow content is listed before the element's ordinary children. The host's own number
      // counts for it, but not that of an ancestor further out; ordinary children are subject to
      // both.
      if (element.shadowRoot) {
        record.shadowRoot = true;
        walkChildren(element.shadowRoot, frame, isControl, record.children);
      }
      walkChildren(element, frame, isControl || underIndexed, record.children);
    }
    // This has to wait for the walk, which shows whether the link has any content.
    if (tagName === 'a' && !record.children.length && !names.includes('href') && !takesSpace(element, layout)) return;
    record.extra = extraOf(element);
    return add(record);
  }

  function snapshotText(node: Text): string | undefined {
    const parent = node.parentElement;
    if (!parent || parent.localName === 'script') return;
    const text = node.data.trim();
    // Hidden text is recorded too, with isVisible false; whitespace alone is not.
    if (text) return add({ type: 'TEXT_NODE', text, isVisible: isTextNodeShown(node, parent, layout) });
  }

  function assignHighlightIndex(element: Element, record: FlatTreeElement, frame: Element | undefined, underIndexed: boolean) {
    // Within a numbered control, an element needs to be a target of its own to get a second
    // number. This keeps a button's icon from competing with the button.
    if (underIndexed && !isDistinctTarget(element)) return false;
    record.isInViewport = layout.isWhole || isInViewport(element, layout);
    if (!record.isInViewport) return false;
    // Read before the push, so the number is the index the target is about to take: with two
    // targets listed, the next one gets 2.
    record.highlightIndex = targets.length;
    targets.push({ element, frame });
    return true;
  }

  const tree: FlatTree = { map };
  const { body } = document;
  if (body && !isLeftOut(body, body.getAttributeNames())) {
    // The body is recorded directly, without tests, so it has no number and no visibility flags.
    // If there is no body or it is left out, rootId stays unset and the map empty.
    const root: FlatTreeElement = { tagName: 'body', attributes: noAttributes(), children: [] };
    walkChildren(body, undefined, false, root.children);
    tree.rootId = add(root);
  }
  return { tree, targets };
}

/**
 * Entries given as functions are called again for each snapshot, so they can return elements that
 * did not exist before.
 */
const listed = (entries: PageOptions['interactiveBlacklist']) =>
  new Set((entries ?? []).map(entry => (typeof entry === 'function' ? entry() : entry)));

const noAttributes = (): Record<string, string> => Object.create(null);

function hasAny(attributes: Record<string, string>) {
  for (const _ in attributes) return true;
  return false;
}

function copyAttributes(element: Element, names: string[], into: Record<string, string>) {
  for (const name of names) into[name] = element.getAttribute(name) ?? '';
  // Many pages copy what is typed into this attribute, and the model reads the snapshot.
  if (into.value && element.matches(passwordField)) into.value = '••••••';
}

function isLeftOut(element: Element, names: string[]): boolean {
  for (const name of names) {
    // Boxes of an earlier drawing may still be on the page and must not be read as its content.
    if (name === 'id' && element.id === highlightContainerId) return true;
    const isMark = name === 'aria-hidden' || name === 'data-tendril-ignore' || name === 'data-browser-use-ignore';
    // Just the exact value "true" counts, so aria-hidden="false" leaves the element in.
    if (isMark && element.getAttribute(name) === 'true') return true;
  }
  return false;
}

/** Outside full-page mode: has no size of its own and is outside the expanded viewport. */
function isOutOfReach(element: HTMLElement, layout: Layout): boolean {
  // A shadow host may have no size while its content does, so it is not judged by its own box.
  if (layout.isWhole || element.shadowRoot) return false;
  // An element with a size is kept wherever it lies, since its children may be within reach. SVG
  // elements have no offset sizes and go on to the checks below.
  if (element.offsetWidth || element.offsetHeight) return false;
  const { position } = layout.style(element);
  return position !== 'fixed' && position !== 'sticky' && !layout.isNear(layout.bounds(element));
}

function isAttributeCandidate(element: Element, tagName: string, names: string[]): boolean {
  if (attributeCandidateTags.has(tagName)) return true;
  for (const name of names) {
    if (name === 'onclick' || name === 'role' || name === 'tabindex' || name === 'data-action' || ariaStates.has(name)) return true;
    if (name === 'contenteditable' && element.getAttribute(name) === 'true') return true;
  }
  return false;
}

/**
 * Besides editable elements, this recognizes the content areas of TinyMCE by their marks. The body
 * case concerns documents in frames, as the page's own body does not pass through here.
 */
function isEditingHost(element: HTMLElement): boolean {
  return (
    isEditable(element) ||
    element.id === 'tinymce' ||
    element.classList.contains('mce-content-body') ||
    (element.localName === 'body' && (element.getAttribute('data-id') ?? '').startsWith('mce_'))
  );
}

function frameDocument(frame: HTMLIFrameElement): Document | undefined {
  try {
    // For a frame of another origin contentDocument is null and reading the window's document
    // throws, which ends in the warning and undefined.
    return frame.contentDocument ?? frame.contentWindow?.document;
  } catch (error) {
    console.warn('Unable to access iframe:', error);
  }
}

function takesSpace(element: HTMLElement, layout: Layout) {
  return isFilled(layout.bounds(element)) || !!element.offsetWidth || !!element.offsetHeight;
}

function isInViewport(element: Element, layout: Layout): boolean {
  const rects = [...element.getClientRects()];
  if (!rects.length) rects.push(element.getBoundingClientRect());
  // An inline link that wraps has one rectangle per line, and one of them within reach is enough.
  return rects.some(rect => isFilled(rect) && layout.isNear(rect));
}

/** Whether the element itself is visible, rather than covered by another. */
function isTopLayerElement(element: Element, layout: Layout): boolean {
  if (layout.isWhole) return true;
  // Empty rectangles are removed first. The next check then also guarantees that rects[0] exists.
  const rects = [...layout.rects(element)].filter(isFilled);
  if (!rects.some(layout.isNear)) return false;
  // Points in a frame are relative to that frame, and hit testing the outer document would find
  // the frame element, so these elements are taken to be on top.
  if (element.ownerDocument !== document) return true;

  const { left, top, right, bottom, width, height } = rects[0]!;
  const centre: [number, number] = [left + width / 2, top + height / 2];
  // The document reports the host for a point inside a shadow tree, so the root itself has to be
  // asked.
  const root = element.getRootNode();
  if (root instanceof ShadowRoot) return isHit(root, element, centre);
  // One hit out of three is enough, which allows for partly covered elements. A box at left 100,
  // top 50, 80 wide and 20 high is tried at (140, 60), (105, 55) and (175, 65).
  return (
    isHit(document, element, centre) || isHit(document, element, [left + 5, top + 5]) || isHit(document, element, [right - 5, bottom - 5])
  );
}

function isHit(root: DocumentOrShadowRoot, element: Element, [x, y]: [number, number]): boolean {
  try {
    // Climbing from the hit makes a descendant count as the element itself, such as the icon of a
    // button. A point that hits nothing gives false.
    for (let hit = root.elementFromPoint(x, y); hit && hit !== document.documentElement; hit = hit.parentElement)
      if (hit === element) return true;
    return false;
  } catch {
    return true; // hit testing failed, so assume that it is on top
  }
}

function isTextNodeShown(node: Text, parent: Element, layout: Layout): boolean {
  try {
    if (!layout.isWhole) {
      // The range measures the text itself, whose lines may be out of reach while the parent's box
      // is not.
      const range = document.createRange();
      range.selectNodeContents(node);
      if (![...range.getClientRects()].some(rect => isFilled(rect) && layout.isNear(rect))) return false;
    }
    // Text has no style of its own, so the parent decides; full transparency and hidden visibility
    // both count as not shown.
    return parent.checkVisibility({ checkOpacity: true, checkVisibilityCSS: true });
  } catch (error) {
    console.warn('Error checking text node visibility:', error);
    return false;
  }
}
