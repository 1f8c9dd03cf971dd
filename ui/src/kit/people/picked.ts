/** An account's user id, an employee's archive id or a department's id, with what is shown for it. */
export interface Picked {
  id: string;
  name: string;
  avatarUrl?: string;
}

/** The first two names, plus the total if there are more. */
export const pickedSummary = (picked: Picked[], unit: string): string =>
  picked
    .slice(0, 2)
    .map(({ name }) => name)
    .join('、') + (picked.length > 2 ? ` 等 ${picked.length} ${unit}` : '');
