import { toBeijingValue } from '../../kit';

/** Date and time in Beijing, to the minute. A text without a time zone is taken as Beijing time. */
export const minuteText = (instant: string | undefined) => (instant ? toBeijingValue(instant, 'datetime').slice(0, 16) : '—');
