import { type RefObject, useCallback, useState } from 'react';

const padding = 32;

/**
 * The width of the actions column, and the function that measures it after rows are rendered. A content-sized table shrinks the column to
 * its buttons; one with fixed column widths needs the widest row's width.
 */
export function useActionWidth(box: RefObject<HTMLElement | null>, setWidths: boolean): [width: number, measure: () => void] {
  const [width, setWidth] = useState(72);
  const measure = useCallback(() => {
    if (!setWidths) return;
    const contents = [...(box.current?.querySelectorAll('td[data-action] > :first-child') ?? [])];
    const widest = Math.max(0, ...contents.map(content => Math.ceil(content.getBoundingClientRect().width) + padding));
    setWidth(now => Math.max(now, widest));
  }, [box, setWidths]);
  return [setWidths ? width : 1, measure];
}
