/*
 * Wraps a searchable select so that each query goes to the caller's fetchOptions, a failed fetch
 * becomes an empty result list, and options are shown with their picture beside the label.
 */
import { type Choice, SearchSelect } from '../../../kit';
import { Identity } from '../pieces/MasterDataThumbnail';

interface FilterOption {
  id: string;
  label: string;
  imageUrl?: string;
}
/**
 * Carries the option's id a second time as value, which the select works with, and keeps imageUrl
 * so that contentOf can draw the picture.
 */
type Entry = Choice & FilterOption;

/** A filter whose options are fetched by the typed text. Nothing chosen means all. */
export function AsyncFilterSelect({
  allLabel,
  value,
  fetchOptions,
  onChange,
}: {
  allLabel: string;
  value: string;
  fetchOptions(text: string): Promise<FilterOption[]>;
  onChange(id: string): void;
}) {
  return (
    <SearchSelect
      aria-label={allLabel}
      placeholder={allLabel}
      noOptionsText="没有匹配的结果"
      value={value}
      onChange={onChange}
      options={async text => (await fetchOptions(text).catch(() => [])).map((option): Entry => ({ ...option, value: option.id }))}
      contentOf={option => <Identity size={24} label={option.label} src={(option as Entry).imageUrl} />}
    />
  );
}
