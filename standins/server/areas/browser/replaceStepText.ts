/** Fields that hold what a user reads or types. Ids, actions and selectors are never replaced. */
const textFields = new Set(['intent', 'url', 'value', 'optionText', 'expectText', 'text', 'domText', 'placeholder', 'labelText']);

/** The flow's JSON text with a text replaced in all its steps; undefined when no step contains it. */
export function replaceStepText(specText: string, from: string, to: string): string | undefined {
  const spec = JSON.parse(specText);
  const replaced = JSON.stringify(spec.steps, (key, value) =>
    typeof value === 'string' && textFields.has(key) ? value.replaceAll(from, () => to) : value,
  );
  return replaced === JSON.stringify(spec.steps) ? undefined : JSON.stringify({ ...spec, steps: JSON.parse(replaced) });
}
