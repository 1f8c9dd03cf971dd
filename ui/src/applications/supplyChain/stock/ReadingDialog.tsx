/*
 * Collects uploaded documents and an optional note, then starts AI recognition on them. The
 * components keep no reading state of their own: files, note, busy flags and actions all come from
 * the `reading` object the caller passes in, so whichever of them is on screen works on the same
 * attachments. Files enter through `take` when dropped or pasted and through `choose` when the
 * drop area is clicked; `start` is the dialog's confirm action. The dialog mounts its own
 * DocumentCatcher, so a page that has one too must unmount it while the dialog is open.
 */
import { type ReactNode, useRef } from 'react';
import {
  alpha,
  Box,
  brandColor,
  Chip,
  CoverButton,
  cleanTokens,
  DialogButtons,
  fontSizes,
  NoticeAlert,
  OverlayFrame,
  Portal,
  panelRadius,
  Spinner,
  TextField,
  Typography,
  UploadIcon,
  uiColors,
  useFileDrag,
  useWindowPaste,
} from '../../../kit';
import { type DocumentReading, maxDocuments } from './useDocumentReading';

/** Accepts files dropped or pasted anywhere in the window while this component is on screen. */
export function DocumentCatcher({ reading }: { reading: DocumentReading }) {
  // This div stays mounted when nothing is dragged, because both hooks below are given its ref.
  // The overlay is rendered in a portal instead, and ignores the pointer so that it does not
  // become the drop target itself.
  const place = useRef<HTMLDivElement>(null);
  const dragged = useFileDrag(place, 'page', !reading.busy, files => reading.take(files, 'dropped'));
  useWindowPaste(place, files => reading.take(files, 'pasted'));
  return (
    <div ref={place}>
      {dragged && (
        <Portal>
          <Box
            sx={{
              position: 'fixed',
              inset: 'env(titlebar-area-height, 0px) 0 0',
              zIndex: 'tooltip',
              display: 'grid',
              placeContent: 'center',
              justifyItems: 'center',
              gap: 1,
              pointerEvents: 'none',
              border: `2px dashed ${brandColor.main}`,
              backgroundColor: alpha(uiColors.surface, 0.92),
            }}
          >
            <UploadIcon sx={{ fontSize: 48, color: brandColor.main }} />
            <Typography sx={{ fontSize: fontSizes.heading, fontWeight: 600 }}>松开即可上传</Typography>
            <Typography color="textSecondary">图片、PDF、Word、Excel 都行，最多 {maxDocuments} 个</Typography>
          </Box>
        </Portal>
      )}
    </div>
  );
}

/**
 * Confirming needs at least one attachment or a note that is not just spaces, so a note alone is
 * enough. Attachments are keyed and removed by url, which keeps two files of the same name apart,
 * and they cannot be removed while busy. `message` may be false, which renders nothing.
 */
export function ReadingDialog({ reading, message }: { reading: DocumentReading; message: ReactNode }) {
  const { busy, attachments, note } = reading;
  return (
    <OverlayFrame
      title="AI 辅助录入"
      subtitle="把送货单、出库单拍下来传上去，AI 帮你把商品、数量、日期填进表单，你核对一眼再提交。"
      closeLabel="关闭"
      busy={busy}
      onClose={() => reading.setOpen(false)}
      footer={close => (
        <DialogButtons busy={busy} disabled={attachments.length === 0 && !note.trim()} onCancel={close} onConfirm={reading.start}>
          {reading.reading && <Spinner placement="inline" color="inherit" sx={{ mr: 1 }} />}
          {reading.reading ? 'AI 识别中…' : '开始识别'}
        </DialogButtons>
      )}
    >
      <DocumentCatcher reading={reading} />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>
        {message}
        <DropZone reading={reading} />
        {attachments.length > 0 && (
          <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
            {attachments.map(({ name, url }) => (
              <Chip key={url} label={name} onDelete={busy ? undefined : () => reading.remove(url)} />
            ))}
          </Box>
        )}
        <TextField
          multiline
          minRows={2}
          label="补充说明（选填）"
          placeholder="比如：这是万家福送来的货，放一号仓；或者单据上没写日期，就是今天收的"
          value={note}
          disabled={busy}
          onChange={event => reading.setNote(event.target.value)}
          slotProps={{ inputLabel: { shrink: true } }}
        />
        <NoticeAlert severity="info">识别结果会直接回填下方表单并覆盖现有内容，提交前仍可修改。</NoticeAlert>
      </Box>
    </OverlayFrame>
  );
}

/**
 * The line break shows only because the caption below uses `pre-line`.
 */
const dropHint = `送货单、出库单、盘点表、Excel、PDF 都行，最多 ${maxDocuments} 个\n也可以直接把图片或文件拖到这里，或者截图后按 Ctrl/⌘ + V 粘贴`;

/**
 * The button gets `aria-disabled`, which by itself does not stop clicks, so its handler is taken
 * away as well while busy.
 */
function DropZone({ reading: { busy, uploading, reading, choose } }: { reading: DocumentReading }) {
  // Shown only while busy. Uploading is named first, so the recognition text appears once no
  // upload is running.
  const waiting = uploading ? '单据上传中…' : 'AI 识别中…';
  return (
    <Box
      sx={{
        position: 'relative',
        display: 'flex',
        alignItems: 'center',
        justifyContent: 'center',
        textAlign: 'center',
        flexDirection: 'column',
        gap: 0.5,
        minHeight: 140,
        p: 2,
        border: `1px dashed ${cleanTokens.color.borderStrong}`,
        borderRadius: panelRadius,
        backgroundColor: cleanTokens.color.surfaceSubtle,
      }}
    >
      {busy ? <Spinner placement="region" /> : <UploadIcon sx={{ color: uiColors.subtle }} />}
      <Typography component="span" sx={{ fontWeight: 600 }}>
        {busy ? waiting : '上传单据'}
      </Typography>
      <Typography variant="caption" color="textSecondary" sx={{ whiteSpace: 'pre-line' }}>
        {reading ? '大约十几秒，别关页面' : dropHint}
      </Typography>
      <CoverButton aria-label="上传单据交给 AI 识别" aria-disabled={busy} onClick={busy ? undefined : choose} />
    </Box>
  );
}
