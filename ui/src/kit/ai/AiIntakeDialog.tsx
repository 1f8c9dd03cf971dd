/*
 * Leads through an AI reading in one dialog: the first view collects files and a note, the second
 * shows the drafts for checking and storing. The steps, files, drafts and errors live in the
 * reading that the caller passes in; the dialog derives from them what is shown and which buttons
 * work, and calls the reading's methods. The main button starts the reading in the first view and
 * stores the drafts in the second. If storing stops, the dialog stays open with the error in its
 * footer; if all went well, it reports that and closes.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import IconButton from '@mui/material/IconButton';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import { Fragment, type ReactNode, useEffect } from 'react';
import { FileDrop } from '../files/FileDrop';
import { FileTiles } from '../files/FileTiles';
import { DefinedFields } from '../form/DefinedFields';
import type { FieldDefinition, FormStore } from '../form/fields';
import { guardFields } from '../form/unsettled';
import { DeleteIcon } from '../icons';
import { cleanTokens, NoticeAlert, oneLine, radii, Spinner, StatusChip, toast, uiColors } from '../layout';
import { OverlayFrame, type OverlayProps } from '../overlay/OverlayFrame';
import type { AiReading } from './useAiReading';

type Props<Draft extends object> = OverlayProps & {
  /**
   * Held by the caller, so files, note and drafts last as long as the caller keeps them and not
   * only as long as the dialog is mounted.
   */
  reading: AiReading<Draft>;
  dropTitle: string;
  dropHint?: string;
  /** Enables a note for the AI, which may also be sent without files. */
  notePlaceholder?: string;
  noteLabel?: string;
  /** Shown after the character count. */
  noteHint?: string;
  /** Texts for the drop area while files are uploaded and while the AI reads them. */
  waitingTexts?: { uploading: string; reading: string; hint?: string };
  startText?: string;
  /** False leaves out 取消; Escape and the backdrop still close the dialog. */
  cancelButton?: boolean;
  /**
   * Drawn as inputs unless children draws the form. The reading is given them in either case.
   */
  fields?: FieldDefinition<Draft>[];
  /**
   * Where this gives nothing or only spaces, the list shows the draft's number instead.
   */
  nameOf?(draft: Draft, index: number): string;
  /** A second line for each draft in the list. */
  captionOf?(draft: Draft, index: number): string;
  /** Enables adding drafts by hand; the list of drafts is then always shown. */
  newDraft?(): Draft;
  /** Text of a button inside the drop area. */
  chooseText?: string;
  /**
   * Draws the form of the current draft in place of the defined fields. The line that counts the
   * drafts is then left out too.
   */
  children?(form: FormStore<Draft>, index: number): ReactNode;
  /** False if the reading outlives the dialog. By default, closing asks before it discards files, a note or drafts. */
  unsaved?: boolean;
};

/**
 * The input itself stops at this length. The count is displayed only along with a noteHint, for
 * example 12/1000 and then the hint.
 */
const maxNoteLength = 1000;

/** An AI reading from the files to the stored records: choose, wait, check each draft, confirm. */
export function AiIntakeDialog<Draft extends object>({
  reading,
  dropTitle,
  dropHint,
  notePlaceholder,
  noteLabel = '补充说明',
  noteHint,
  waitingTexts = { uploading: '正在上传…', reading: 'AI 识别中…' },
  startText = '开始识别',
  cancelButton = true,
  fields,
  nameOf = () => '',
  captionOf,
  newDraft,
  chooseText,
  children,
  unsaved = reading.files.files.length > 0 || reading.note !== '' || reading.drafts.some(draft => !draft.stored),
  ...frame
}: Props<Draft>) {
  const { step, busy, error, drafts } = reading;
  // The effect has an empty dependency list, so the reading is given the fields of the first
  // render.
  const { setFields } = reading;
  // The definitions are constants of a screen.
  useEffect(() => setFields(fields), []);

  // A single draft needs no list, unless drafts can be added, because the button for that stands
  // above the list. The dialog is wider when there is one.
  const listed = drafts.length > 1 || newDraft !== undefined;
  // The drafts stay on screen while they are stored.
  const reviewing = step === 'review' || step === 'storing';
  // Counts what is still to be stored. If storing three drafts stops at the second, 2 are open:
  // the main button then names 2, and 重新识别 disappears, since it is offered only while no draft has
  // been stored.
  const open = drafts.filter(draft => !draft.stored).length;
  // No files are taken during a reading or while earlier ones are still being uploaded, so a
  // reading cannot start with half of them.
  const takesFiles = !busy && !reading.files.busy;
  // A note is enough without files if the dialog offers one, but a note of spaces does not count.
  const canStart = takesFiles && (reading.files.files.length > 0 || (notePlaceholder !== undefined && !!reading.note.trim()));
  // Undefined while nothing runs, so that the footer falls back to the button's ordinary text.
  const waiting = busy ? (step === 'storing' ? '保存中…' : 'AI 识别中…') : undefined;

  async function storeAll() {
    const outcome = await reading.storeAll();
    // The reason is already in reading.error, which the footer shows. Closing here would hide it
    // together with the drafts that are left.
    if (!outcome.ok) return;
    // Counts the whole list, including drafts stored in an earlier round: if one of three was
    // stored before a stop, the message after the next round still says 3.
    toast.success(drafts.length > 1 ? `已保存 ${drafts.length} 条` : '已保存');
    // Everything is stored by now, so this calls onClose itself and does not go through the close
    // function that the frame gives to the footer.
    frame.onClose();
  }

  return (
    <OverlayFrame
      width={reviewing && listed ? 'large' : 'medium'}
      subtitle={reviewing ? `共识别出 ${drafts.length} 条，请核对后保存` : undefined}
      {...frame}
      busy={busy}
      unsaved={unsaved}
      footer={close => (
        <>
          {error && (
            <Box role="alert" sx={{ flexBasis: '100%', color: 'error.main', overflowWrap: 'anywhere' }}>
              {error}
            </Box>
          )}
          {reviewing && open === drafts.length && (
            <Button variant="text" color="inherit" disabled={busy} onClick={reading.back}>
              重新识别
            </Button>
          )}
          <Box sx={{ flex: 1 }} />
          {cancelButton && (
            <Button variant="text" color="inherit" disabled={busy} onClick={close}>
              取消
            </Button>
          )}
          <Button
            variant="contained"
            size={cancelButton ? 'small' : 'large'}
            disabled={reviewing ? busy || !drafts.length : !canStart}
            onClick={reviewing ? storeAll : reading.start}
          >
            {waiting && <Spinner placement="inline" color="inherit" sx={{ mr: 1 }} />}
            {waiting ?? (reviewing ? (open > 1 || newDraft ? `确认保存 ${open} 条` : '确认保存') : startText)}
          </Button>
        </>
      )}
    >
      {reviewing ? (
        <Review reading={reading} fields={fields} nameOf={nameOf} captionOf={captionOf} newDraft={newDraft}>
          {children}
        </Review>
      ) : (
        <Box sx={{ display: 'flex', flexDirection: 'column', gap: 2 }}>
          <FileDrop
            intake={reading.files}
            title={dropTitle}
            hint={takesFiles ? dropHint : waitingTexts.hint}
            over="page"
            disabled={busy}
            busyText={waitingTexts[step === 'reading' ? 'reading' : 'uploading']}
            chooseText={takesFiles ? chooseText : undefined}
          />
          <FileTiles
            files={reading.files.files.map(({ name, previewUrl, stored, error }) => ({
              name,
              url: previewUrl ?? (typeof stored === 'string' ? stored : undefined),
              isImage: !!previewUrl,
              error,
            }))}
            onRemove={busy ? undefined : index => reading.files.remove(reading.files.files[index].key)}
          />
          {notePlaceholder !== undefined && (
            <TextField
              multiline
              minRows={2}
              maxRows={6}
              label={noteLabel}
              placeholder={notePlaceholder}
              value={reading.note}
              disabled={busy}
              onChange={event => reading.setNote(event.target.value)}
              helperText={noteHint && `${reading.note.length}/${maxNoteLength} · ${noteHint}`}
              slotProps={{ inputLabel: { shrink: true }, htmlInput: { maxLength: maxNoteLength } }}
            />
          )}
        </Box>
      )}
    </OverlayFrame>
  );
}

interface DraftListProps<Draft extends object> extends Pick<Props<Draft>, 'reading' | 'captionOf'> {
  /**
   * Required here, because the dialog has already filled in its default.
   */
  nameOf(draft: Draft, index: number): string;
}

/**
 * Shows warnings, the list and the form of the current draft. The form is keyed by the draft's id,
 * so changing the draft builds new inputs and no text typed for one draft turns up in the next.
 */
function Review<Draft extends object>({
  reading,
  fields = [],
  nameOf,
  captionOf,
  newDraft,
  children,
}: DraftListProps<Draft> & Pick<Props<Draft>, 'fields' | 'newDraft' | 'children'>) {
  // The index current points into drafts. With an empty list there is no draft at that place,
  // which is why the lookups below allow for undefined.
  const { drafts, current, warnings, busy, form } = reading;
  // Decides on the counting line and on two columns of fields, while listed decides on the list.
  // With newDraft and a single draft there is a list, but one column and no count.
  const several = drafts.length > 1;
  const listed = several || newDraft !== undefined;
  // Inert while busy, so that no draft can be edited, chosen or deleted during storing. A stored
  // draft has its form made inert in the same way, but it can still be chosen and looked at.
  return (
    <Box inert={busy}>
      {warnings.length > 0 && (
        <NoticeAlert severity="warning" colorMode="semantic" sx={{ mb: 2 }}>
          <b>部分内容需要人工确认</b>
          <Box component="ul" sx={{ m: 0, pl: 2.5 }}>
            {warnings.map((warning, index) => (
              <li key={index}>{warning}</li>
            ))}
          </Box>
        </NoticeAlert>
      )}
      <Box
        sx={{
          display: 'grid',
          gridTemplateColumns: { xs: 'minmax(0, 1fr)', sm: listed ? '240px minmax(0, 1fr)' : 'minmax(0, 1fr)' },
          gap: 2.5,
        }}
      >
        {listed && (
          <Box sx={{ minWidth: 0 }}>
            {newDraft && (
              <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', pl: 1.5, mb: 0.5 }}>
                <Typography component="h3" variant="caption" sx={{ fontWeight: 600 }}>
                  识别数据
                </Typography>
                <Button variant="text" onClickCapture={guardFields} onClick={() => reading.add(newDraft())}>
                  新增一条
                </Button>
              </Box>
            )}
            <DraftList reading={reading} nameOf={nameOf} captionOf={captionOf} />
          </Box>
        )}
        <Box inert={drafts[current]?.stored} sx={{ minWidth: 0, opacity: drafts[current]?.stored ? 0.6 : 1 }}>
          {several && !children && (
            <Typography component="h3" variant="caption" color="textSecondary" sx={{ display: 'block', mb: 2 }}>
              第 {current + 1} 条，共 {drafts.length} 条。AI 填写的内容保存前请核对原件
            </Typography>
          )}
          {/* A field may hold text that is not in the draft. */}
          <Fragment key={drafts[current]?.id}>
            {children ? children(form, current) : <DefinedFields form={form} fields={fields} columns={several ? 2 : 1} />}
          </Fragment>
        </Box>
      </Box>
    </Box>
  );
}

/** Chooses the draft to check. A draft that isn't stored yet can be deleted, except the last one. */
function DraftList<Draft extends object>({ reading: { drafts, current, select, drop }, nameOf, captionOf }: DraftListProps<Draft>) {
  // Choosing a draft passes through guardFields in the capture phase, before the click handler, so
  // that unreadable text in the form can hold the click back. Deleting has no such guard: removing
  // another draft leaves the form alone, and removing the current one is meant to discard its
  // text.
  return (
    <Box component="ul" aria-label="识别结果" sx={{ m: 0, p: 0, listStyle: 'none', maxHeight: { xs: 180, sm: 'none' }, overflowY: 'auto' }}>
      {drafts.map((draft, index) => {
        // Names of spaces count as empty. The number starts at 1, so a nameless draft at index 0
        // is called 第 1 条. The delete button's label is made from this name as well.
        const name = nameOf(draft.value, index).trim() || `第 ${index + 1} 条`;
        return (
          <Box
            component="li"
            key={draft.id}
            sx={{
              display: 'flex',
              alignItems: 'center',
              gap: 0.5,
              pr: 0.5,
              borderRadius: `${radii.control}px`,
              backgroundColor: index === current ? cleanTokens.color.brandSoft : undefined,
              '&:hover': { backgroundColor: index === current ? undefined : uiColors.canvas },
            }}
          >
            <ButtonBase
              aria-current={index === current}
              onClickCapture={guardFields}
              onClick={() => select(index)}
              title={name}
              sx={{
                display: 'block',
                flex: 1,
                px: 1.5,
                py: 1,
                textAlign: 'left',
                font: 'inherit',
                fontWeight: index === current ? 600 : 400,
                ...oneLine,
              }}
            >
              {name}
              {captionOf && (
                <Typography component="span" variant="caption" color="textSecondary" sx={{ display: 'block', ...oneLine }}>
                  {captionOf(draft.value, index)}
                </Typography>
              )}
            </ButtonBase>
            {draft.stored ? (
              <StatusChip label="已保存" />
            ) : (
              <IconButton size="small" aria-label={`删除${name}`} disabled={drafts.length === 1} onClick={() => drop(index)}>
                <DeleteIcon sx={{ fontSize: 18 }} />
              </IconButton>
            )}
          </Box>
        );
      })}
    </Box>
  );
}
