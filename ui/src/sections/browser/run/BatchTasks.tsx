/*
 * Draws the task table of a batch run and the tools that fill it by paste, import, image folder or
 * whole column. The values live in the form of `store`: each task has its own, but a field with an
 * entry in `fixedValues` shows that one in every row. Edits of values go through `filling`,
 * addressed to a task key or to `'column'`, while adding and removing rows calls `update`
 * directly. An import also leaves a `sheet` in the form, from which the mapping panel offers
 * header lines and columns.
 */
import { type ClipboardEvent, memo, useCallback, useState } from 'react';
import { fieldLabel, isAsked, type RunParamField } from '../../../../../common/skill/parameters';
import type { RunRow } from '../../../api/browser';
import {
  AddIcon,
  Box,
  Button,
  Chip,
  DeleteIcon,
  DialogButtons,
  IconButton,
  oneLine,
  Stack,
  semanticTones,
  sidewaysBar,
  Typography,
  uiColors,
} from '../../../kit';
import { withoutKeys } from '../editor/dynamicValues';
import { ChoiceInput, TextInput } from '../editor/fields';
import { Caution, FieldRow, PanelSectionCard, panelFrame } from '../editor/panels';
import { LibraryIcon } from '../icons';
import { useRowWindow } from '../useRowWindow';
import type { RowFilling } from './fillRows';
import { chosenFolder, emptyRunRow, isPathField, pathsOf, shownFileName } from './runRows';
import { firstRowOf, maxHeaderLine } from './sheetRows';
import { type RunFormStore, type Task, toTask } from './useRunForm';
import { ValueInput } from './ValueInput';

/**
 * The cells, the spacer rows, the scroll target and `useRowWindow` all use this height, so a row
 * that grew taller would put the scroll positions out of step.
 */
const rowHeight = 50;
const shownFiles = 4;

interface BatchProps {
  store: RunFormStore;
  filling: RowFilling;
}

/** Batch mode: the task table and the tools that fill it. */
export function BatchTasks({
  sheetFields,
  readyCount,
  onLibrary,
  ...props
}: BatchProps & { sheetFields: RunParamField[]; readyCount: number; onLibrary(field: RunParamField): void }) {
  const { store, filling } = props;
  const { form, fields, update } = store;
  // `over` is the sheet that was there when the box was opened. It is wrapped in an object because
  // undefined is a valid value for it: no sheet has been imported yet.
  const [pasting, setPasting] = useState<{ over?: object }>();
  // The field whose column is being given one shared value. Path fields don't get here, since
  // their column button opens the picker straight away.
  const [unified, setUnified] = useState<RunParamField>();
  const fileFields = fields.filter(({ type }) => type === 'file');
  const linkFields = fields.filter(({ type, secret }) => (type === 'string' || type === 'number') && !secret);
  // The box closes by itself once an import has replaced the sheet.
  const isPasting = pasting && pasting.over === form.sheet;
  // The key defaults to the text. The buttons for file fields pass the field name instead, because
  // two fields can end up with the same text.
  const tool = (text: string, onClick: () => void, key = text) => (
    <Button key={key} variant="outlined" color="inherit" onClick={onClick}>
      {text}
    </Button>
  );
  return (
    <>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center', flexWrap: 'wrap' }}>
        {tool('粘贴表格', () => setPasting(isPasting ? undefined : { over: form.sheet }))}
        {tool('导入 Excel', filling.importFile)}
        {fileFields.map(field => tool(`添加${chosenFolder(field, '图片')}`, () => filling.linkImages(field, form), field.name))}
        <Chip
          sx={{ ml: 'auto' }}
          color={readyCount === form.tasks.length ? 'success' : 'warning'}
          label={`${form.tasks.length} 条 · ${readyCount} 条可以执行`}
        />
      </Stack>
      {isPasting && <PasteBox onImport={filling.importText} onClose={() => setPasting(undefined)} />}
      <ColumnMapping {...props} fields={sheetFields} />
      {fileFields.length > 0 && linkFields.length > 0 && (
        <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
          <Typography>添加图片文件夹时，系统根据</Typography>
          <ChoiceInput
            aria-label="关联图片的字段"
            sx={{ width: 180 }}
            value={form.imageMatchField}
            options={linkFields.map(field => ({ value: field.name, label: fieldLabel(field) }))}
            onValueChange={imageMatchField => update({ imageMatchField })}
          />
          <Typography>自动关联，并在任务表中展示结果。</Typography>
        </Stack>
      )}
      {unified && <UniformValue {...props} field={unified} onClose={() => setUnified(undefined)} />}
      <TaskTable
        {...props}
        onLibrary={onLibrary}
        onUnify={field => (isPathField(field) ? filling.pickPaths('column', field) : setUnified(field))}
      />
    </>
  );
}

/**
 * Holds the text until it is confirmed and doesn't close itself on import. The parent hides it
 * when the form has a different sheet, so an import that leaves the sheet as it was also keeps the
 * text here for another try.
 */
function PasteBox({ onImport, onClose }: { onImport(text: string): void; onClose(): void }) {
  const [text, setText] = useState('');
  return (
    <PanelSectionCard title="从 Excel 复制后粘贴到这里">
      <TextInput autoFocus multiline rows={5} placeholder={'商品名称    商品价格\n可口可乐    59.9'} value={text} onValueChange={setText} />
      <Stack direction="row" spacing={1} sx={{ justifyContent: 'flex-end' }}>
        <DialogButtons onCancel={onClose} onConfirm={() => onImport(text)}>
          生成任务表
        </DialogButtons>
      </Stack>
    </PanelSectionCard>
  );
}

function ColumnMapping({ fields, store: { form }, filling }: BatchProps & { fields: RunParamField[] }) {
  const { sheet, headerByField } = form;
  if (!sheet) return null;
  const { lines, numbers, headerLine, headers } = sheet;
  const columns = headers.map(header => ({ value: header, label: header }));
  // The value is the index in `lines`, but the label shows the entry of `numbers` at that index.
  // With `numbers` of 1 and 3, the second choice has the value 1 and is labelled as row 3. Only
  // the first `maxHeaderLine` lines are offered.
  const places = lines.slice(0, maxHeaderLine).map((line, place) => ({
    value: String(place),
    label: `表头在第 ${numbers[place]} 行：${line.filter(Boolean).join('、').slice(0, 40)}`,
  }));
  // A mapped header that the sheet doesn't have is shown as no choice. Fields that are asked for
  // get no empty option; the others can go back to the recorded content with it.
  return (
    <PanelSectionCard
      title="确认表格字段对应关系"
      note="系统已自动匹配；不正确时在这里调整，任务表会立即更新。"
      action={<Chip label={`${lines.length - firstRowOf(sheet)} 行数据`} />}
    >
      {headerLine === undefined && <Caution>没有认出表头。请选择表头在第几行；如果第一行已经是数据，请选择“没有表头”。</Caution>}
      <ChoiceInput
        label="表头"
        value={headerLine}
        options={[{ value: '-1', label: '没有表头' }, ...places]}
        onValueChange={place => filling.moveHeader(Number(place))}
      />
      <FieldRow>
        {fields.map(field => (
          <ChoiceInput
            key={field.name}
            label={fieldLabel(field)}
            value={headers.includes(headerByField[field.name]) ? headerByField[field.name] : ''}
            options={isAsked(field) ? columns : [{ value: '', label: '使用录制时的内容' }, ...columns]}
            onValueChange={header => filling.remap(field, header)}
          />
        ))}
      </FieldRow>
    </PanelSectionCard>
  );
}

/**
 * Each change is passed on at once for the whole column, so the confirm button only closes the
 * panel.
 */
function UniformValue({ field, store: { form, update }, filling, onClose }: BatchProps & { field: RunParamField; onClose(): void }) {
  // Removes the key instead of emptying the value: the table tests with `Object.hasOwn`, so an
  // empty entry would still lock the column. Without the key, the rows show their own values
  // again.
  function release() {
    update({ fixedValues: withoutKeys(form.fixedValues, field.name) });
    onClose();
  }
  return (
    <PanelSectionCard title={`全部任务的“${fieldLabel(field)}”使用相同内容`}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
        <ValueInput
          inCell
          field={field}
          label="统一内容"
          value={form.fixedValues[field.name]}
          onChange={value => filling.setValue('column', field, value)}
        />
        <Button color="inherit" onClick={release}>
          取消统一
        </Button>
        <Button variant="contained" onClick={onClose}>
          确定
        </Button>
      </Stack>
    </PanelSectionCard>
  );
}

/**
 * Room for seven rows and the header: 7 × 50 + 44 = 394 pixels. The fixed layout takes column
 * widths from the header cells, so they don't jump when scrolling brings other rows into the
 * table.
 */
const tableLook = {
  ...panelFrame,
  maxHeight: 7 * rowHeight + 44,
  overflow: 'auto',
  ...sidewaysBar,
  '& table': { width: '100%', tableLayout: 'fixed', borderSpacing: 0 },
  '& th': { position: 'sticky', top: 0, zIndex: 2, height: 44, px: 1, textAlign: 'left', fontSize: 12, backgroundColor: uiColors.canvas },
  '& td': { height: rowHeight, px: 1, py: 0, borderTop: `1px solid ${uiColors.border}` },
} as const;

function TaskTable({ store, filling, onLibrary, onUnify }: BatchProps & Record<'onLibrary' | 'onUnify', (field: RunParamField) => void>) {
  const { form, fields, update, previews, messagesOf } = store;
  const { tasks, fixedValues } = form;
  // Only the rows from `start` up to, but not including, `end` are drawn; an empty row above and
  // one below stand in for the rest, so the scrollbar fits all tasks. With 100 tasks and a window
  // from 10 to 25, these are 500 and 3750 pixels high.
  const { scroller, start, end } = useRowWindow(tasks.length, rowHeight);
  // Keeps its identity while `update` does, so that it doesn't defeat the memo of `TaskRow`. For
  // that it has to take the tasks from `old` and not from this render.
  const onRemove = useCallback((key: number) => update(old => ({ tasks: old.tasks.filter(task => task.key !== key) })), [update]);
  // The minimum width of the table adds these to 210, the sum of the three fixed columns (56 + 106
  // + 48). One file field and one text field need 300 + 220 + 210 = 730 pixels.
  const widthOf = ({ type }: RunParamField) => (type === 'file' ? 300 : 220);
  function add() {
    update({ tasks: [...tasks, toTask(emptyRunRow(fields))] });
    // Waits a frame so that the new row can be rendered first. The target may lie past the end, as
    // the browser stops at the last possible position.
    requestAnimationFrame(() => scroller.current?.scrollTo({ top: (tasks.length + 1) * rowHeight }));
  }
  return (
    <Box>
      <Box ref={scroller} sx={tableLook}>
        <table aria-label="任务表" style={{ minWidth: fields.reduce((sum, field) => sum + widthOf(field), 210) }}>
          <thead>
            <tr>
              <th style={{ width: 56 }}>序号</th>
              {fields.map(field => (
                <th key={field.name} style={{ width: widthOf(field) }}>
                  <Stack direction="row" sx={{ alignItems: 'center' }}>
                    <span style={oneLine}>{`${fieldLabel(field)}${field.required ? ' *' : ''}`}</span>
                    {(field.type === 'file' || field.type === 'string') && !field.secret && (
                      <IconButton size="small" title="从资料库设置整列" onClick={() => onLibrary(field)}>
                        <LibraryIcon sx={{ fontSize: 16 }} />
                      </IconButton>
                    )}
                    <Button sx={{ fontSize: 12 }} onClick={() => onUnify(field)}>
                      {Object.hasOwn(fixedValues, field.name) ? '已统一' : '整列统一'}
                    </Button>
                  </Stack>
                </th>
              ))}
              <th style={{ width: 106 }}>状态</th>
              <th style={{ width: 48 }} aria-label="操作" />
            </tr>
          </thead>
          <tbody>
            <tr style={{ height: start * rowHeight }} />
            {tasks.slice(start, end).map((task, index) => (
              <TaskRow
                key={task.key}
                {...{ task, fields, fixedValues, previews, filling, onRemove }}
                number={start + index + 1}
                messages={messagesOf(task)}
                isOnly={tasks.length === 1}
              />
            ))}
            <tr style={{ height: (tasks.length - end) * rowHeight }} />
          </tbody>
        </table>
      </Box>
      <Button startIcon={<AddIcon />} sx={{ mt: 1 }} onClick={add}>
        添加一行
      </Button>
    </Box>
  );
}

interface TaskRowProps extends Pick<BatchProps, 'filling'> {
  fields: RunParamField[];
  task: Task;
  /**
   * The place shown to the user, which shifts when a row above is removed. Edits and removal
   * therefore go by `task.key`.
   */
  number: number;
  messages: string[];
  /**
   * Disables the delete button, so that the last row can't be removed with it.
   */
  isOnly: boolean;
  fixedValues: RunRow;
  previews: Record<string, string>;
  onRemove(key: number): void;
}

const TaskRow = memo(({ task, number, messages, isOnly, fields, fixedValues, previews, filling, onRemove }: TaskRowProps) => {
  function paste(event: ClipboardEvent, field: RunParamField) {
    // A single copied cell ends with a line break too.
    const text = event.clipboardData.getData('text/plain').replace(/\r?\n$/, '');
    // Matches a single quoted cell that contains a line break, the form in which spreadsheets copy
    // such a cell. Quotes inside it are doubled, and are halved again before the value is set.
    const [, cell] = /^"((?:[^"]|"")*\n(?:[^"]|"")*)"$/.exec(text) ?? [];
    // Left to the browser: text without tabs or line breaks, and in a multiline field also plain
    // lines without tabs. What remains is either one quoted cell for a multiline field or a table
    // to import.
    if (!/[\t\r\n]/.test(text) || (field.multiline && !cell && !text.includes('\t'))) return;
    event.preventDefault();
    if (field.multiline && cell) filling.setValue(task.key, field, cell.replaceAll('""', '"'));
    else void filling.importText(text);
  }
  // In a unified column the row's own value is neither shown nor editable: the input is disabled
  // and the picker button is left out.
  function cell(field: RunParamField) {
    const isUnified = Object.hasOwn(fixedValues, field.name);
    const value = (isUnified ? fixedValues : task.values)[field.name];
    const filePickText = pathsOf(value).length > 0 ? '重新选择' : '选择文件';
    return (
      <td key={field.name}>
        <Stack direction="row" spacing={0.5} sx={{ alignItems: 'center' }}>
          {field.type === 'file' ? (
            <Files paths={pathsOf(value)} previews={previews} />
          ) : (
            <ValueInput
              inCell
              field={field}
              label={`第 ${number} 行${fieldLabel(field)}`}
              value={value}
              disabled={isUnified}
              onChange={next => filling.setValue(task.key, field, next)}
              onPaste={isPathField(field) ? undefined : event => paste(event, field)}
            />
          )}
          {isPathField(field) && !isUnified && (
            <Button onClick={() => filling.pickPaths(task.key, field)}>{field.type === 'file' ? filePickText : '选择'}</Button>
          )}
        </Stack>
      </td>
    );
  }
  return (
    <tr style={{ backgroundColor: messages.length > 0 ? semanticTones.warning.light : undefined }}>
      <td>{number}</td>
      {fields.map(cell)}
      <td>
        {messages.length > 0 ? (
          <Chip color="warning" title={messages.join('；')} label={`${messages.length} 项待补充`} />
        ) : (
          <Chip color="success" label="可以执行" />
        )}
      </td>
      <td>
        <IconButton size="small" aria-label={`删除第 ${number} 行`} disabled={isOnly} onClick={() => onRemove(task.key)}>
          <DeleteIcon fontSize="small" />
        </IconButton>
      </td>
    </tr>
  );
});

/**
 * Shows a picture for a path that has a preview and a chip with the file name for one that
 * doesn't. Of six paths, four are shown, followed by +2.
 */
function Files({ paths, previews }: { paths: string[]; previews: Record<string, string> }) {
  return (
    <>
      {paths.slice(0, shownFiles).map(path => {
        const name = shownFileName(path);
        const look = { width: 36, height: 36, objectFit: 'cover', borderRadius: 4 } as const;
        return previews[path] ? (
          <img key={path} src={previews[path]} alt={name} title={name} style={look} />
        ) : (
          <Chip key={path} title={name} label={name} sx={{ minWidth: 0 }} />
        );
      })}
      {paths.length > shownFiles && <span>{`+${paths.length - shownFiles}`}</span>}
    </>
  );
}
