/*
 * Draws the panels for uploading files to a page and for downloading them from it. Both start with
 * the page element to click, followed by a card that edits one nested record: source for an
 * upload, destination for a download. Those records are patched through useStepRecord, so the
 * answer of a file dialog is merged into the newest state. Lists of files and extensions are
 * stored as arrays but edited as text, and are converted in both directions on the way.
 */
import { listOf, textOf } from '../../../../../../common/skill/values';
import { qiwu } from '../../../../host/desktop';
import { Box, Button, sentenceOf, toast } from '../../../../kit';
import { ChoiceInput, NumberInput, TextInput, Toggle, useTypedText, VariableTextField } from '../fields';
import { Caution, FieldRow, PanelSectionCard } from '../panels';
import { DestinationFields, FolderButton, useStepRecord } from './destination';
import { ResultName, type StepEditorProps, StepNumber, Target } from './stepEditor';

/**
 * Used by both cards for the prompt mode, where a run stops until someone chooses.
 */
const unattendedWarning = '运行会暂停并等待选择，不适合无人值守任务。';
/**
 * The keys are stored in source.mode and decide which group of inputs is shown.
 */
const sources = { parameter: '运行参数', fixed: '固定文件', folder: '文件夹匹配', prompt: '每次运行时选择' };
const orders = { name: '文件名', modifiedTime: '修改时间', createdTime: '创建时间' };

/**
 * Splits typed text into clean entries, dropping blanks: 'xlsx, ,csv' split at commas gives xlsx
 * and csv. Empty text gives an empty list. Order and duplicates are kept, which matters for files
 * because they are uploaded in list order.
 */
const entriesOf = (text: string, separator: RegExp) =>
  text
    .split(separator)
    .map(entry => entry.trim())
    .filter(Boolean);

export function UploadStepEditor(editor: StepEditorProps) {
  return (
    <>
      <Target editor={editor} label="网页上的上传按钮" />
      <UploadSourceEditor {...editor} />
    </>
  );
}

/**
 * Switching the mode patches nothing but the mode, so the parameter name, file list and folder
 * settings of the other modes wait in the record until they are needed again.
 */
function UploadSourceEditor(editor: StepEditorProps) {
  const { variables } = editor;
  // The usual mode covers a step without a source, and is stored with the first patch.
  const [source, put] = useStepRecord(editor, 'source', { mode: 'parameter' });
  // Accepts a list in files or a single path in file; wrapping and flattening turns both into a
  // list, shown one path per line. The field cannot simply show the stored list while typing,
  // because entriesOf drops the blank line that a fresh line break creates. Edits are written to
  // files, which then wins over file.
  const files = useTypedText([source.files ?? source.file ?? []].flat().map(textOf).join('\n'), {
    onType: text => put({ files: entriesOf(text, /\n/) }),
  });
  // Accepts the full-width comma as well as the plain one, so a list typed with a Chinese keyboard
  // is split too.
  const extensions = useTypedText(listOf(source.extensions).join(','), { onType: text => put({ extensions: entriesOf(text, /[,，]/) }) });

  // Replaces the file list with the chosen files; it does not append to it. With nothing chosen
  // the old list stays, and a failed dialog is reported as a toast.
  async function pickFiles() {
    try {
      const chosen = await qiwu?.pickFiles({ title: '选择流程要上传的文件', multiple: source.multiple !== false });
      // Sets the mode with the files, so the paths take effect even if the source was switched
      // while the dialog was open.
      if (chosen?.length) put({ mode: 'fixed', files: chosen });
    } catch (error) {
      toast.error(sentenceOf(error, '没能选择文件'));
    }
  }

  // The folder inputs show defaults for missing values: the pattern *, sorting by name, ascending
  // order and a limit of 0, which stands for no limit. They are stored once edited.
  return (
    <PanelSectionCard title="文件来源">
      <ChoiceInput label="来源方式" value={source.mode} options={sources} onValueChange={mode => put({ mode })} />
      {source.mode === 'parameter' && (
        <TextInput
          label="参数名"
          helperText="团队共享流程建议使用参数"
          value={source.parameter ?? 'filePath'}
          onValueChange={parameter => put({ parameter })}
        />
      )}
      {source.mode === 'fixed' && (
        <>
          <VariableTextField
            label="已选文件及上传顺序"
            multiline
            minRows={2}
            helperText="每行一个文件，执行时按从上到下的顺序上传"
            variables={variables}
            {...files}
          />
          <Box>
            <Button variant="outlined" onClick={pickFiles}>
              选择文件
            </Button>
          </Box>
        </>
      )}
      {source.mode === 'prompt' && <Caution>{unattendedWarning}</Caution>}
      {source.mode === 'folder' && (
        <>
          <FieldRow>
            <VariableTextField
              label="文件夹"
              value={source.directory}
              variables={variables}
              onValueChange={directory => put({ directory })}
            />
            <FolderButton onFolder={directory => put({ mode: 'folder', directory })}>选择文件夹</FolderButton>
          </FieldRow>
          <FieldRow>
            <TextInput
              label="文件名规则"
              helperText="如 订单_*.xlsx"
              value={source.pattern ?? '*'}
              onValueChange={pattern => put({ pattern })}
            />
            <TextInput label="文件类型" helperText="xlsx,csv" {...extensions} />
          </FieldRow>
          <FieldRow>
            <ChoiceInput label="排序" value={source.sortBy || 'name'} options={orders} onValueChange={sortBy => put({ sortBy })} />
            <ChoiceInput
              label="顺序"
              value={source.direction || 'asc'}
              options={{ asc: '升序', desc: '降序' }}
              onValueChange={direction => put({ direction })}
            />
            <NumberInput
              label="最多选择"
              helperText="0 表示全部"
              value={source.limit ?? 0}
              variables={variables}
              onValueChange={limit => put({ limit })}
            />
          </FieldRow>
        </>
      )}
      <Toggle label="允许一次上传多个文件" checked={source.multiple === true} onValueChange={multiple => put({ multiple })} />
      <ResultName editor={editor} field="into" label="结果变量" usual="uploadedFiles" />
    </PanelSectionCard>
  );
}

export function DownloadStepEditor(editor: StepEditorProps) {
  return (
    <>
      <Target editor={editor} label="网页上的下载按钮" />
      <DownloadDestinationEditor {...editor} />
    </>
  );
}

/**
 * DestinationFields edits the same destination record through its own hook. Both merge their
 * patches into the full record, so renaming the file keeps the folder and choosing a folder keeps
 * the name.
 */
function DownloadDestinationEditor(editor: StepEditorProps) {
  const [destination, put] = useStepRecord(editor, 'destination');
  // Here the prompt warning depends on the stored mode, so it appears as soon as DestinationFields
  // has patched it. The timeout starts at 120,000 ms, which is two minutes.
  return (
    <PanelSectionCard title="保存规则">
      <DestinationFields editor={editor} usualParameter="downloadDirectory" promptText="运行时暂停并选择目录" />
      <VariableTextField
        label="重命名为（可选）"
        helperText="只填名称会自动保留原文件后缀；留空则保留网站文件名"
        value={destination.fileName}
        variables={editor.variables}
        onValueChange={fileName => put({ fileName })}
      />
      <FieldRow>
        <ResultName editor={editor} field="into" label="结果变量" usual="downloadedFilePath" />
        <StepNumber editor={editor} field="timeoutMs" label="最长等待下载(ms)" usual={120_000} min={1000} />
      </FieldRow>
      {destination.mode === 'prompt' && <Caution>{unattendedWarning}</Caution>}
    </PanelSectionCard>
  );
}
