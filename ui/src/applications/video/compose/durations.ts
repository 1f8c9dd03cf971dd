/** A model's valid durations in ascending order; never empty. */
export function allowedDurations(durations: unknown[]): number[] {
  const allowed = [...new Set(durations.map(Number))].filter(seconds => Number.isFinite(seconds) && seconds > 0);
  return allowed.length > 0 ? allowed.sort((one, other) => one - other) : [1];
}

/** The closest duration; on a tie, the shorter one. */
export const closestDuration = (allowed: number[], seconds: number): number =>
  allowed.reduce((best, next) => (Math.abs(next - seconds) < Math.abs(best - seconds) ? next : best));

/** The neighbour of a duration in one direction; at the end of the list the duration itself. */
export const steppedDuration = (allowed: number[], from: number, direction: number): number =>
  allowed[allowed.indexOf(from) + direction] ?? from;
