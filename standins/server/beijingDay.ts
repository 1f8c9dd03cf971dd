/** The Beijing date of a timestamp, in the format of the company's records. */
export const beijingDay = (moment: number | string): string =>
  new Date(new Date(moment).getTime() + 8 * 3_600_000).toISOString().slice(0, 10);

/** The instant at a time of day in Beijing, some days from today. Seeded records use it to fall into office hours. */
export const beijingMoment = (daysFromToday: number, time: string): string =>
  new Date(`${beijingDay(Date.now() + daysFromToday * 86_400_000)}T${time}:00+08:00`).toISOString();
