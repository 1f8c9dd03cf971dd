/*
 * Draws the condition forms of steps that branch, repeat or wait. ConditionFields keeps no state:
 * it shows the condition it is given and reports each edit as a whole new one. ConditionEditor
 * connects it to a step, reading through conditionOf and writing back through onChange. The
 * repeating and waiting editors place their numeric limits below that same card.
 */
import {
  type Condition,
  type ConditionType,
  conditionOf,
  conditionOperators,
  operatorsWithoutValue,
  withConditionType,
} from '../conditions';
import { ElementLocatorEditor } from '../ElementLocatorEditor';
import { ChoiceInput, VariableTextField, variableOptions } from '../fields';
import { FieldRow, Note, PanelSectionCard } from '../panels';
import type { StepContext } from '../stepContext';
import { type StepEditorProps, StepNumber } from './stepEditor';

/**
 * Being a Record over ConditionType, this fails to compile when a type has no label. Its keys are
 * also the values that the type selector passes on.
 */
const types: Record<ConditionType, string> = { variable: '变量比较', exists: '元素状态', text: '页面文字', url: '网址' };
/** The default operator first, then its opposite. */
const judgements = {
  exists: { exists: '元素出现', notExists: '元素未出现' },
  text: { contains: '页面包含文字', notContains: '页面不包含文字' },
  url: { contains: '网址包含', notContains: '网址不包含' },
};

/**
 * Asks for just two parts of the step context, so the fields can also be used for a condition that
 * is not a step's own.
 */
interface ConditionFieldsProps extends Pick<StepContext, 'variables' | 'pickerUrl'> {
  condition: Condition;
  /**
   * Receives the complete condition, not a patch.
   */
  onChange(condition: Condition): void;
}

export function ConditionFields({ condition, variables, pickerUrl, onChange }: ConditionFieldsProps) {
  // The default 'equals' suits variable comparisons only. For the other types it is no key of
  // their judgements, so the selector below shows their first entry: a text condition without an
  // operator appears as 'contains'. Nothing is stored until the user makes a choice.
  const { type, operator = 'equals' } = condition;
  // Merges one change into the condition. A change of type goes through withConditionType instead,
  // since merging would leave the old type's fields behind.
  const put = (patch: Partial<Condition>) => onChange({ ...condition, ...patch });
  const text = (field: 'value' | 'text' | 'url', label: string) => (
    <VariableTextField label={label} value={condition[field]} variables={variables} onValueChange={value => put({ [field]: value })} />
  );
  // Variable comparisons have their own table, which is why `judgements` has no entry for them.
  // The wider type lets either table be searched with any stored operator.
  const operators: Record<string, string> = type === 'variable' ? conditionOperators : judgements[type];
  // Choosing an operator that needs no value hides the value field but leaves the stored value, so
  // it is there again when the user switches back.
  return (
    <>
      <FieldRow>
        <ChoiceInput label="条件类型" value={type} options={types} onValueChange={next => onChange(withConditionType(condition, next))} />
        <ChoiceInput
          label={type === 'variable' ? '比较方式' : '判断方式'}
          value={operator in operators ? operator : Object.keys(operators)[0]}
          options={operators}
          onValueChange={next => put({ operator: next })}
        />
      </FieldRow>
      {type === 'variable' && (
        <ChoiceInput
          label="变量名"
          value={condition.variable}
          options={variableOptions(variables)}
          onValueChange={variable => put({ variable })}
        />
      )}
      {type === 'variable' && !operatorsWithoutValue.has(operator) && text('value', '比较值')}
      {type === 'text' && text('text', '页面文字')}
      {type === 'url' && text('url', '网址内容')}
      {type === 'exists' && (
        <ElementLocatorEditor
          label="用于判断状态的元素"
          value={condition.locator}
          pickerUrl={pickerUrl}
          onChange={locator => put({ locator })}
        />
      )}
    </>
  );
}

/**
 * The condition is derived from the step on each render, so opening an older step changes nothing;
 * its newer form is stored with the first edit.
 */
export function ConditionEditor({ step, variables, pickerUrl, onChange }: StepEditorProps) {
  return (
    <PanelSectionCard title="判断条件">
      <ConditionFields
        condition={conditionOf(step)}
        variables={variables}
        pickerUrl={pickerUrl}
        // Remove an older step's own locator: it would override the condition, which now holds it.
        onChange={condition => onChange({ condition, locator: undefined })}
      />
      {step.action === 'if' && <Note>在右侧可分别向“条件成立”和“否则”分支添加步骤。</Note>}
    </PanelSectionCard>
  );
}

/**
 * The limit ends a loop whose condition never stops holding. It is offered as 20 and may be set
 * from 1 to 10,000.
 */
export function WhileStepEditor(editor: StepEditorProps) {
  return (
    <>
      <ConditionEditor {...editor} />
      <PanelSectionCard title="安全上限">
        <StepNumber
          editor={editor}
          field="maxIterations"
          label="最多重复次数"
          hint="达到上限而条件仍然成立时，按失败处理"
          usual={20}
          min={1}
          max={10_000}
        />
      </PanelSectionCard>
    </>
  );
}

export function WaitForStepEditor(editor: StepEditorProps) {
  // A step's waitForMs serves as the usual timeout, so 3000 there is offered as 3000. When it is
  // missing, zero or not a number, `||` gives 15,000. Edits go to timeoutMs and leave waitForMs as
  // it was.
  const usual = Number(editor.step.waitForMs) || 15_000;
  return (
    <>
      <ConditionEditor {...editor} />
      <PanelSectionCard title="等待多久">
        <FieldRow>
          <StepNumber
            editor={editor}
            field="timeoutMs"
            label="最长等待(ms)"
            hint="超时后按失败处理"
            usual={usual}
            min={100}
            max={300_000}
          />
          <StepNumber editor={editor} field="pollIntervalMs" label="检查间隔(ms)" usual={200} min={50} max={5000} />
        </FieldRow>
      </PanelSectionCard>
    </>
  );
}
