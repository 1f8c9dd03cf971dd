/*
 * Guides one file through an import in two steps inside a drawer. Analyzing uploads the file, asks
 * the server for a proposal and puts its title, content and tags into the form; approving sends
 * the form, as the user has corrected it, together with the job id from the first step. The
 * presence of that id switches the drawer from the first step to the second and locks the file and
 * the folder. All state lives in `useImport`, and the component above it only draws.
 */
import { useEffect, useRef, useState } from 'react';
import { enterpriseApi, uploadKnowledgeFile } from '../../../api';
import {
  Box,
  Button,
  chooseFiles,
  joinLines,
  LinearProgress,
  panelRadius,
  SideDrawer,
  sentenceOf,
  splitListInput,
  ToneChip,
  toast,
  UploadIcon,
  uiColors,
  useForm,
  useSave,
} from '../../../kit';
import { formatChosenSize, knowledgeData } from '../knowledgeItems';
import { FileLine } from './ItemFiles';
import { titleAfter } from './itemForm';
import { type EditorProps, FolderSelect, locationIn, toPlace } from './location';
import { TextInput } from './TextInput';

const formats = ['.pdf', '.docx', '.xls', '.xlsx', '.csv', '.txt', '.md'];
/**
 * The picker gets the same list as a filter, but users can often get round that filter, so the
 * name is checked again. Case is ignored: “Report.PDF” passes, while “report.doc” doesn't, as it
 * ends with none of the endings.
 */
const isSupported = (file: File) => formats.some(ending => file.name.toLowerCase().endsWith(ending));

/** The AI import: the server reads one file into a proposal, which is stored only once the user confirms it. */
export function KnowledgeImportDialog(editor: EditorProps) {
  const { values, set, changed, file, jobId, progress, busy, choose, analyze, approve } = useImport(editor);
  // Compared with undefined, so an answer without a job id counts as analyzed too; the confirm
  // button then stays disabled because it needs a real id.
  const analyzed = jobId !== undefined;
  // The analysis needs a knowledge base, a supported file and a title that isn't blank.
  const canAnalyze = values.knowledgeBaseId && file && isSupported(file) && values.title.trim();
  return (
    <SideDrawer
      open
      title="导入文件"
      width={760}
      unsaved={changed}
      onClose={editor.onClose}
      footer={close => (
        <Box sx={{ display: 'flex', justifyContent: 'flex-end', gap: 1 }}>
          <Button color="inherit" disabled={busy} onClick={close}>
            取消
          </Button>
          {analyzed ? (
            <Button variant="contained" disabled={busy || !jobId || !values.content.trim()} onClick={approve}>
              {busy ? '入库中' : '确认入库'}
            </Button>
          ) : (
            <Button variant="contained" disabled={busy || !canAnalyze} onClick={analyze}>
              {busy ? '解析中' : '解析文件'}
            </Button>
          )}
        </Box>
      )}
    >
      <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2.25 }}>
        <FolderSelect editor={editor} location={values} disabled={busy || analyzed} onChange={set} />
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, color: uiColors.muted }}>
          <Button variant="outlined" startIcon={<UploadIcon />} disabled={busy || analyzed} onClick={choose}>
            上传文件
          </Button>
          支持 PDF、Word、Excel、CSV、TXT、Markdown
        </Box>
        {file && (
          <Box sx={{ p: 1.5, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius }}>
            <FileLine name={file.name} note={formatChosenSize(file.size)}>
              {analyzed && <ToneChip label="已解析" tone="success" />}
            </FileLine>
          </Box>
        )}
        {busy && <LinearProgress variant="determinate" value={progress} aria-label="导入进度" />}
        <TextInput label="标题" disabled={busy} value={values.title} onChange={title => set({ title })} />
        {analyzed && (
          <TextInput label="解析内容" minRows={12} disabled={busy} value={values.content} onChange={content => set({ content })} />
        )}
        <TextInput label="标签" minRows={2} disabled={busy} value={values.tags} onChange={tags => set({ tags })} />
      </Box>
    </SideDrawer>
  );
}

function useImport(editor: EditorProps) {
  const { values, set, changed } = useForm({ ...locationIn(editor, undefined, editor.defaultFolderId), title: '', content: '', tags: '' });
  const [file, setFile] = useState<File>();
  const [jobId, setJobId] = useState<string>();
  const [progress, setProgress] = useState(0);
  const [analyzing, setAnalyzing] = useState(false);
  // The drawer can be closed during the analysis; the late response must not fill the next opening.
  const opening = useRef(new AbortController());
  useEffect(() => {
    // Each mount gets a fresh controller. React's Strict Mode runs effects, their cleanup and the
    // effects again in development, which would otherwise leave the ref with an aborted
    // controller.
    const own = (opening.current = new AbortController());
    return () => own.abort();
  }, []);
  // Worked out on each render, so both steps send trimmed texts and the tags as a list, while the
  // form keeps what the user typed.
  const fields = { title: values.title.trim(), content: values.content.trim(), tags: splitListInput(values.tags) };
  // `importId` is split off because it addresses the job; `item` holds just the title, content and
  // tags, and serves both the approval and a later update.
  const approval = useSave(
    knowledgeData,
    ({ importId, ...item }: typeof fields & { importId: string }, call) =>
      // An item that a lost response has left in the library takes over what the user has corrected since.
      call.store<{ source: { id: string } }>(
        undefined,
        key => enterpriseApi.approveKnowledgeImport(importId, item, key),
        ({ source }) => enterpriseApi.updateKnowledgeSource(source.id, item),
      ),
    { failure: '确认入库失败' },
  );

  async function choose() {
    const [chosen] = await chooseFiles({ accept: formats.join(',') });
    // With no file chosen, the earlier file and title stay.
    if (!chosen) return;
    setFile(chosen);
    setProgress(0);
    // The updater reads the title as it is after the picker has closed. `titleAfter` gets the file
    // before and after the choice, and an unsupported file is passed as none.
    set(({ title }) => ({ title: titleAfter(title, file ? [file] : [], isSupported(chosen) ? [chosen] : []) }));
    // The unsupported file stays visible in the drawer, but `canAnalyze` keeps the analysis
    // disabled until another one is chosen.
    if (!isSupported(chosen)) toast.error('暂不支持该文件格式');
  }

  async function analyze() {
    if (!file) return;
    // Taken before the first wait, so it belongs to the opening in which the analysis began.
    const { signal } = opening.current;
    setAnalyzing(true);
    setProgress(5);
    try {
      // The upload fills the bar from 5 to 80: a report of 2 shows as 5, 50 as 50 and 100 as 80.
      // The rest is left for the analysis, which starts at 85 and ends at 100.
      const { fileUrl, originalName, fileSize, mimeType } = await uploadKnowledgeFile(
        file,
        percent => setProgress(Math.min(Math.max(percent, 5), 80)),
        signal,
      );
      setProgress(85);
      // The analysis refers to the file by the address the upload returned, so it can't start
      // earlier. If the upload names no MIME type, the browser's own is sent.
      const uploaded = { filePath: fileUrl, originalFileName: originalName, fileSize, mimeType: mimeType || file.type };
      const { importJob, preview } = await enterpriseApi.analyzeKnowledgeImport({
        ...toPlace(values),
        title: fields.title,
        ...uploaded,
        tags: fields.tags,
      });
      // The proposal replaces what the user typed before the analysis, including the title and
      // tags. Fields it leaves out become empty.
      set({ title: preview.title ?? '', content: preview.content ?? '', tags: joinLines(importJob.tags) });
      setJobId(importJob.id ?? '');
      setProgress(100);
    } catch (error) {
      // Closing the drawer aborts the upload, which is no failure to report.
      if (!signal.aborted) toast.error(sentenceOf(error, '文件解析失败'));
    }
    // Reached after success and failure alike, since the catch block handles the error without
    // throwing again.
    setAnalyzing(false);
  }

  async function approve() {
    const { signal } = opening.current;
    // The checks run from left to right: without a job nothing is sent, a failed save keeps the
    // drawer open with its texts, and if the drawer went away during the save, the callbacks below
    // are skipped.
    if (!jobId || !(await approval.run({ importId: jobId, ...fields })).ok || signal.aborted) return;
    editor.onSaved?.();
    editor.onClose();
  }

  // A chosen file counts as an unsaved change even if no field was touched. `busy` covers both
  // steps, so the fields and buttons are locked during either.
  return {
    values,
    set,
    changed: changed || file !== undefined,
    file,
    jobId,
    progress,
    busy: analyzing || approval.busy,
    choose,
    analyze,
    approve,
  };
}
