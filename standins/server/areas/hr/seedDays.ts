import { beijingDay } from '../../beijingDay';

const dayMs = 86_400_000;

export const daysFromToday = (days: number) => beijingDay(Date.now() + days * dayMs);

/** The Monday-to-Friday day that many working days after today; before it for a negative count. */
export function workdaysFromToday(count: number): string {
  let offset = 0;
  for (let left = Math.abs(count); left > 0; ) {
    offset += Math.sign(count);
    if (new Date(daysFromToday(offset)).getUTCDay() % 6 !== 0) left -= 1;
  }
  return daysFromToday(offset);
}

/** A Beijing time (`HH:mm`) on an earlier working day, as an ISO instant. Seeded records use it to stay within office hours. */
export const workdayTime = (workdaysAgo: number, time: string) =>
  new Date(`${workdaysFromToday(-workdaysAgo)}T${time}:00+08:00`).toISOString();
