import type { Choice } from '../form/fields';
import type { statusTones } from '../layout/tokens';
import { toneOfState } from './stateTones';

export type Tone = keyof typeof statusTones | { color: string; background: string; dot?: string };

export interface CodeTable {
  /** An unknown code is shown as it is. */
  label(code: string | null | undefined): string;
  tone(code: string | null | undefined): Tone;
  /** For filters and selects. */
  options: Choice[];
}

/**
 * The codes of one record type with their texts: chips, filters and selects all come from it. The colour follows from the text; a tone is
 * given only where it must differ.
 */
export function codeTable<Code extends string>(
  rows: { [Key in Code]: readonly [label: string, tone?: Tone] },
  unknown?: string,
): CodeTable {
  const known = new Map<string, readonly [label: string, tone?: Tone]>(Object.entries(rows));
  return {
    label: code => known.get(code ?? '')?.[0] ?? unknown ?? code ?? '',
    tone(code) {
      const row = known.get(code ?? '');
      return row?.[1] ?? toneOfState(row?.[0] ?? unknown ?? '');
    },
    options: [...known].map(([value, [label]]) => ({ value, label })),
  };
}

/** The options of a select, from the label of each value. */
export const choicesOf = (labels: Record<string, string>): Choice[] => Object.entries(labels).map(([value, label]) => ({ value, label }));
