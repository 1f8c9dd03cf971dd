/*
 * Draws the settings panels for three kinds of step: waiting, running a Python script and giving a
 * variable a new value. The panels read the step from their props, fill gaps with defaults for
 * display, and report edits as partial patches through onChange. A default such as the 1000 ms
 * wait is therefore shown without being stored until an edit writes it. The script panel patches
 * its nested record through useStepRecord, because that record can change while the file dialog is
 * open. The variables list feeds both the text inputs that accept placeholders and the dropdowns
 * that pick a variable.
 */
import { fileNameOf, hasPlaceholder, textOf } from '../../../../../../common/skill/values';
import { qiwu } from '../../../../host/desktop';
import { Button, errorMessageOf, NoticeAlert } from '../../../../kit';
import { ChoiceInput, NumberInput, TextInput, VariableTextField, variableOptions } from '../fields';
import { Caution, FieldRow, Note, PanelSectionCard } from '../panels';
import { useStepRecord } from './destination';
import { ResultName, type StepEditorProps, StepNumber } from './stepEditor';

/**
 * A mode other than 'random', including a missing one, is edited as a fixed wait, so a step
 * without a mode shows the single duration field.
 */
export function WaitStepEditor({ step, variables, onChange }: StepEditorProps) {
  // These defaults fill in for undefined only; a cleared field that holds an empty string stays
  // empty on screen.
  const { durationMs = 1000, minMs = 800, maxMs = 1600 } = step;
  const isRandom = step.mode === 'random';
  // Text with a placeholder becomes NaN here, and a comparison with NaN is false, so a range such
  // as {{min}} to 1600 is not marked as reversed. With 1700 and 1600 the maximum is marked, but
  // the values are still stored as typed.
  const isReversed = Number(minMs) > Number(maxMs);
  // Turns a shown value into one to store: '500' becomes 500, null becomes the usual value, and
  // 'abc' gives NaN and so 0. Text with a placeholder is kept as it is, since Number would destroy
  // it.
  const asStored = (value: unknown, usual: number) => (hasPlaceholder(textOf(value)) ? value : Number(value ?? usual) || 0);
  // Writes the numbers along with the mode, so the durations on screen are stored even if the user
  // never edits them. The fields of the mode being left are not in the patch.
  const choose = (mode: string) =>
    onChange(
      mode === 'random'
        ? { mode, minMs: asStored(minMs, 800), maxMs: asStored(maxMs, 1600) }
        : { mode, durationMs: asStored(durationMs, 1000) },
    );
  return (
    <PanelSectionCard title="等待多久">
      <ChoiceInput
        label="等待方式"
        value={isRandom ? 'random' : 'fixed'}
        options={{ fixed: '固定时长', random: '随机时间范围' }}
        onValueChange={choose}
      />
      {isRandom ? (
        <FieldRow>
          <NumberInput label="最短时间(ms)" value={minMs} variables={variables} onValueChange={value => onChange({ minMs: value })} />
          <NumberInput
            label="最长时间(ms)"
            value={maxMs}
            variables={variables}
            error={isReversed}
            helperText={isReversed ? '不能小于最短时间' : '每次执行重新随机'}
            onValueChange={value => onChange({ maxMs: value })}
          />
        </FieldRow>
      ) : (
        <NumberInput
          label="等待时间(ms)"
          value={durationMs}
          variables={variables}
          onValueChange={value => onChange({ durationMs: value })}
        />
      )}
      <Note>等待支持暂停和停止；随机模式会把本次实际等待时间记录到执行轨迹。</Note>
    </PanelSectionCard>
  );
}

/**
 * The script lives in the nested record step.script, while the input, output name and timeout are
 * fields of the step itself. That is why some edits go through put and others straight through
 * onChange.
 */
export function ScriptStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  const [script, put] = useStepRecord(editor, 'script');
  // The step's own result is left out, under its stored name or the default one, because it has no
  // value from this run before the script has finished. Entries marked isField are left out too.
  const inputs = variables.filter(({ name, isField }) => !isField && name !== (step.into ?? 'scriptResult'));

  // Reads a .py file of at most 50,000 bytes into the step. Nothing is patched when no file comes
  // back, so the script already there survives a cancelled dialog.
  async function load() {
    try {
      const file = await qiwu?.pickTextFile({ title: '选择 Python 脚本', extensions: ['.py'], maxBytes: 50_000 });
      // Replaces the whole record instead of merging, which also drops a loadError left by an
      // earlier attempt.
      if (file) onChange({ script: { language: 'python', code: file.content, fileName: fileNameOf(file.path) } });
    } catch (error) {
      // Merges only the message into the record, so the code typed so far is kept. The message is
      // part of the step, and the next edit of the code blanks it.
      put({ loadError: errorMessageOf(error, '脚本文件读取失败') });
    }
  }

  return (
    <PanelSectionCard
      title="Python 数据处理脚本"
      note="定义 main(input, vars) 并返回结果。由桌面端内置 Python 3 在独立进程执行；请只运行可信脚本。"
      action={
        qiwu && (
          <Button variant="outlined" onClick={load}>
            上传 .py
          </Button>
        )
      }
    >
      {!!script.loadError && <NoticeAlert severity="error">{textOf(script.loadError)}</NoticeAlert>}
      <TextInput
        label={script.fileName ? `脚本内容 · ${script.fileName}` : '脚本内容'}
        multiline
        minRows={10}
        maxRows={22}
        value={script.code}
        onValueChange={code => put({ code, loadError: '' })}
        slotProps={{ htmlInput: { spellCheck: false, style: { fontFamily: 'monospace' } } }}
      />
      <FieldRow>
        <ChoiceInput
          label="输入变量"
          helperText="main 的 input 参数"
          value={step.input}
          options={[{ value: '', label: '不传入单独值' }, ...variableOptions(inputs)]}
          onValueChange={input => onChange({ input })}
        />
        <ResultName editor={editor} field="into" label="输出变量" usual="scriptResult" />
        <StepNumber editor={editor} field="timeoutMs" label="超时(ms)" usual={5000} min={100} max={60_000} />
      </FieldRow>
    </PanelSectionCard>
  );
}

/**
 * The keys are the values stored in step.sourceType and the texts are what the dropdown shows.
 */
const valueSources = { template: '文本 / 模板', variable: '另一个变量', number: '数字', boolean: '布尔值', json: 'JSON' };
/**
 * A source type without an entry, such as number, gets undefined and so no helper text.
 */
const examples: Record<string, string> = { template: '例如 订单_{{date}}', json: '例如 {"status": "done"}' };

/**
 * The input for the new value depends on the source: another variable goes to step.sourceVariable,
 * while the other sources share step.value. Switching between text, number and JSON therefore
 * keeps what was typed.
 */
export function AssignStepEditor({ step, variables, onChange }: StepEditorProps) {
  const name = textOf(step.variable);
  const sourceType: string = step.sourceType || 'template';
  // Only whole variables can be assigned to, not entries marked isField. The source dropdown
  // further down does offer those entries.
  const targets = variables.filter(({ isField }) => !isField);
  // True when the step names a variable that is no longer on offer, for example after it was
  // renamed. An empty name means nothing was chosen yet and is not an error.
  const isUndefined = name !== '' && !targets.some(variable => variable.name === name);
  // A boolean without a value is shown as true, and has to run as true too.
  const chooseSource = (next: string) =>
    onChange({ sourceType: next, ...(next === 'boolean' && { value: textOf(step.value) !== 'false' }) });
  // An undefined name is added to the options as a disabled entry, so the dropdown can still show
  // what the step refers to without letting it be picked again. The source list leaves out the
  // target, which keeps a variable from being assigned to itself.
  return (
    <PanelSectionCard title="修改已有变量" note="选择一个已经定义的动态值并更新它。需要新内容时，请先在右侧“动态内容”中添加。">
      {targets.length === 0 && <Caution>当前没有可赋值的动态值。请先添加动态内容，或把本节点放到产生结果的节点之后。</Caution>}
      <ChoiceInput
        label="要修改的变量"
        value={name}
        error={isUndefined}
        helperText={isUndefined ? '该变量尚未定义，请重新选择' : '只显示当前节点之前已经存在的变量'}
        options={[
          { value: '', label: '请选择变量', disabled: true },
          ...(isUndefined ? [{ value: name, label: `${name}（未定义）`, disabled: true }] : []),
          ...variableOptions(targets),
        ]}
        onValueChange={variable => onChange({ variable })}
      />
      <FieldRow>
        <ChoiceInput label="值的来源" value={sourceType} options={valueSources} onValueChange={chooseSource} />
        {sourceType === 'variable' && (
          <ChoiceInput
            label="来源变量"
            value={step.sourceVariable}
            options={variableOptions(variables.filter(variable => variable.name !== name))}
            onValueChange={sourceVariable => onChange({ sourceVariable })}
          />
        )}
        {sourceType === 'boolean' && (
          <ChoiceInput
            label="赋值"
            value={textOf(step.value ?? true).toLowerCase() === 'true'}
            options={{ true: '是（true）', false: '否（false）' }}
            onValueChange={value => onChange({ value: value === 'true' })}
          />
        )}
        {sourceType !== 'variable' && sourceType !== 'boolean' && (
          <VariableTextField
            label="值"
            helperText={examples[sourceType]}
            value={step.value}
            variables={variables}
            onValueChange={value => onChange({ value })}
          />
        )}
      </FieldRow>
    </PanelSectionCard>
  );
}
