/*
 * Holds the fields that say where a step saves its files, together with two helpers that other
 * step editors use: a folder button and a hook for patching a record nested in a step. Edits flow
 * from a field through put, which merges them into the newest known record and hands the whole
 * record to onChange. Switching the mode may first wait for the desktop host to name the download
 * folder. The host may be absent, so calls to it are optional and then yield nothing.
 */
import { recordOf, textOf } from '../../../../../../common/skill/values';
import { qiwu } from '../../../../host/desktop';
import { Button, sentenceOf, toast, useLatest } from '../../../../kit';
import { ChoiceInput, TextInput, VariableTextField } from '../fields';
import { FieldRow } from '../panels';
import type { StepEditorProps } from './stepEditor';

/**
 * Values are unknown because the record comes from stored step data; readers convert or default
 * them before use.
 */
type Destination = Record<string, unknown>;

/**
 * The keys are the stored modes, and a missing mode is shown as downloads.
 */
const places = { downloads: '临时存储文件夹', fixed: '固定文件夹', parameter: '运行参数', prompt: '每次运行时选择' };
const collisions = { rename: '自动编号', overwrite: '覆盖', skip: '跳过' };

/** The patch for switching a destination's mode. A fixed destination starts at the system's download folder. */
async function switchDestinationMode(destination: Destination, mode: string): Promise<Destination> {
  // A folder chosen earlier stays in the record when the mode changes, so going from fixed to
  // prompt and back finds it again and needs no lookup.
  if (mode !== 'fixed' || destination.directory) return { mode };
  const directory = await qiwu?.getDownloadsPath().catch(() => ''); // the user then chooses the folder
  // An empty or missing path is left out of the patch, so no blank directory is stored.
  return directory ? { mode, directory } : { mode };
}

/**
 * Reports the first folder picked. A cancelled dialog or a missing host gives no folder, and
 * onFolder is then not called; a failure appears as a toast.
 */
export function FolderButton({ children, onFolder }: { children: string; onFolder(directory: string): void }) {
  async function pick() {
    try {
      const [directory] = (await qiwu?.pickFolders()) ?? [];
      if (directory) onFolder(directory);
    } catch (error) {
      toast.error(sentenceOf(error, '没能选择文件夹'));
    }
  }
  return (
    <Button variant="outlined" onClick={pick} sx={{ height: 37 }}>
      {children}
    </Button>
  );
}

/** A record within the step, and a function that patches its latest value, which may change while a file dialog is open. */
export function useStepRecord({ step, onChange }: StepEditorProps, field: string, usual: Record<string, unknown> = {}) {
  // Stored fields win over the usual ones. The usual ones are part of the record, so the first
  // patch stores them as well.
  const record = { ...usual, ...recordOf(step[field]) };
  const latest = useLatest(record);
  // onChange replaces the field as a whole, so the patch has to be spread over the complete
  // record. Reading latest.current at call time, not record, keeps edits made since the render
  // that created this callback.
  return [record, (patch: object) => onChange({ [field]: { ...latest.current, ...patch } })] as const;
}

interface DestinationFieldsProps {
  editor: StepEditorProps;
  /**
   * The parameter name to start with when the folder comes from a run parameter, such as
   * downloadDirectory.
   */
  usualParameter: string;
  parameterHint?: string;
  /** The text that says when the folder is asked for. */
  promptText: string;
}

/** Where a step's files are saved, and how name conflicts are handled. */
export function DestinationFields({ editor, usualParameter, parameterHint, promptText }: DestinationFieldsProps) {
  const [destination, put] = useStepRecord(editor, 'destination');
  const mode = textOf(destination.mode) || 'downloads';
  // Waits for the mode patch before calling put, so mode and directory arrive in one change.
  // Choosing parameter also stores a name, because the default in the text field below is only
  // displayed; an emptied name gets the usual one again.
  const choose = async (next: string) =>
    put({
      ...(await switchDestinationMode(destination, next)),
      ...(next === 'parameter' && { parameter: destination.parameter || usualParameter }),
    });
  return (
    <>
      <FieldRow>
        <ChoiceInput label="保存位置" value={mode} options={places} onValueChange={choose} />
        <ChoiceInput
          label="文件重名时"
          value={destination.collision || 'rename'}
          options={collisions}
          onValueChange={collision => put({ collision })}
        />
      </FieldRow>
      {mode === 'fixed' && (
        <FieldRow>
          <VariableTextField
            label="保存文件夹"
            value={destination.directory}
            variables={editor.variables}
            onValueChange={directory => put({ directory })}
          />
          <FolderButton onFolder={directory => put({ mode: 'fixed', directory })}>选择</FolderButton>
        </FieldRow>
      )}
      {mode === 'parameter' && (
        <TextInput
          label="目录参数名"
          helperText={parameterHint}
          value={destination.parameter ?? usualParameter}
          onValueChange={parameter => put({ parameter })}
        />
      )}
      {(mode === 'prompt' || mode === 'downloads') && (
        <TextInput label="保存文件夹" disabled value={mode === 'prompt' ? promptText : '每次执行自动新建独立文件夹'} />
      )}
    </>
  );
}
