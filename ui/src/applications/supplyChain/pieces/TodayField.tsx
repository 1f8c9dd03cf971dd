import { BeijingDateTimePicker, type FieldProps, useToday } from '../../../kit';

/** A date that is undefined until somebody picks one: the current day. */
export function TodayField({ value, ...field }: FieldProps<string | undefined>) {
  const today = useToday();
  return <BeijingDateTimePicker {...field} mode="date" alwaysShrinkLabel value={value ?? today} />;
}
