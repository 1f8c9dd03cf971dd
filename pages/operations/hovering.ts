import type { PageOperations } from '../../common/skill/pageOperations';
import { ancestorsOf, innermost, isShown, isVisible, queryAll } from '../locator';
import { hiddenTarget } from './candidates';
import { renderedText } from './meaning';
import { memory } from './memory';
import { centreOf } from './pointer';
import { notPicked, pickIn, rootFor } from './target';

const menuPool = 'a, button, li, [role="menuitem"], [role="tab"], span, div';
const hoverEvents = ['pointerover', 'pointerenter', 'mouseover', 'mouseenter', 'mousemove'];

// On pages without a doctype, a bare `:hover` matches only links.
export const isHovered = (element: Element) => element.matches(':is(:hover)');

function sendHover(element: Element) {
  const { x, y } = centreOf(element);
  for (const type of hoverEvents)
    try {
      element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true, clientX: Math.round(x), clientY: Math.round(y) }));
    } catch {
      // skip this event type; the others still reach the page
    }
}

export function hover(operation: PageOperations['hover'][0]): PageOperations['hover'][1] {
  const target = pickIn(operation);
  if (target.status !== 'hit') return notPicked(target);
  const { element } = target;
  element.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
  const { x, y, empty } = centreOf(element);
  if (empty) return { status: 'miss' };
  sendHover(element);
  return { status: 'ok', x: Math.round(x), y: Math.round(y), matchedText: renderedText(element).slice(0, 60), tag: element.tagName };
}

/** Whether the pointer is on an element, and where that is now: what a hover opens may have moved it. */
export function hoverState(operation: PageOperations['hoverState'][0]): PageOperations['hoverState'][1] {
  const target = pickIn(operation);
  if (target.status !== 'hit') return notPicked(target);
  const { x, y } = centreOf(target.element);
  return { status: 'ok', hovered: isHovered(target.element), x: Math.round(x), y: Math.round(y) };
}

/** Finds the place where the pointer opens the menu that hides a target: on its nearest displayed ancestor. */
export function hiddenUnder(operation: PageOperations['hiddenUnder'][0]): PageOperations['hiddenUnder'][1] {
  const root = rootFor(operation);
  const target = root && hiddenTarget(operation.locator ?? {}, root);
  const opener = target && ancestorsOf(target).find(isShown);
  if (!opener) return { status: 'miss' };
  const hovered = isHovered(opener);
  if (!hovered) opener.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  memory().openers = [...memory().openers.filter(one => one.isConnected && one !== opener), opener];
  const { x, y } = centreOf(opener);
  return { status: 'ok', x: Math.round(x), y: Math.round(y), hovered };
}

/** Opens the parent menus of a hidden entry, found by their recorded texts. */
export function hoverReveal({ ancestorTexts }: PageOperations['hoverReveal'][0]): PageOperations['hoverReveal'][1] {
  let hovered = 0;
  for (const text of Array.isArray(ancestorTexts) ? ancestorTexts : []) {
    const name = String(text ?? '').slice(0, 30);
    if (hovered === 2) break;
    if (name.length < 2) continue;
    const pool = queryAll(document, menuPool).filter(isVisible);
    const exact = pool.filter(element => renderedText(element) === name);
    const [element] = innermost(exact.length ? exact : pool.filter(one => renderedText(one).includes(name)));
    if (!element) continue;
    sendHover(element);
    hovered++;
  }
  return { status: 'ok', hovered };
}
