/** The Beijing date of a timestamp, in the format of the company's records. */
export const beijingDay = (moment: number | string): string =>
  new Date(new Date(moment).getTime() + 8 * 3_600_000).toISOString().slice(0, 10);
