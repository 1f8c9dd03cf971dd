import { type Choice, ToggleButton, ToggleButtonGroup } from '../../kit';

/** One of a few options side by side; pressing the chosen one changes nothing. */
export function ChoiceToggle<Value extends string>(props: {
  label: string;
  value: Value;
  options: Choice[];
  compact?: boolean;
  onChange(value: Value): void;
}) {
  return (
    <ToggleButtonGroup
      exclusive
      size="small"
      color="primary"
      fullWidth={!props.compact}
      aria-label={props.label}
      value={props.value}
      onChange={(_, next) => next && props.onChange(next)}
      sx={{
        backgroundColor: 'background.paper',
        '& button': { whiteSpace: 'nowrap', py: props.compact ? 0.25 : 0.75, ...(props.compact && { px: 1.25, fontSize: 12 }) },
      }}
    >
      {props.options.map(({ value, label }) => (
        <ToggleButton key={value} value={value}>
          {label}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
}
