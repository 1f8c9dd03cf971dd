import { useRef, useState } from 'react';

/** The lines of a document while they are edited: each has an id of its own, and there is always at least one. */
export function useLines<Line extends object>(blank: () => Line, start: Line[] = []) {
  type Entry = Line & { localId: string };
  const lastId = useRef(0);
  const entryOf = (line: Line): Entry => ({ ...line, localId: `line-${++lastId.current}` });
  const neverEmpty = (lines: Entry[]) => (lines.length ? lines : [entryOf(blank())]);
  const [lines, setLines] = useState(() => neverEmpty(start.map(entryOf)));
  return {
    lines,
    add: (line: Line = blank()): void => {
      const entry = entryOf(line);
      setLines(old => [...old, entry]);
    },
    change: (localId: string, part: Partial<Line>): void =>
      setLines(old => old.map(line => (line.localId === localId ? { ...line, ...part } : line))),
    remove: (localId: string): void => {
      const spare = entryOf(blank());
      setLines(old => {
        const rest = old.filter(line => line.localId !== localId);
        return rest.length ? rest : [spare];
      });
    },
    replaceAll: (next: Line[]): void => setLines(neverEmpty(next.map(entryOf))),
  };
}
