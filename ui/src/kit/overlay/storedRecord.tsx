import Box from '@mui/material/Box';
import FormControlLabel from '@mui/material/FormControlLabel';
import Radio from '@mui/material/Radio';
import RadioGroup from '@mui/material/RadioGroup';
import { useId, useState } from 'react';
import { sentenceOf } from '../data/errorTexts';
import { type Clash, type Merged, type MergeOptions, mergeChanges, startAfter } from '../data/mergeChanges';
import type { Outcome } from '../data/outcome';
import type { FieldDefinition } from '../form/fields';
import { ConfirmDialog } from '../layout';
import { askWith } from './questions';

/** A stored record that others may change while its form is open. */
export interface StoredRecord<Form> extends Pick<MergeOptions, 'single' | 'entryKeys' | 'keyless'> {
  /** Reads the record again and returns it as the form's values. */
  read(): Promise<Form>;
  /** Its parts belong together, so others' changes are never combined with the user's without asking. */
  whole?: boolean;
  /** The user's name for a field or list entry. */
  labelOf?(path: string[]): string | undefined;
  /** A value as the user reads it. */
  textOf?(value: unknown, path: string[]): string | undefined;
}

export interface Latest<Form> {
  /** The user's changes over what is stored now. */
  value: Form;
  current: Form;
}

/** The outcome after the user has gone back to the form: nothing was saved, and nothing has to be reported. */
const wentBack = { ok: false, error: '', reported: true, cause: undefined } as const;

/**
 * Reads a record again and lays the user's changes over it, for use right before a save. Where somebody else has changed the same field,
 * the user chooses; what they typed stays if they go back. `sent` is what the last attempt to save has sent: its response may be lost.
 */
export async function overStored<Form>(opened: Form, typed: Form, stored: StoredRecord<Form>, sent?: Form): Promise<Outcome<Latest<Form>>> {
  let current: Form;
  try {
    current = await stored.read();
  } catch (cause) {
    return { ok: false, error: sentenceOf(cause, '读取最新内容失败，修改还没有保存，请重试'), reported: false, cause };
  }
  const { single, entryKeys, keyless } = stored;
  const start = startAfter(opened, sent, current);
  const merged = mergeChanges(start, typed, current, { single, entryKeys, keyless });
  if (!merged.clashes.length && !(stored.whole && merged.others.length)) return { ok: true, value: { value: merged.value, current } };
  const theirs = await askWith<ReadonlySet<string>>(end => <ChangedMeanwhile merged={merged} stored={stored} end={end} />);
  if (!theirs) return wentBack;
  const { value } = mergeChanges(start, typed, current, { single, entryKeys, keyless, takesTheirs: ({ path }) => theirs.has(keyOf(path)) });
  return { ok: true, value: { value, current } };
}

/** Names and shows the values of a form's own fields. */
export const textsOfFields = <Form,>(fields: FieldDefinition<Form>[] = []): Pick<StoredRecord<Form>, 'labelOf' | 'textOf'> => ({
  labelOf: ([name]) => fields.find(({ key }) => key === name)?.label,
  textOf: (value, [name]) => fields.find(({ key }) => key === name)?.options?.find(option => option.value === value)?.label,
});

const keyOf = (path: string[]) => path.join('\n');

/** Lets the user choose between their own and the stored value, for each field that both have changed. */
function ChangedMeanwhile<Form>({
  merged: { clashes, others },
  stored: { labelOf, textOf },
  end,
}: {
  merged: Merged<Form>;
  stored: StoredRecord<Form>;
  end(theirs?: ReadonlySet<string>): void;
}) {
  const [theirs, setTheirs] = useState<ReadonlySet<string>>(new Set());
  const labels = [...new Set(others.map(path => labelOf?.(path)).filter(label => label !== undefined))];
  const choose = (key: string, taken: boolean) => setTheirs(new Set(taken ? [...theirs, key] : [...theirs].filter(other => other !== key)));
  return (
    <ConfirmDialog
      open
      title="其他人刚刚也做了修改"
      confirmText="保存"
      cancelText="返回修改"
      onConfirm={() => end(theirs)}
      onCancel={() => end()}
      message={
        <Box sx={{ display: 'grid', gap: 2 }}>
          {clashes.length > 0 && '下面的内容你们都改过，请选择保留哪一份。'}
          {clashes.map(clash => (
            <ClashChoice
              key={keyOf(clash.path)}
              clash={clash}
              label={labelOf?.(clash.path) ?? '内容'}
              textOf={value => textOf?.(value, clash.path) ?? plainText(value)}
              takesTheirs={theirs.has(keyOf(clash.path))}
              onChoose={taken => choose(keyOf(clash.path), taken)}
            />
          ))}
          {others.length > 0 && `对方${clashes.length ? '还' : ''}修改了${labels.join('、') || '其他内容'}，保存后会与你的修改一并保留。`}
        </Box>
      }
    />
  );
}

function ClashChoice({
  clash,
  label,
  textOf,
  takesTheirs,
  onChoose,
}: {
  clash: Clash;
  label: string;
  textOf(value: unknown): string;
  takesTheirs: boolean;
  onChoose(taken: boolean): void;
}) {
  const id = useId();
  const sides = [
    { name: '我的', value: clash.typed },
    { name: '对方的', value: clash.current },
  ];
  return (
    <Box>
      <Box id={id} sx={{ color: 'text.primary', fontWeight: 600 }}>
        {label}
      </Box>
      <RadioGroup aria-labelledby={id} value={takesTheirs ? 1 : 0} onChange={(_, side) => onChoose(side === '1')}>
        {sides.map(({ name, value }, side) => (
          <FormControlLabel
            key={name}
            value={side}
            control={<Radio size="small" />}
            sx={{ alignItems: 'flex-start', mr: 0, '& .MuiFormControlLabel-label': { minWidth: 0, py: 1 } }}
            label={
              <Box sx={{ maxHeight: 120, overflowY: 'auto', whiteSpace: 'pre-wrap', userSelect: 'text' }}>
                {name}：{textOf(value)}
              </Box>
            }
          />
        ))}
      </RadioGroup>
    </Box>
  );
}

function plainText(value: unknown): string {
  if (value === undefined || value === null || value === '') return '无';
  if (typeof value === 'boolean') return value ? '开启' : '关闭';
  if (Array.isArray(value)) return value.length ? `共 ${value.length} 项` : '无';
  if (typeof value !== 'object') return String(value);
  const { name, title, label } = value as Record<string, unknown>;
  return String(name || title || label || '修改后的内容');
}
