/** The day in Beijing at a moment, as the company's records write it. */
export const beijingDay = (moment: number | string): string =>
  new Date(new Date(moment).getTime() + 8 * 3_600_000).toISOString().slice(0, 10);
