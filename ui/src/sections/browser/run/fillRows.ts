/*
 * Changes the run form's state in answer to typing, pasted text, a picked data file, picked paths,
 * matched images and library entries. Every change goes through `update`, given either a partial
 * state or a function from the current state to one. An import stores `sheet`, `tasks` and
 * `headerByField` together, and `remap` and `moveHeader` later read that stored sheet again. Each
 * task's `line` ties it to its sheet row; a task without one did not come from the sheet.
 */
import type { RunRow } from '../../../../../common/api/browser';
import type { KnowledgeSource } from '../../../../../common/api/library';
import type { RunParamField } from '../../../../../common/skill/parameters';
import { fileNameOf } from '../../../../../common/skill/values';
import { qiwu } from '../../../host/desktop';
import { errorMessageOf, readSheet, sentenceOf } from '../../../kit';
import { applyFixedValues, chosenFolder, chosenThing, emptyRunRow, isPathField, matchImagesToRows, textFieldsOf } from './runRows';
import { firstRowOf, type ParsedSheet, readSheetColumns, readSheetRows, remapSheetRows, withHeaderLine } from './sheetRows';
import { type RunForm, type RunFormStore, type Task, toTask } from './useRunForm';

/** Invoices and contracts are often PDF files. */
const linkedExtensions = ['.jpg', '.jpeg', '.png', '.webp', '.gif', '.bmp', '.pdf'];

/** A row by its key, or the whole column. */
export type Target = number | 'column';

/** Fills the run dialog's rows from typing, sheets, files and the library. Failures go to its error line. */
export function createRowFilling(fields: RunParamField[], { update, preview }: Pick<RunFormStore, 'update' | 'preview'>) {
  const textFields = textFieldsOf(fields);
  // Turns a rejected promise into the form's `error` line, so the wrapped call resolves even after
  // a failure. It can only catch rejections, so `work` has to be async: a plain function that
  // throws would get past it.
  const attempt =
    <Args extends unknown[]>(work: (...args: Args) => Promise<unknown>) =>
    (...args: Args) =>
      work(...args).catch(error => update({ error: sentenceOf(error, '操作没有完成，请重试') }));

  // A column value goes into `fixedValues` and leaves the tasks' own values as they are. A number
  // replaces the value in the task with that key, and a key that no task has changes nothing.
  function setValue(target: Target, { name }: RunParamField, value: unknown) {
    update(({ tasks, fixedValues }) =>
      target === 'column'
        ? { fixedValues: { ...fixedValues, [name]: value } }
        : { tasks: tasks.map(task => (task.key === target ? { ...task, values: { ...task.values, [name]: value } } : task)) },
    );
  }
  // A `multiple` field holds the whole list, any other field just the first path. Callers check
  // that `paths` isn't empty, or a single field would be set to undefined. The preview isn't
  // waited for.
  function setFiles(target: Target, field: RunParamField, paths: string[]) {
    setValue(target, field, field.multiple ? paths : paths[0]);
    void preview(paths);
  }

  function importCells(cells: string[][]) {
    update(({ headerByField: hints }) => {
      // The headers used so far serve as hints, and those found in the new sheet replace them
      // field by field. Without rows the update carries only an error, so a failed import leaves
      // the present tasks alone.
      const sheet = readSheetColumns(cells, textFields, hints);
      const { rows, headerByField } = readSheetRows(sheet, textFields, hints);
      if (rows.length === 0) return { error: '没有读取到可以执行的数据' };
      return { mode: 'batch', sheet, tasks: toTasks(sheet, rows), headerByField: { ...hints, ...headerByField } };
    });
  }

  /** The tasks of a sheet. Files stay with their line. */
  function toTasks(sheet: ParsedSheet, rows: RunRow[], old: Task[] = []): Task[] {
    // Tasks without a line all share the key undefined here, which no lookup by line number can
    // hit.
    const byLine = new Map(old.map(({ line, values }) => [line, values]));
    const pathsAt = (line: number) => fields.filter(isPathField).map(field => [field.name, byLine.get(line)?.[field.name] ?? '']);
    return rows.map((row, index) => {
      const line = firstRowOf(sheet) + index;
      // The order of the spreads matters: blanks for each field, then the sheet's text, then the
      // files last, so that a sheet column can't overwrite a chosen path.
      return toTask({ ...emptyRunRow(fields), ...row, ...Object.fromEntries(pathsAt(line)) }, line);
    });
  }

  return {
    setValue,
    attempt,
    importText: attempt(async (text: string) => importCells(await readSheet(text))),
    importFile: attempt(async () => {
      const extensions = ['.xlsx', '.xls', '.csv', '.tsv'];
      const file = await qiwu?.pickDataFile({ title: '选择批量执行名单', extensions, maxBytes: 20 * 1024 * 1024 });
      if (!file) return;
      // `atob` gives one character per byte, so the character codes are the file's bytes. Passing
      // the string itself to `File` would encode it as UTF-8 and damage a binary workbook.
      const bytes = Uint8Array.from(atob(file.contentBase64), letter => letter.charCodeAt(0));
      importCells(await readSheet(new File([bytes], fileNameOf(file.path)), { asShown: true }));
    }),

    /** Reads one field from another column. */
    remap: ({ name }: RunParamField, header: string) =>
      update(({ sheet, tasks, headerByField: old }) => {
        if (!sheet) return {};
        const headerByField = { ...old, [name]: header };
        const read = remapSheetRows(sheet, textFields, headerByField);
        // What the user has removed, added, or corrected in other columns stays so.
        const fill = (task: Task) => {
          const row = task.line === undefined ? undefined : read[task.line - firstRowOf(sheet)];
          return row ? { ...task, values: { ...task.values, [name]: row[name] } } : task;
        };
        return { headerByField, tasks: tasks.map(fill) };
      }),
    /** Takes another line of the sheet as its header, or none (-1). */
    moveHeader: (headerLine: number) =>
      update(({ sheet: old, tasks, headerByField: hints }) => {
        if (!old) return {};
        const sheet = withHeaderLine(old, headerLine);
        const { rows, headerByField } = readSheetRows(sheet, textFields, hints);
        // Must be collected from the tasks before the new reading, since a gap in these lines is
        // the only trace of a row that the user removed.
        const known = new Set(tasks.map(({ line }) => line));
        const isRemoved = ({ line = 0 }: Task) => line >= firstRowOf(old) && !known.has(line);
        const read = toTasks(sheet, rows, tasks).filter(task => !isRemoved(task));
        // Text is read anew under the new header, and chosen files are carried over by line. Tasks
        // without a line are kept and follow the sheet's rows.
        return {
          sheet,
          headerByField: { ...hints, ...headerByField },
          tasks: [...read, ...tasks.filter(({ line }) => line === undefined)],
        };
      }),

    pickPaths: attempt(async (target: Target, field: RunParamField) => {
      const title = `${target === 'column' ? '为全部任务' : ''}选择${chosenThing(field)}`;
      const paths = await (field.type === 'file' ? qiwu?.pickFiles({ title, multiple: field.multiple }) : qiwu?.pickFolders());
      // No choice leaves the present value in place.
      if (!paths?.length) return;
      if (field.type === 'file') setFiles(target, field, paths);
      else setValue(target, field, paths[0]);
    }),

    linkImages: attempt(async (field: RunParamField, { imageMatchField, tasks, fixedValues }: RunForm) => {
      if (!imageMatchField) throw new Error('请先选择用商品名称还是商品编号关联图片');
      const title = `选择${chosenFolder(field, '商品图片')}`;
      const folder = await qiwu?.pickFolderFiles({ title, extensions: linkedExtensions, maxFiles: 5000 });
      if (!folder) return;
      // Values set for the whole column are applied first, so that matching works on the values
      // after `fixedValues` and not just on what each row holds itself.
      const rows = tasks.map(({ values }) => applyFixedValues(values, fixedValues));
      const matched = matchImagesToRows(rows, folder.files, imageMatchField);
      // The wrong folder must not remove the files that were chosen before.
      if (matched.flat().length === 0) throw new Error('这个文件夹里没有与任务对应的文件，请检查文件名');
      // Lists in `matched` are looked up by task position, so both must keep the same order. For a
      // single field, `[['a.jpg', 'b.jpg'], []]` gives 'a.jpg' to the first task and an empty
      // value to the second.
      const valueAt = (index: number) => (field.multiple ? matched[index] : (matched[index][0] ?? ''));
      update({ tasks: tasks.map((task, index) => ({ ...task, values: { ...task.values, [field.name]: valueAt(index) } })) });
      void preview(matched.flat());
    }),

    async takeFromLibrary(target: Target, field: RunParamField, sources: KnowledgeSource[]) {
      if (sources.length === 0) return;
      if (field.type !== 'file') {
        // Takes the first text that isn't empty, in this order; the empty array makes `flatMap`
        // drop a source that has none.
        const texts = sources.flatMap(({ content, summary, title }) => content || summary || title || []);
        return setValue(target, field, field.multiple ? texts : (texts[0] ?? ''));
      }
      try {
        const files = sources.map(source => ({ url: source.filePath || source.url || '', name: source.originalFileName || source.title }));
        const paths = await qiwu?.materializeRemoteFiles(files);
        if (paths?.length) setFiles(target, field, paths);
        else update({ error: '所选资料没有可以上传的文件' });
      } catch (error) {
        // The colon appears only if the error has a message, because an empty one is filtered out
        // before joining.
        update({ error: ['资料准备失败', errorMessageOf(error, '')].filter(Boolean).join('：') });
      }
    },
  };
}
export type RowFilling = ReturnType<typeof createRowFilling>;
