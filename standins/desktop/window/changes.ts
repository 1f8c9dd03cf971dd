const listeners = new Set<() => void>();
let planned = false;

/** Calls the listener, once per burst of changes, after anything shown on the desktop has changed. */
export function onDeskChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

export function deskChanged() {
  if (planned) return;
  planned = true;
  setImmediate(() => {
    planned = false;
    for (const listener of listeners) listener();
  });
}
