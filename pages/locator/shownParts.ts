import { isVisible } from './visibility';

/** Elements whose tops differ by no more than this are on the same line. */
const lineTolerance = 8;
/** Line by line, from left to right. */
function inReadingOrder<Placed extends { box: DOMRect }>(placed: Placed[]): Placed[] {
  const lines: (typeof placed)[] = [];
  for (const one of placed.sort((one, other) => one.box.top - other.box.top)) {
    const line = lines.at(-1);
    if (line && one.box.top - line[0].box.top <= lineTolerance) line.push(one);
    else lines.push([one]);
  }
  return lines.flatMap(line => line.sort((one, other) => one.box.left - other.box.left));
}

type Area = Record<'left' | 'top' | 'right' | 'bottom', number>;
const hasCentreOf = ({ left, top, right, bottom }: Area, box: Area) => {
  const x = (box.left + box.right) / 2;
  const y = (box.top + box.bottom) / 2;
  return x >= left && x <= right && y >= top && y <= bottom;
};

/** A part of what a page shows: an element without children, or text beside the children of one. */
export interface ShownPart {
  element: Element;
  /** Only for text beside children. */
  text?: string;
}
type PlacedPart = ShownPart & { box: DOMRect; textBox: DOMRect };

function partsOf(element: Element): PlacedPart[] {
  const boxOf = (node: Node) => {
    const range = element.ownerDocument.createRange();
    range.selectNodeContents(node);
    return range.getBoundingClientRect();
  };
  if (!element.firstElementChild) return [{ element, box: element.getBoundingClientRect(), textBox: boxOf(element) }];
  const beside = Array.from(element.childNodes).filter(({ nodeType, data }: Node & { data?: string }) => nodeType === 3 && data?.trim());
  return beside.map(node => {
    const box = boxOf(node);
    return { element, text: (node as Text).data.replace(/\s+/g, ' '), box, textBox: box };
  });
}

/** What a box of the window holds, in reading order. Text can be much smaller than its element: a box around the text holds it as well. */
export function partsWithin(area: Area, elements: Element[]): ShownPart[] {
  const parts = elements.filter(isVisible).flatMap(partsOf);
  const isInside = ({ box, textBox }: PlacedPart) =>
    hasCentreOf(area, box) || (textBox.width > 0 && (hasCentreOf(area, textBox) || hasCentreOf(textBox, area)));
  return inReadingOrder(parts.filter(isInside));
}
