/*
 * Renders the editors for the loop over a page list and for the two steps that leave a loop early.
 * The loop editor stacks three parts: choosing the list, choosing which items and pages to handle,
 * and the optional filters to switch through. All of them read from the step and send patches
 * through its onChange, so no part keeps its own copy of the settings. The list part additionally
 * goes through the element picker and turns the picked element into a selector for the whole list.
 */
import type { StepLocator } from '../../../../../../common/skill/pageOperations';
import { listOf, recordOf } from '../../../../../../common/skill/values';
import { Button, NoticeAlert, Stack } from '../../../../kit';
import { withoutKeys } from '../dynamicValues';
import { ElementLocatorEditor } from '../ElementLocatorEditor';
import { ChoiceInput, DeleteButton, TextInput, Toggle, useTypedText, VariableTextField } from '../fields';
import { listAround } from '../locatorEdits';
import { FieldRow, Folded, Note, PanelSectionCard } from '../panels';
import { usePicking } from '../usePicking';
import { useStepRecord } from './destination';
import { type StepEditorProps, StepNumber } from './stepEditor';

/**
 * The keys are the values stored in step.mode and compared below; the texts are only labels.
 */
const modes = { all: '全部', nth: '指定的几项', stride: '每隔几项取一项' };

export function ForEachStepEditor(editor: StepEditorProps) {
  const { step, pickerUrl, onChange } = editor;
  // A step without a mode is shown as "all"; the default is not written to the step until the user
  // picks an option.
  const mode = step.mode || 'all';
  // onChange merges shallowly, so until must be sent whole. Switching paging on adds an empty
  // next, which is truthy and thereby reveals the button locator below; switching it off removes
  // only next and keeps the other entries.
  const until = recordOf(step.until);
  const indexes = useTypedText(listOf(step.indexes).join(','), {
    // NFKC turns full-width digits into ASCII ones, and each run of digits becomes a number,
    // whatever separates them. "１，３ 5" gives [1, 3, 5], while "1-3" gives [1, 3] rather than a
    // range. Text without digits gives an empty list, since match then returns null. Order and
    // duplicates are kept as typed.
    onType: text => onChange({ indexes: (text.normalize('NFKC').match(/\d+/g) ?? []).map(Number) }),
  });
  // Paging controls are hidden for "nth", yet choosing that mode leaves until untouched, so the
  // next-page setting reappears when the user switches back.
  return (
    <>
      <ListChoice {...editor} />
      <PanelSectionCard title="2. 处理哪些项">
        <FieldRow>
          <ChoiceInput label="处理范围" value={mode} options={modes} onValueChange={next => onChange({ mode: next })} />
          {mode === 'nth' && <TextInput label="第几项" helperText="从 1 开始，如 1,3,5；不会翻页" {...indexes} />}
          {mode === 'stride' && <StepNumber editor={editor} field="startIndex" label="从第几项开始" usual={1} min={1} />}
          {mode === 'stride' && <StepNumber editor={editor} field="stride" label="每几项取一项" usual={1} min={1} />}
        </FieldRow>
        {mode !== 'nth' && (
          <Toggle
            label="处理完本页后继续下一页"
            checked={!!until.next}
            onValueChange={on => onChange({ until: on ? { ...until, next: {} } : withoutKeys(until, 'next') })}
          />
        )}
      </PanelSectionCard>
      {mode !== 'nth' && !!until.next && (
        <ElementLocatorEditor
          label="“下一页”按钮"
          value={until.next}
          pickerUrl={pickerUrl}
          onChange={next => onChange({ until: { ...until, next } })}
        />
      )}
      <Filters {...editor} />
    </>
  );
}

function ListChoice(editor: StepEditorProps) {
  const [over, put] = useStepRecord(editor, 'over');
  const picking = usePicking(editor.pickerUrl);

  // Asks for any one item and derives the selector of the surrounding list from it. The selector
  // is stored only when listAround finds one, so an unsuccessful pick leaves the earlier choice in
  // place.
  async function pick() {
    const answer = await picking.pickTarget({ title: '列表中的任意一项', allowListIteration: true });
    // A cancelled or failed pick gives undefined, and then neither branch below runs: usePicking
    // has already set its own error where one is due. The message below is for a valid element
    // with no recognisable list around it.
    const css = answer && listAround(answer);
    if (css) put({ css });
    else if (answer) picking.setError('没有从这个元素识别出列表，请改选每一项里都有的按钮或文字。');
  }
  const pickText = over.css ? '重新选择' : '选择列表';
  return (
    <PanelSectionCard
      title="1. 选择要逐项处理的列表"
      note={
        over.css
          ? '已经记录列表的位置，执行时按页面顺序处理每一项。'
          : '在打开的浏览器中点击列表任意一项里的按钮或文字，系统会找出整个列表。'
      }
      action={
        <Button variant={over.css ? 'outlined' : 'contained'} disabled={!picking.available || picking.pickingTarget} onClick={pick}>
          {picking.pickingTarget ? '等待选择…' : pickText}
        </Button>
      }
    >
      <FieldRow>
        <TextInput label="列表项的定位路径" helperText="由“选择列表”自动生成" value={over.css} onValueChange={css => put({ css })} />
        <VariableTextField
          label="只处理包含这段文字的项（可选）"
          value={over.text}
          variables={editor.variables}
          onValueChange={text => put({ text })}
        />
      </FieldRow>
      {picking.error && <NoticeAlert severity="error">{picking.error}</NoticeAlert>}
    </PanelSectionCard>
  );
}

function Filters({ step, pickerUrl, onChange }: StepEditorProps) {
  // Each edit sends a complete new array, because a patch replaces filters as a whole. with and
  // toSpliced copy instead of changing the step's own array; adding appends an empty locator for
  // the user to fill in.
  const filters = listOf<StepLocator>(step.filters);
  return (
    <Folded
      title="依次切换筛选项（可选）"
      note={filters.length > 0 ? `已设置 ${filters.length} 个筛选项` : '同一个列表要按多个页签各处理一遍时使用'}
    >
      {filters.map((filter, index) => (
        <Stack key={index} direction="row" spacing={1} sx={{ alignItems: 'flex-start', '& > section': { flex: 1, minWidth: 0 } }}>
          <ElementLocatorEditor
            label={`筛选项 ${index + 1}`}
            value={filter}
            pickerUrl={pickerUrl}
            onChange={next => onChange({ filters: filters.with(index, next) })}
          />
          <DeleteButton label={`删除筛选项 ${index + 1}`} onClick={() => onChange({ filters: filters.toSpliced(index, 1) })} />
        </Stack>
      ))}
      <Button variant="outlined" onClick={() => onChange({ filters: [...filters, {}] })}>
        添加筛选项
      </Button>
    </Folded>
  );
}

export function LeaveLoopStepEditor({ step }: StepEditorProps) {
  // Anything other than break gets the continue wording, which suffices because the editor table
  // uses this component for those two actions only.
  const effect = step.action === 'break' ? '所在的循环立即结束，流程从循环之后继续' : '本轮剩下的步骤不再执行，循环从下一轮继续';
  return (
    <PanelSectionCard title="不需要设置">
      <Note>执行到这里时，{effect}。请把它放在批量操作或条件循环里，通常放在一个条件分支中。</Note>
    </PanelSectionCard>
  );
}
