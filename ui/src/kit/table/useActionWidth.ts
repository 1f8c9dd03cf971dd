import { type RefObject, useLayoutEffect, useState } from 'react';

const padding = 32;

/**
 * Width of the column of actions. A table that sizes its columns by their content shrinks it to the buttons; one with columns
 * of set widths has to be told what the widest row needs.
 */
export function useActionWidth(box: RefObject<HTMLElement | null>, setWidths: boolean): number {
  const [width, setWidth] = useState(72);
  useLayoutEffect(() => {
    if (!setWidths) return;
    const contents = [...(box.current?.querySelectorAll('td[data-action] > :first-child') ?? [])];
    const widest = Math.max(0, ...contents.map(content => Math.ceil(content.getBoundingClientRect().width) + padding));
    if (widest > width) setWidth(widest);
  });
  return setWidths ? width : 1;
}
