import { beijingDay } from './beijingDay';

const minuteMs = 60_000;
const dayMs = 86_400_000;

/**
 * An instant between 09:00 and 18:00 Beijing time, so many days ago, for seeded records. `variant` gives records of one day
 * different times. A time that today has not reached yet is moved to yesterday.
 */
export function officeTime(daysAgo: number, variant = 0): string {
  const opening = Date.parse(`${beijingDay(Date.now() - daysAgo * dayMs)}T09:00:00+08:00`);
  const minutes = (daysAgo * 137 + variant * 211) % 540;
  const seconds = (daysAgo * 7 + variant * 23) % 60;
  const instant = opening + minutes * minuteMs + seconds * 1000;
  return new Date(instant > Date.now() ? instant - dayMs : instant).toISOString();
}
