/** Where a dragged entry lands: beside the target, or in its place (the entries between them close up). */
export type DropPlace = 'before' | 'after' | 'there';

/** The keys with one of them moved; the same list when nothing changes. */
export function moveKey<Key>(keys: readonly Key[], dragged: Key, target: Key, place: DropPlace): Key[] {
  const from = keys.indexOf(dragged);
  const to = keys.indexOf(target);
  if (from < 0 || to < 0 || from === to) return [...keys];
  const rest = keys.filter(key => key !== dragged);
  const at = place === 'there' ? to : rest.indexOf(target) + (place === 'after' ? 1 : 0);
  return rest.toSpliced(at, 0, dragged);
}
