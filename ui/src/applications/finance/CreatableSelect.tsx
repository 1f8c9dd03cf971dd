import { type Choice, SearchSelect } from '../../kit';

export interface CreatableSelectProps {
  name?: string;
  label?: string;
  value: string;
  options: Choice[];
  onChange(value: string, option?: Choice): void;
  /** Returns nothing if creating failed; the error has already been shown. */
  onCreate(name: string): Promise<Choice | undefined>;
  placeholder?: string;
  required?: boolean;
  error?: boolean;
  helperText?: string;
  disabled?: boolean;
  createOptionLabel?(name: string): string;
}

/** Selects an archive record, or creates one from the typed name. */
export function CreatableSelect({ onChange, placeholder = '可搜索，输入新名称直接新建', ...props }: CreatableSelectProps) {
  return (
    <SearchSelect
      {...props}
      placeholder={placeholder}
      noOptionsText="无匹配选项"
      onChange={value => value || onChange('')}
      onPick={option => option && onChange(option.value, option)}
    />
  );
}
