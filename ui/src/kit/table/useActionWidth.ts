import { type RefObject, useCallback, useState } from 'react';

const padding = 32;

/**
 * Width of the column of actions, and the function that measures it after rows were drawn. A table that sizes its columns by
 * their content shrinks it to the buttons; one with columns of set widths has to be told what the widest row needs.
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
