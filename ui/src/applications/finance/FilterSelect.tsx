import { type Choice, SearchSelect } from '../../kit';

/** A searchable filter. An empty selection means all, and `all` is its label. */
export function FilterSelect({ all, ...select }: { all: string; value: string; options: Choice[]; onChange(value: string): void }) {
  return <SearchSelect {...select} aria-label={all} placeholder={all} />;
}
