/*
 * Shows options as toggle buttons while the parent holds the chosen value. The component keeps no
 * state, so the selection moves only when the parent passes a new value.
 */
import { type Choice, fontSizes, ToggleButton, ToggleButtonGroup } from '../../kit';

/** One of a few options side by side; pressing the chosen one changes nothing. */
export function ChoiceToggle<Value extends string>(props: {
  label: string;
  value: Value;
  options: Choice[];
  compact?: boolean;
  /**
   * An exclusive group reports null when the chosen button is pressed again; that is dropped, as
   * an empty string would be.
   */
  onChange(value: Value): void;
}) {
  return (
    <ToggleButtonGroup
      exclusive
      fullWidth={!props.compact}
      aria-label={props.label}
      value={props.value}
      onChange={(_, next) => next && props.onChange(next)}
      sx={{ '& button': props.compact ? { py: 0, fontSize: fontSizes.caption } : { py: 0.75 } }}
    >
      {props.options.map(({ value, label }) => (
        <ToggleButton key={value} value={value}>
          {label}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
}
