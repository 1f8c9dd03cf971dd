import { toBeijingValue } from '../../kit';

/** An instant in Beijing time, to the minute. */
export const minuteText = (instant: string | undefined) => (instant ? toBeijingValue(instant, 'datetime').slice(0, 16) : '—');
