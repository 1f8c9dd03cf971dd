/*
 * Provides the panels for steps that act on one element or point of a page: clicking, typing,
 * selecting, checking, hovering, dragging, clicking at a position and pressing a key. Most combine
 * the shared Target picker with fields of their own, and some add the folded wait settings. Edits
 * leave as partial patches through onChange, and the next render reads them back from the step.
 * Two panels carry real logic: the positional click converts between ratios and percentages, and
 * the key panel records a keyboard event as step fields.
 */
import { isSecretInput } from '../../../../../../common/skill/parameters';
import { recordOf } from '../../../../../../common/skill/values';
import { Button } from '../../../../kit';
import { ElementLocatorEditor } from '../ElementLocatorEditor';
import { withTarget } from '../edits';
import { ChoiceInput, NumberInput, TextInput, Toggle, VariableTextField } from '../fields';
import { isLocated } from '../locatorEdits';
import { FieldRow, Folded, PanelSectionCard } from '../panels';
import { readShortcutKey } from '../stepInput';
import { type StepEditorProps, StepNumber, Target } from './stepEditor';

/**
 * Shared by the click, input and select panels. The navigation timeout appears only while waiting
 * for navigation is switched on, and a value set earlier stays in the step when it is switched
 * off.
 */
function Waiting({ editor }: { editor: StepEditorProps }) {
  const { step, onChange } = editor;
  return (
    <Folded title="等待设置" note="页面较慢，或这一步会打开新页面时再调整">
      <StepNumber editor={editor} field="waitForMs" label="最长等待元素出现(ms)" usual={15_000} />
      <Toggle label="先等待弹窗出现" checked={!!step.waitForDialog} onValueChange={waitForDialog => onChange({ waitForDialog })} />
      <NavigationToggle editor={editor} />
      {step.waitForNavigation === true && (
        <StepNumber editor={editor} field="navigationTimeoutMs" label="最长等待跳转(ms)" usual={15_000} min={1000} max={30_000} />
      )}
    </Folded>
  );
}

/**
 * Kept apart from Waiting because the key panel shows this switch without the other wait settings.
 * Only a stored true counts as on.
 */
function NavigationToggle({ editor: { step, onChange } }: { editor: StepEditorProps }) {
  return (
    <Toggle
      label="操作后等待页面跳转"
      checked={step.waitForNavigation === true}
      onValueChange={waitForNavigation => onChange({ waitForNavigation })}
    />
  );
}

export function ClickStepEditor(editor: StepEditorProps) {
  return (
    <>
      <Target editor={editor} label="要点击的元素" repeats />
      <Waiting editor={editor} />
    </>
  );
}

export function InputStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  // The hint is advice only: for a password box the field still accepts and stores whatever is
  // typed.
  const hint = isSecretInput(step)
    ? '这是密码框：请留空或插入保密的动态值，不要把密码写在流程里'
    : '固定内容在执行前仍可修改；也可以插入动态值';
  return (
    <>
      <Target editor={editor} label="要填写的输入框" repeats />
      <PanelSectionCard title="填写什么">
        <VariableTextField
          label="填写内容"
          multiline
          maxRows={8}
          helperText={hint}
          value={step.value}
          variables={variables}
          onValueChange={value => onChange({ value })}
        />
      </PanelSectionCard>
      <Waiting editor={editor} />
    </>
  );
}

/**
 * Changing the option text clears the inner value, but changing the inner value leaves the text
 * alone. A user who wants both must enter the text first.
 */
export function SelectStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  return (
    <>
      <Target editor={editor} label="要操作的下拉框" repeats />
      <PanelSectionCard title="选中哪一项">
        <FieldRow>
          <VariableTextField
            label="选项文字"
            helperText="下拉框里看得到的文字"
            value={step.optionText}
            variables={variables}
            // The recorded value belongs to the recorded option: it would be chosen whenever the new text is not found.
            onValueChange={optionText => onChange({ optionText, value: '' })}
          />
          <VariableTextField
            label="选项的内部值（可选）"
            helperText="按文字找不到时使用"
            value={step.value}
            variables={variables}
            onValueChange={value => onChange({ value })}
          />
        </FieldRow>
      </PanelSectionCard>
      <Waiting editor={editor} />
    </>
  );
}

/**
 * A step without a checked field counts as checked; only an explicit false shows the other state.
 * The dropdown reports text, so 'true' is turned back into a boolean before it is stored.
 */
export function CheckStepEditor(editor: StepEditorProps) {
  return (
    <>
      <Target editor={editor} label="要操作的复选框或开关" />
      <PanelSectionCard title="目标状态" note="已经是这个状态时不会再点击。">
        <ChoiceInput
          label="执行后应当"
          value={editor.step.checked !== false}
          options={{ true: '已勾选', false: '未勾选' }}
          onValueChange={checked => editor.onChange({ checked: checked === 'true' })}
        />
      </PanelSectionCard>
    </>
  );
}

export function HoverStepEditor(editor: StepEditorProps) {
  return (
    <>
      <Target editor={editor} label="鼠标停在哪个元素上" />
      <PanelSectionCard title="停留多久">
        <StepNumber editor={editor} field="durationMs" label="悬停时间(ms)" hint="1000 毫秒是 1 秒" usual={2000} />
      </PanelSectionCard>
    </>
  );
}

/**
 * Both pickers read a newer field first and fall back to from or to. The first one patches through
 * withTarget, which gets the step and the picked surroundings, while the second writes
 * targetLocator alone; once that is set, step.to no longer counts here.
 */
export function DragStepEditor({ step, pickerUrl, onChange }: StepEditorProps) {
  return (
    <>
      <ElementLocatorEditor
        label="要拖动的元素"
        value={step.locator ?? step.from}
        pickerUrl={pickerUrl}
        onChange={(locator, around) => onChange(withTarget(step, locator, around))}
      />
      <ElementLocatorEditor
        label="拖到哪个元素上"
        value={step.targetLocator ?? step.to}
        pickerUrl={pickerUrl}
        onChange={targetLocator => onChange({ targetLocator })}
      />
    </>
  );
}

export function VisualClickStepEditor(editor: StepEditorProps) {
  const { step, onChange } = editor;
  // Steps that store coordinates are read the same way as those with point. The first edit writes
  // a full point, which wins from then on.
  const point = recordOf<Record<'x' | 'y' | 'xRatio' | 'yRatio', number>>(step.point ?? step.coordinates);
  // Needs a locator and both ratios; with any of them missing the point is treated as window
  // pixels. An empty locator object is enough, so the picker can appear before an element has been
  // chosen.
  const isRelative = !!step.locator && point.xRatio !== undefined && point.yRatio !== undefined;
  const put = (patch: object) => onChange({ point: { ...point, ...patch } });
  // Ratios are stored from 0 to 1 and shown as percentages with one decimal: 0.333 gives
  // round(333) / 10 = 33.3, and typing 25 stores 0.25. Variables are not offered, because dividing
  // a placeholder by 100 would give NaN.
  const percent = (field: 'xRatio' | 'yRatio', label: string) => (
    <NumberInput
      label={label}
      max={100}
      fallback={50}
      value={Math.round(Number(point[field]) * 1000) / 10}
      onValueChange={value => put({ [field]: Number(value) / 100 })}
    />
  );
  // Pixels are stored just as entered, which is why variables can be offered here.
  const pixels = (field: 'x' | 'y', label: string) => (
    <NumberInput label={label} value={point[field] ?? 0} variables={editor.variables} onValueChange={value => put({ [field]: value })} />
  );
  // Going to element sets both ratios to 0.5, the centre, and keeps the pixels in the point. Going
  // to window rebuilds the point from x and y alone; dropping the ratios is what makes isRelative
  // false, since the locator stays in the step.
  const choose = (by: string) =>
    onChange(
      by === 'element'
        ? { locator: step.locator ?? {}, point: { ...point, xRatio: 0.5, yRatio: 0.5 } }
        : { point: { x: point.x ?? 0, y: point.y ?? 0 } },
    );
  return (
    <>
      <PanelSectionCard title="点击位置">
        <ChoiceInput
          label="位置的依据"
          value={isRelative ? 'element' : 'window'}
          options={{ element: '参照元素中的比例（推荐）', window: '窗口中的固定坐标' }}
          onValueChange={choose}
        />
        <FieldRow>
          {isRelative ? percent('xRatio', '从左往右(%)') : pixels('x', '距窗口左边(像素)')}
          {isRelative ? percent('yRatio', '从上往下(%)') : pixels('y', '距窗口顶部(像素)')}
        </FieldRow>
      </PanelSectionCard>
      {isRelative && <Target editor={editor} label="参照元素" />}
    </>
  );
}

/**
 * Maps the event and step field names to their labels. The order here is the order shown, so Shift
 * held with Ctrl reads as Ctrl + Shift.
 */
const modifiers = { ctrlKey: 'Ctrl', metaKey: 'Cmd', altKey: 'Alt', shiftKey: 'Shift' };

export function KeyStepEditor(editor: StepEditorProps) {
  const { step, onChange } = editor;
  // flatMap drops the empty arrays of modifiers that are not held and keeps the names of the
  // others.
  const held = Object.entries(modifiers).flatMap(([field, name]) => (step[field] ? name : []));

  // Records the pressed combination in place of typing; the input is read-only and just displays
  // the result.
  function read(event: React.KeyboardEvent) {
    // A second Tab moves to the next field; otherwise the keyboard could never leave this one.
    if (event.key === 'Tab' && step.key === 'Tab' && !!step.shiftKey === event.shiftKey) return;
    // The second argument tells whether a key is already recorded. With no key returned, the event
    // keeps its normal effect, apart from the clearing done for Backspace and Delete below.
    const key = readShortcutKey(event, !!step.key);
    const { code, ctrlKey, metaKey, altKey, shiftKey } = event;
    if (key) {
      // Without this the browser would also act on the keys being recorded: the first Tab would
      // leave the field and Ctrl + S could open a save dialog.
      event.preventDefault();
      // Keeps the recorded keys from also triggering shortcut handlers further up the tree.
      event.stopPropagation();
      // Writes the modifiers that are false too, so recording Enter after Ctrl + S does not leave
      // Ctrl behind.
      onChange({ key, code, ctrlKey, metaKey, altKey, shiftKey });
    } else if (event.key === 'Backspace' || event.key === 'Delete')
      onChange({ key: '', code: '', ctrlKey: false, metaKey: false, altKey: false, shiftKey: false });
  }
  // The target is optional here, so a button appears once an element is located and removes the
  // locator again.
  return (
    <>
      <PanelSectionCard title="按哪个键">
        <TextInput
          label="按键"
          placeholder="点这里，再按下需要的键"
          helperText="点一下再按键，如 Enter、Escape 或 Ctrl + S；退格键清空，留空时按 Enter"
          value={step.key ? [...held, step.key].join(' + ') : ''}
          onKeyDown={read}
          slotProps={{ htmlInput: { readOnly: true } }}
        />
        <NavigationToggle editor={editor} />
      </PanelSectionCard>
      <Target editor={editor} label="在哪个元素上按键（不选则在光标所在处）" />
      {isLocated(step.locator ?? {}) && (
        <Button color="inherit" onClick={() => onChange({ locator: undefined })}>
          不指定元素
        </Button>
      )}
    </>
  );
}
