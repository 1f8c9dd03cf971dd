/*
 * Builds the panels for collecting data from a page, either as one value or whole page, or as a
 * record of several named fields. Both end in the same CollectionOutput card, which decides
 * between a local file and a variable for later steps and leaves the folder choice to
 * DestinationFields. The step is the single source of what is shown, and edits go back as patches
 * through onChange. Record fields form an array inside the step, so changing one of them sends the
 * whole array. Locators come from ElementLocatorEditor, which can also pass on a snapshot of the
 * surroundings.
 */
import type { UiSnapshot } from '../../../../../../common/locator';
import type { StepLocator } from '../../../../../../common/skill/pageOperations';
import { listOf, recordOf } from '../../../../../../common/skill/values';
import { Box, Button, ButtonBase, cleanTokens, Stack, Typography, useLatest } from '../../../../kit';
import { ElementLocatorEditor } from '../ElementLocatorEditor';
import { withTarget } from '../edits';
import { ChoiceInput, DeleteButton, NumberInput, TextInput, Toggle, VariableTextField } from '../fields';
import { isLocated } from '../locatorEdits';
import { Caution, FieldRow, Folded, Note, PanelSectionCard, panelFrame } from '../panels';
import { collectionFileNames, wholePageOutput } from '../workflowSpec';
import { DestinationFields } from './destination';
import { ResultName, type StepEditorProps } from './stepEditor';

/**
 * The mode strings are stored in step.sourceMode, and their order here is the order of the
 * buttons.
 */
const sourceModes = [
  { mode: 'selection', title: '框选页面内容', note: '拖动框住一个字段、一行或一整块数据' },
  { mode: 'page', title: '自动采集整页', note: '用 AI 自动采集表格、列表和正文' },
];
/**
 * Spread after the normal panel frame, so these colours override the frame's for the chosen
 * button.
 */
const chosenLook = { borderColor: cleanTokens.color.brand, backgroundColor: cleanTokens.color.brandSoft };

/**
 * The page mode replaces the region picker with paging options, hides the pattern filter and fixes
 * the file format to JSON by passing no formats. Values belonging to the hidden inputs are not
 * cleared by hiding them.
 */
export function ExtractStepEditor(editor: StepEditorProps) {
  const { step, variables, onChange } = editor;
  // A missing or unknown source mode counts as selecting a region.
  const isPage = step.sourceMode === 'page';
  return (
    <>
      <PanelSectionCard title="1. 选择采集方式">
        <Stack data-extract-source-modes="" direction="row" spacing={1.5}>
          {sourceModes.map(({ mode, title, note }) => {
            // Compares two booleans so that exactly one button is pressed: with isPage false, the
            // selection button gets false === false, which is true, and the page button gets false
            // === true.
            const isChosen = isPage === (mode === 'page');
            // Choosing the page mode also merges in the output settings from wholePageOutput.
            // Going back to selection writes the mode alone, so those settings remain in the step.
            return (
              <ButtonBase
                key={mode}
                aria-pressed={isChosen}
                onClick={() => onChange({ sourceMode: mode, ...(mode === 'page' && wholePageOutput(step)) })}
                sx={{ ...panelFrame, ...(isChosen && chosenLook), flex: 1, display: 'block', p: 1.5, textAlign: 'left' }}
              >
                <Typography variant="subtitle2" component="p">
                  {title}
                </Typography>
                <Note>{note}</Note>
              </ButtonBase>
            );
          })}
        </Stack>
        {isPage ? <Pagination {...editor} /> : <Region {...editor} />}
      </PanelSectionCard>
      <CollectionOutput
        editor={editor}
        formats={isPage ? undefined : { txt: 'TXT', csv: 'CSV', json: 'JSON' }}
        usualFileName={collectionFileNames.extract}
        fileNameHint="系统会自动补扩展名；重名时默认自动编号"
        promptWarning="采集到第一条数据时会暂停并等待选择保存文件夹，不适合无人值守任务。"
      />
      <Folded title="高级处理" note="只导出采集文件时，不需要设置这里">
        {!isPage && (
          <VariableTextField
            label="只保留符合规则的部分"
            placeholder="例如 1[3-9]\d{9}"
            helperText="留空就保存网页上选中的完整内容"
            value={step.regex}
            variables={variables}
            onValueChange={regex => onChange({ regex })}
          />
        )}
        <ResultName
          editor={editor}
          field="into"
          label="本条结果的内部名称"
          usual="collectedValue"
          hint="只有后续步骤要使用本条数据时才需要"
        />
        <ResultName
          editor={editor}
          field="collectInto"
          label="全部结果的内部名称"
          usual="collectedItems"
          hint="只有后续步骤要使用全部数据时才需要"
        />
      </Folded>
      <Note>
        {isPage
          ? '整页采集完成后立即写入一个 JSON 文件；流程失败或手动停止时不会生成不完整文件。'
          : '第一条数据采集成功时立即创建结果文件；之后每采集一条就按列表顺序写入同一个文件。流程失败或手动停止时，已经写入的内容会保留。'}
      </Note>
    </>
  );
}

/**
 * A locator that finds an element but has no region still works; the note merely suggests picking
 * again. Inside a list loop the picker is told so through inListItem.
 */
function Region({ step, pickerUrl, inListLoop, onChange }: StepEditorProps) {
  return (
    <>
      <ElementLocatorEditor
        label="要读取的页面区域"
        selectionMode="region"
        dynamicContent
        inListItem={inListLoop}
        value={step.locator}
        pickerUrl={pickerUrl}
        onChange={(locator, around) => onChange(withTarget(step, locator, around))}
      />
      {isLocated(step.locator ?? {}) && !step.locator?.region && (
        <Note>这是旧版单元素定位，仍可正常执行；重新选择后即可改为拖动框选。</Note>
      )}
    </>
  );
}

/**
 * The page limit is offered only when paging is switched on. The 20 shown for a missing maxPages
 * is a display default and is not stored until the number is edited; the input is given the range
 * 1 to 50 in whole numbers.
 */
function Pagination({ step, onChange }: StepEditorProps) {
  return (
    <>
      <Box>
        <Toggle label="自动翻页采集" checked={step.paginate === true} onValueChange={paginate => onChange({ paginate })} />
        <Note>识别“下一页”并汇总多页数据；最多采集 1000 条</Note>
      </Box>
      {step.paginate === true && (
        <NumberInput
          label="最多页数"
          min={1}
          max={50}
          whole
          value={step.maxPages ?? 20}
          onValueChange={maxPages => onChange({ maxPages })}
        />
      )}
      <Note>直接读取当前 AI 浏览器已经登录并渲染完成的页面，不调用模型；结果包含网址、页数、记录或页面表格。</Note>
    </>
  );
}

/**
 * Everything is optional because stored data may lack any of it. A missing required counts as true
 * in the panel.
 */
interface RecordField {
  name?: string;
  attribute?: string;
  required?: boolean;
  locator?: StepLocator;
}

/**
 * Keeps a list of named fields, each with its own locator, that together make one record. There is
 * no separate draft: adding, editing and deleting produce a new fields array for the step.
 */
export function ExtractRecordEditor(editor: StepEditorProps) {
  const { step, pickerUrl, inListLoop, onChange } = editor;
  // Rebuilds the typed list on each render from data of unknown shape, so the code below can treat
  // it as an array of objects.
  const fields = listOf(step.fields).map(field => recordOf<RecordField>(field));
  // Lets a callback from an earlier render start from the current fields; otherwise it would write
  // back its old list and undo edits made since.
  const latest = useLatest(fields);
  // Patches one field by position and copies the others: change(1, { name: 'price' }) touches the
  // second field only. When a pick brings its surroundings and the step has ui data, the address
  // is updated in the same onChange call, so locator and address stay together.
  const change = (index: number, patch: RecordField, around?: UiSnapshot) =>
    onChange({
      fields: latest.current.map((field, place) => (place === index ? { ...field, ...patch } : field)),
      // A run reads the record in the tab with this address.
      ...(around && step.ui && { ui: { ...step.ui, url: around.url } }),
    });
  // The new field is named after its position, so a list of two gets field3. Its empty locator
  // means that no element has been chosen yet.
  const add = () => onChange({ fields: [...fields, { name: `field${fields.length + 1}`, locator: {}, required: true }] });
  // The rows are keyed by index because fields carry no id. Deleting is disabled for the last
  // remaining field, so a record cannot lose its final one here. A blank name falls back to a
  // numbered label for the locator picker.
  return (
    <>
      <PanelSectionCard
        title="1. 选择一条记录包含的字段"
        note="例如同时采集姓名、手机号和金额。用于批量操作时，每一项会按字段组成一条完整记录。"
        action={
          <Button variant="outlined" onClick={add}>
            添加字段
          </Button>
        }
      >
        {fields.map((field, index) => (
          <Stack key={index} spacing={1.5}>
            <FieldRow>
              <TextInput label="字段名" value={field.name} onValueChange={name => change(index, { name })} />
              <TextInput label="读取属性（可选）" value={field.attribute} onValueChange={attribute => change(index, { attribute })} />
              <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
                <Toggle label="必填" checked={field.required !== false} onValueChange={required => change(index, { required })} />
                <DeleteButton
                  label={`删除字段 ${index + 1}`}
                  disabled={fields.length === 1}
                  onClick={() => onChange({ fields: fields.toSpliced(index, 1) })}
                />
              </Stack>
            </FieldRow>
            <ElementLocatorEditor
              label={`“${field.name || `字段${index + 1}`}”的位置`}
              dynamicContent
              inListItem={inListLoop}
              value={field.locator}
              pickerUrl={pickerUrl}
              onChange={(locator, around) => change(index, { locator }, around)}
            />
          </Stack>
        ))}
      </PanelSectionCard>
      <CollectionOutput
        editor={editor}
        formats={{ csv: 'CSV（适合 Excel）', json: 'JSON' }}
        usualFileName={collectionFileNames.extractRecord}
        fileNameHint="系统会自动补扩展名"
        promptWarning="采集到第一条记录时会暂停并等待选择文件夹，不适合无人值守任务。"
      />
      <Folded title="高级处理" note="只需要导出文件时，不用设置这里">
        <ResultName editor={editor} field="into" label="当前记录的内部名称" usual="currentRecord" hint="供紧接着的步骤使用" />
        <ResultName editor={editor} field="collectInto" label="全部记录的内部名称" usual="collectedRecords" hint="按执行顺序累计所有记录" />
      </Folded>
      <Note>第一条完整记录采集成功时就会创建文件；之后每采集一条就立即写入。流程失败或手动停止时，已写入的记录不会丢失。</Note>
    </>
  );
}

interface CollectionOutputProps {
  editor: StepEditorProps;
  /** The first is the default. Without any, the file is JSON. */
  formats?: Record<string, string>;
  /**
   * Shown while the step has no file name. A name the user has emptied stays empty, since only
   * null and undefined fall back.
   */
  usualFileName: string;
  fileNameHint: string;
  /**
   * Shown when the folder is asked for during the run, because the run then stops until someone
   * answers.
   */
  promptWarning: string;
}

/**
 * Common to both collecting panels; the callers differ in formats, default file name and texts.
 * Switching to a variable hides the file settings but leaves them stored, so switching back
 * restores them.
 */
function CollectionOutput({ editor, formats, usualFileName, fileNameHint, promptWarning }: CollectionOutputProps) {
  const { step, variables, onChange } = editor;
  // A step that says nothing about its output is treated as writing a file. An empty string counts
  // as missing too, because of ||.
  const outputMode = step.outputMode || 'file';
  return (
    <PanelSectionCard title="2. 设置采集结果">
      <ChoiceInput
        label="结果用途"
        value={outputMode}
        options={{ file: '生成本地文件', variable: '仅供后续步骤使用' }}
        onValueChange={next => onChange({ outputMode: next })}
      />
      {outputMode === 'file' && (
        <>
          <FieldRow>
            {formats ? (
              <ChoiceInput
                label="文件格式"
                value={step.outputFormat || Object.keys(formats)[0]}
                options={formats}
                onValueChange={outputFormat => onChange({ outputFormat })}
              />
            ) : (
              <TextInput label="文件格式" disabled value="JSON" />
            )}
            <VariableTextField
              label="结果文件名"
              helperText={fileNameHint}
              value={step.fileName ?? usualFileName}
              variables={variables}
              onValueChange={fileName => onChange({ fileName })}
            />
          </FieldRow>
          <DestinationFields
            editor={editor}
            usualParameter="collectionDirectory"
            parameterHint="执行前填写保存目录"
            promptText="采集到第一条时选择文件夹"
          />
          {step.destination?.mode === 'prompt' && <Caution>{promptWarning}</Caution>}
        </>
      )}
    </PanelSectionCard>
  );
}
