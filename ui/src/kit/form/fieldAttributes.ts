/** Markers go to a field's outer element, the accessible name to its input. Neither needs to be declared in JSX. */
export function fieldAttributes(rest: object): { outer: Record<string, string>; ariaLabel?: string } {
  const entries = Object.entries(rest) as [string, string][];
  return {
    outer: Object.fromEntries(entries.filter(([name]) => name.startsWith('data-'))),
    ariaLabel: entries.find(([name]) => name === 'aria-label')?.[1],
  };
}
