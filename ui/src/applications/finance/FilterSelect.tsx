import { type Choice, SearchSelect } from '../../kit';

/** A searchable filter. Nothing chosen means all, which is what `all` says. */
export function FilterSelect({ all, ...select }: { all: string; value: string; options: Choice[]; onChange(value: string): void }) {
  return <SearchSelect {...select} aria-label={all} placeholder={all} />;
}
