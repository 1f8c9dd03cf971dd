import { BookingKey } from '../../api';
import { isEqual } from './isEqual';
import { isUnanswered } from './outcome';
import { useRecord } from './useRecord';
import { type Save, type SaveOptions, useSave } from './useSave';

interface BookingOptions<Input, Row, Value> extends SaveOptions<Input, Value> {
  /** The record as the dialog was opened with it. */
  opened: Row;
  read(opened: NoInfer<Row>): Promise<NoInfer<Row>>;
  /** What the booking rests on, and nothing else of the record: other parts may differ in every response. */
  figures(record: Row): unknown;
  send(input: Input, key: BookingKey, record: Row): Promise<Value>;
}

export interface Booking<Input, Row = unknown, Value = unknown> extends Save<Input, Value> {
  /** The newest version of the record: everything that the dialog shows and proposes comes from it. */
  record: Row;
}

/**
 * A `useSave` for a booking on a stored record. It is sent only if the figures are still those that the user has seen, since the server may
 * not limit it; after a colleague's booking the dialog takes the new ones instead. A `FormDialog` is given it as `onSubmit`.
 */
export function useBooking<Input, Row, Value>(
  refreshes: string,
  { opened, read, figures, send, ...options }: BookingOptions<Input, Row, Value>,
): Booking<Input, Row, Value> {
  const record = useRecord(refreshes, 'opened', () => read(opened)).value ?? opened;
  const save = useSave(
    refreshes,
    async (input: Input, { requestKey }) => {
      const current = await read(opened).catch(cause => {
        if (isUnanswered(cause)) throw new Error('读取最新数据失败，这次没有提交，请重试');
        throw cause;
      });
      if (!isEqual(figures(record), figures(current))) throw Object.assign(new Error('数据刚刚有变化，请核对后再确认'), { status: 409 });
      return send(input, new BookingKey(requestKey), current);
    },
    options,
  );
  return { ...save, record };
}
