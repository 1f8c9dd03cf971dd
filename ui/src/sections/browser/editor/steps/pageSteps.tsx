/*
 * Renders the editors for steps that act on the page or browser as a whole: opening an address,
 * moving through history, scrolling, handling tabs and verifying an outcome. Each editor first
 * settles a mode, falling back to a default when the step has none, and then shows just the fields
 * that mode needs. Changes go out as patches that are merged shallowly into the step, so nested
 * records are rebuilt in full before they are sent. Fields hidden by a change of mode keep their
 * stored values.
 */
import { recordOf } from '../../../../../../common/skill/values';
import { ChoiceInput, NumberInput, VariableTextField, variableOptions } from '../fields';
import { FieldRow, Note, PanelSectionCard } from '../panels';
import { ResultName, type StepEditorProps, StepNumber, Target } from './stepEditor';

/**
 * The locator is a fallback for steps without an address: its editor appears only while url is
 * empty and a locator is already stored. Typing an address therefore hides it but does not delete
 * it.
 */
export function NavigateStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  return (
    <>
      <PanelSectionCard title="打开哪个网页">
        <VariableTextField
          label="网页地址"
          placeholder="https://example.com/orders"
          value={step.url}
          variables={variables}
          onValueChange={url => onChange({ url })}
        />
        {step.navigationEffect === true && <Note>这个页面由上一步的操作打开：执行时只等待跳转完成，不会再打开这里的地址。</Note>}
      </PanelSectionCard>
      {!step.url && step.locator && <Target editor={editor} label="没有地址时点击的链接" />}
    </>
  );
}

/**
 * A missing command is displayed as refresh without being stored; only a choice by the user writes
 * it.
 */
export function BrowserStepEditor({ step, onChange }: StepEditorProps) {
  return (
    <PanelSectionCard title="对当前页面做什么">
      <ChoiceInput
        label="导航方式"
        value={step.command || 'refresh'}
        options={{ refresh: '刷新页面', back: '后退到上一页', forward: '前进到下一页' }}
        onValueChange={command => onChange({ command })}
      />
    </PanelSectionCard>
  );
}

export function ScrollStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  // Without a stored mode the position field is shown, starting at 0. Changing y spreads the
  // existing record first, so { x: 10, y: 0 } with 300 typed becomes { x: 10, y: 300 }.
  const mode = step.scrollMode || 'position';
  return (
    <>
      <PanelSectionCard title="滚动到哪里">
        <FieldRow>
          <ChoiceInput
            label="滚动方式"
            value={mode}
            options={{ top: '页面顶部', bottom: '页面底部', position: '指定位置', element: '某个元素' }}
            onValueChange={scrollMode => onChange({ scrollMode })}
          />
          {mode === 'position' && (
            <NumberInput
              label="距页面顶部(像素)"
              value={step.to?.y ?? 0}
              variables={variables}
              onValueChange={y => onChange({ to: { ...recordOf(step.to), y } })}
            />
          )}
        </FieldRow>
      </PanelSectionCard>
      {mode === 'element' && <Target editor={editor} label="要滚动到的元素" />}
    </>
  );
}

/**
 * The keys are stored in step.command, and the editor below branches on them, so renaming one here
 * would detach flows already saved with it.
 */
const tabCommands = { 'wait-new': '等待新标签页并切换过去', switch: '切换到已有标签页', new: '新建标签页', close: '关闭标签页' };
const tabMatches = { latest: '最新的一个', title: '按标题', url: '按网址', index: '按顺序' };

export function TabStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  const command = step.command || 'wait-new';
  // match says which tab is meant. It may be absent, in which case the mode is shown as latest and
  // no further field appears.
  const match = recordOf(step.match);
  // Rebuilds the whole match record around one change, as onChange would otherwise drop the other
  // entries. Title and address share value: switching { mode: 'title', value: 'Orders' } to url
  // gives { mode: 'url', value: 'Orders' }.
  const put = (patch: object) => onChange({ match: { ...match, ...patch } });
  // Only "new" takes an address; every other command, closing included, has to say which tab it
  // means. The wait limit applies to wait-new alone.
  return (
    <PanelSectionCard title="标签页操作">
      <ChoiceInput label="要做什么" value={command} options={tabCommands} onValueChange={next => onChange({ command: next })} />
      {command === 'new' ? (
        <VariableTextField label="网页地址" value={step.url} variables={variables} onValueChange={url => onChange({ url })} />
      ) : (
        <FieldRow>
          <ChoiceInput label="哪一个标签页" value={match.mode || 'latest'} options={tabMatches} onValueChange={mode => put({ mode })} />
          {(match.mode === 'title' || match.mode === 'url') && (
            <VariableTextField
              label={match.mode === 'title' ? '标题包含' : '网址包含'}
              value={match.value}
              variables={variables}
              onValueChange={value => put({ value })}
            />
          )}
          {match.mode === 'index' && (
            <NumberInput
              label="第几个"
              min={1}
              whole
              value={match.index ?? 1}
              variables={variables}
              onValueChange={index => put({ index })}
            />
          )}
        </FieldRow>
      )}
      <FieldRow>
        {command === 'wait-new' && <StepNumber editor={editor} field="timeoutMs" label="最长等待(ms)" usual={15_000} min={100} />}
        <ResultName editor={editor} field="into" label="结果变量" usual="" hint="记下这个标签页的标题和网址" />
      </FieldRow>
    </PanelSectionCard>
  );
}

/**
 * The key prefixes carry meaning: the editor shows the page text field for keys starting with
 * "text" and the element picker for those starting with "element". A new assertion must follow
 * these prefixes or get its own condition.
 */
const assertions = {
  textContains: '页面出现指定文字',
  textNotContains: '页面没有指定文字',
  elementExists: '某个元素出现',
  elementNotExists: '某个元素消失',
  urlContains: '网址包含指定内容',
  variableEquals: '变量等于指定值',
  downloadExists: '文件已经下载',
};
const severities = { error: '按失败处理', warning: '只提醒，继续执行', confirm: '继续执行，结果待人工确认' };

export function VerifyStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  const assertion: string = step.assertion || 'textContains';
  // Builds a text field bound to the named step property. The computed key in the patch lets the
  // same helper serve expectText, expectUrl and expectedValue.
  const text = (field: string, label: string) => (
    <VariableTextField label={label} value={step[field]} variables={variables} onValueChange={value => onChange({ [field]: value })} />
  );
  // Offers variables as choices but leaves out entries marked isField. usual is shown when the
  // step names no variable and is not stored by being shown.
  const variable = (label: string, usual = '') => (
    <ChoiceInput
      label={label}
      value={step.variable || usual}
      options={variableOptions(variables.filter(({ isField }) => !isField))}
      onValueChange={name => onChange({ variable: name })}
    />
  );
  // The wait limit shown is timeoutMs if set, otherwise a non-zero numeric waitForMs, otherwise
  // 10000. A step with only waitForMs 5000 shows 5000; with neither, Number(undefined) is NaN and
  // the fallback applies.
  return (
    <>
      <PanelSectionCard title="怎样算完成">
        <FieldRow>
          <ChoiceInput label="验证方式" value={assertion} options={assertions} onValueChange={next => onChange({ assertion: next })} />
          {assertion.startsWith('text') && text('expectText', '页面文字')}
          {assertion === 'urlContains' && text('expectUrl', '网址内容')}
          {assertion === 'variableEquals' && variable('变量名')}
          {assertion === 'variableEquals' && text('expectedValue', '应当等于')}
          {assertion === 'downloadExists' && variable('下载节点的结果变量', 'downloadedFilePath')}
        </FieldRow>
        <FieldRow>
          <ChoiceInput
            label="没有通过时"
            value={step.severity || 'error'}
            options={severities}
            onValueChange={severity => onChange({ severity })}
          />
          <StepNumber
            editor={editor}
            field="timeoutMs"
            label="最长等待(ms)"
            usual={Number(step.waitForMs) || 10_000}
            min={500}
            max={60_000}
          />
        </FieldRow>
      </PanelSectionCard>
      {assertion.startsWith('element') && <Target editor={editor} label="要检查的元素" />}
    </>
  );
}
