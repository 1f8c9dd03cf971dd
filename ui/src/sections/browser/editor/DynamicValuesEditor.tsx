/*
 * Edits the values that a flow asks for before a run. Names and defaults come from the JSON text
 * in `value`, while descriptions, types and the secret flag come from `definitions`. Nothing is
 * stored here except interface state: changes go to the parent through callbacks, and the rows are
 * parsed again from the text it passes back. The raw JSON field at the bottom edits the same text.
 */
import { useState } from 'react';
import type { ParamType } from '../../../../../common/skill/parameters';
import type { ParamDefinition, Variables } from '../../../../../common/skill/spec';
import { recordOf } from '../../../../../common/skill/values';
import { AddIcon, Button, confirm, NoticeAlert, Stack } from '../../../kit';
import { type Definitions, nextValueName, parseDynamicValues, readDefaultValue, renameProblem, toValuesText } from './dynamicValues';
import { ChoiceInput, DeleteButton, TextInput, Toggle, useTypedText } from './fields';
import { Folded, PanelEmptyLine, PanelSectionCard } from './panels';

/**
 * Serves both as the options of the type field and as the label in a row's note. The `Record` type
 * makes a missing label for a `ParamType` a compile error.
 */
const types: Record<ParamType, string> = {
  string: '文本',
  number: '数字',
  boolean: '是/否',
  json: 'JSON',
  file: '文件',
  directory: '文件夹',
};

interface DynamicValuesEditorProps {
  /** The defaults, as JSON text. */
  value: string;
  /**
   * Keyed by value name. A value may have no entry, in which case its row uses the defaults.
   */
  definitions: Definitions;
  /** The titles of the steps that use a value. */
  usesOf(name: string): string[];
  onChange(text: string): void;
  onDefinitionsChange(definitions: Definitions): void;
  onRename(from: string, to: string): void;
  onRemove(name: string): void;
}

/** The values that a run asks for, with their defaults, descriptions and types. */
export function DynamicValuesEditor({
  value,
  definitions,
  usesOf,
  onChange,
  onDefinitionsChange,
  onRename,
  onRemove,
}: DynamicValuesEditorProps) {
  // Invalid JSON gives an error and no values. The rows then disappear and adding is disabled, but
  // the JSON field stays so that the text can be repaired.
  const { values, error } = parseDynamicValues(value);
  // The name of the value added last, whose row starts open.
  const [added, setAdded] = useState('');
  // A renamed row keeps its key, so that it stays open and the focus stays in it.
  const [rowKeys, setRowKeys] = useState<Record<string, string>>({});
  // `hasOwn` matters because users choose the names: a plain lookup of "constructor" would find
  // the inherited property.
  const keyOf = (name: string) => (Object.hasOwn(rowKeys, name) ? rowKeys[name] : name);
  const write = (next: Variables) => onChange(toValuesText(next));

  function add(known: Variables) {
    const name = nextValueName(known);
    setAdded(name);
    // A fresh key, so that the new row doesn't take over the state of an earlier row with the same
    // name.
    setRowKeys({ ...rowKeys, [name]: crypto.randomUUID() });
    write({ ...known, [name]: '' });
  }
  function rename(from: string, to: string) {
    // Renaming city to town gives town the key "city". The name city then needs a new key, or a
    // later value of that name would share a React key with town.
    setRowKeys({ ...rowKeys, [to]: keyOf(from), [from]: crypto.randomUUID() });
    onRename(from, to);
  }
  async function remove(name: string) {
    // Found when the user clicks, so the message names the steps that use the value now.
    const uses = usesOf(name).map(title => `“${title}”`);
    const question = {
      title: '删除动态内容',
      message: `节点${uses.join('、')}用到了“${definitions[name]?.description || name}”。删除后，执行时这些地方会是空的。`,
      danger: true,
      confirmText: '删除',
    };
    // An unused value goes without a question, since no step would lose its content.
    if (uses.length === 0 || (await confirm(question))) onRemove(name);
  }

  return (
    <PanelSectionCard title="动态内容" note="设置流程中需要变化的值。执行前会按“说明”提示填写，每项动态内容都需要确认。">
      <Stack spacing={1}>
        {!values && <NoticeAlert severity="error">{error}</NoticeAlert>}
        {values && Object.keys(values).length === 0 && (
          <PanelEmptyLine>暂未设置动态内容。添加后，可在节点输入框中直接插入动态值。</PanelEmptyLine>
        )}
        {values &&
          Object.keys(values).map(name => (
            <ValueRow
              key={keyOf(name)}
              name={name}
              values={values}
              definition={recordOf<ParamDefinition>(definitions[name])}
              startsOpen={name === added}
              isUsed={() => usesOf(name).length > 0}
              onRename={to => rename(name, to)}
              onValue={next => write({ ...values, [name]: next })}
              onDefine={patch => onDefinitionsChange({ ...definitions, [name]: { ...recordOf(definitions[name]), ...patch } })}
              onRemove={() => remove(name)}
            />
          ))}
        <Button variant="outlined" startIcon={<AddIcon />} disabled={!values} onClick={() => values && add(values)}>
          添加动态内容
        </Button>
        <Folded title="直接编辑 JSON">
          <TextInput label="动态内容 JSON" multiline minRows={6} maxRows={12} spellCheck={false} value={value} onValueChange={onChange} />
        </Folded>
      </Stack>
    </PanelSectionCard>
  );
}

interface ValueRowProps {
  name: string;
  values: Variables;
  definition: ParamDefinition;
  startsOpen: boolean;
  /**
   * A function, so the steps are searched when a name is left and not on every render.
   */
  isUsed(): boolean;
  onRename(to: string): void;
  onValue(value: unknown): void;
  /**
   * Takes just the changed fields; the parent merges them into the existing definition.
   */
  onDefine(patch: ParamDefinition): void;
  onRemove(): void;
}

function ValueRow({ name, values, definition, startsOpen, isUsed, onRename, onValue, onDefine, onRemove }: ValueRowProps) {
  const { description, secret = false } = definition;
  const type = definition.type || 'string';
  const [problem, setProblem] = useState('');
  // Renames on leaving the field, not on each keystroke, because a half-typed name would otherwise
  // be carried into the flow.
  const naming = useTypedText(name, {
    onType: () => setProblem(''),
    onLeave(typed) {
      const to = typed.trim();
      const refusal = renameProblem(values, name, to, isUsed());
      setProblem(refusal);
      // An empty refusal means that the name is allowed. An unchanged name, also one with just
      // spaces added around it, causes no rename.
      if (!refusal && to !== name) onRename(to);
    },
  });
  // A null default is shown as the word null. Typed text goes through `readDefaultValue`, so the
  // stored default needn't be a string.
  const typing = useTypedText(values[name] === null ? 'null' : values[name], { onType: text => onValue(readDefaultValue(text)) });
  // `\w` covers ASCII letters, digits and the underscore: user_1 passes, while a Chinese name gets
  // the hint. This is advice and doesn't itself block the name.
  const nameHint = /^\w+$/.test(name) ? undefined : '只有由字母、数字和下划线组成的名称才能插入到节点中';
  // Undefined for a type outside the list; the note then shows the type itself in capitals.
  const typeLabel = types[type as ParamType];

  return (
    <Folded
      title={description || name}
      note={`${description ? name : '尚未填写执行提示'} · ${typeLabel ?? String(type).toUpperCase()}`}
      startsOpen={startsOpen}
      action={<DeleteButton label={`删除动态内容 ${name}`} hint="删除这项动态内容" onClick={onRemove} />}
    >
      <TextInput label="动态值名称" {...naming} error={!!problem} helperText={problem || nameHint} />
      <TextInput label="说明（执行时显示）" value={description} onValueChange={text => onDefine({ description: text })} />
      {secret ? <TextInput label="默认内容" disabled value="保密内容在执行时填写" /> : <TextInput label="默认内容" {...typing} />}
      <ChoiceInput label="内容类型" value={type} options={types} onValueChange={next => onDefine({ type: next })} />
      <Toggle
        label="密码等保密内容"
        checked={secret}
        onValueChange={on => {
          // Empties the default before the value is marked secret, so the old content leaves the
          // values text. Switching the toggle off again doesn't bring it back.
          if (on) onValue('');
          onDefine({ secret: on });
        }}
      />
    </Folded>
  );
}
