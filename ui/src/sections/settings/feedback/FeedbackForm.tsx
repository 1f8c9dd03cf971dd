/*
 * Renders the editor for one feedback: category chips, a description and a picture area. It keeps
 * no copy of the content; edits go straight to the draft and come back as props. Pictures that are
 * pasted, dropped or chosen meet in one function, which passes them to the draft and reports its
 * refusals to the dialog. Submitting hands only the effective category upwards, since the draft
 * already holds the rest.
 */
import { type ClipboardEvent, type FormEvent, useRef } from 'react';
import type { FeedbackCategory } from '../../../../../common/api/feedback';
import {
  Box,
  Button,
  brandColor,
  Chip,
  chooseFiles,
  cleanTokens,
  filesFromTransfer,
  fontSizes,
  type Loaded,
  panelRadius,
  Spinner,
  TextField,
  UploadIcon,
  uiColors,
  useFileDrag,
} from '../../../kit';
import { feedbackImageTypes, maxFeedbackImages, type PendingImage } from './imageUploader';
import type { FeedbackDraft } from './useFeedbackDraft';

interface FeedbackFormProps {
  draft: FeedbackDraft;
  categories: Loaded & { value?: { items: FeedbackCategory[] } };
  sending: boolean;
  /** An empty text clears the last error. */
  onProblem(text: string): void;
  onSubmit(category: string): void;
}

const note = { fontSize: fontSizes.caption, color: uiColors.muted };

export function FeedbackForm({ draft, categories, sending, onProblem, onSubmit }: FeedbackFormProps) {
  // Empty until the categories have loaded, which leaves the category undefined and the submit
  // button disabled.
  const offered = categories.value?.items ?? [];
  // The draft's category may not be among those offered, and then the first one stands in: with a
  // draft of "bug" and an offer of "suggestion" and "experience", "suggestion" is highlighted and
  // submitted. The draft itself keeps "bug", which is why the submit has to pass the category
  // along.
  const category = (offered.find(({ id }) => id === draft.category) ?? offered.at(0))?.id;
  // Spaces at the ends don't count: " 导出失败 " has 4 characters left after trimming and is too
  // short, "导出失败了" has 5 and passes. A picture that is still uploading or has failed blocks the
  // submit until it is ready or removed; having no pictures is fine.
  const canSubmit =
    category !== undefined && !sending && draft.description.trim().length >= 5 && draft.images.every(image => image.status === 'ready');

  function addImages(files: File[]) {
    // The draft answers with an empty text when it accepted everything, and passing that on clears
    // an earlier error. A cancelled or empty selection leaves the message as it is.
    if (!sending && files.length > 0) onProblem(draft.addImages(files));
  }
  function paste(event: ClipboardEvent) {
    // Clipboard content without pictures keeps its default handling, so text can still be pasted
    // into the description. Only when a picture is found is the default suppressed.
    const images = filesFromTransfer(event.clipboardData).filter(file => file.type.startsWith('image/'));
    if (images.length > 0) event.preventDefault();
    addImages(images);
  }
  function submit(event: FormEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    // The check also narrows the category from possibly undefined to a string for the compiler.
    if (canSubmit) onSubmit(category);
  }

  return (
    <Box component="form" onSubmit={submit} onPaste={paste} sx={{ display: 'grid', gap: 2 }}>
      <Box role="group" aria-label="反馈分类" sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
        <Box sx={{ flexBasis: '100%', fontWeight: 600 }}>反馈分类</Box>
        {offered.map(({ id, label }) => (
          <Chip
            key={id}
            label={label}
            disabled={sending}
            aria-pressed={id === category}
            color={id === category ? 'primary' : 'default'}
            sx={{ height: 28, px: 0.75 }}
            onClick={() => draft.chooseCategory(id)}
          />
        ))}
        {categories.loading && <Spinner placement="region" />}
        {categories.error && !categories.loading && (
          <Box role="alert" sx={{ color: 'error.main' }}>
            反馈分类加载失败，请重试 <Button onClick={categories.reload}>重试</Button>
          </Box>
        )}
        {categories.value && offered.length === 0 && <Box sx={note}>暂无可用反馈分类，请稍后再试。</Box>}
      </Box>
      <TextField
        label="反馈描述"
        multiline
        rows={5}
        disabled={sending}
        value={draft.description}
        placeholder="请描述操作步骤、遇到的问题或希望增加的功能。至少5个字，请勿填写密码等敏感信息。"
        onChange={event => draft.describe(event.target.value)}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { maxLength: 8000 } }}
      />
      <ImageArea draft={draft} sending={sending} onAdd={addImages} />
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 2 }}>
        <Box sx={note}>我们会附上版本与近期操作信息，帮助更快定位问题。</Box>
        <Button type="submit" variant="contained" disabled={!canSubmit}>
          {sending ? '提交中…' : '提交反馈'}
        </Button>
      </Box>
    </Box>
  );
}

/**
 * All three texts are built and the status picks one; for a failed picture it is the message
 * stored by the uploader.
 */
const stateText = ({ status, error }: PendingImage) => ({ uploading: '上传中…', error, ready: '已上传' })[status];

function ImageArea({ draft, sending, onAdd }: { draft: FeedbackDraft; sending: boolean; onAdd(files: File[]): void }) {
  const area = useRef<HTMLDivElement>(null);
  // Dropped files take the same way as chosen ones, so the same limits and messages apply.
  // Dragging is switched off while sending.
  const dragged = useFileDrag(area, 'box', !sending, onAdd);
  // The accepted types only guide the file dialog. Pasted and dropped files never pass it, so the
  // uploader checks the type of each file again.
  const choose = async () => onAdd(await chooseFiles({ accept: feedbackImageTypes.join(','), multiple: true }));
  const border = `1px dashed ${dragged ? brandColor.main : cleanTokens.color.borderStrong}`;
  return (
    <Box
      ref={area}
      sx={{
        display: 'grid',
        gap: 1,
        p: 1.5,
        border,
        borderRadius: panelRadius,
        backgroundColor: dragged ? cleanTokens.color.brandSoft : undefined,
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', fontWeight: 600 }}>
        图片附件（选填）
        <Button
          variant="outlined"
          startIcon={<UploadIcon />}
          disabled={sending || draft.images.length >= maxFeedbackImages}
          onClick={choose}
        >
          上传图片
        </Button>
      </Box>
      <Box sx={note}>支持粘贴截图或将图片拖入此处。最多 6 张，每张不超过 5MB，支持 PNG、JPG、WebP。</Box>
      {draft.images.length > 0 && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, '& button': { minWidth: 0, minHeight: 24, py: 0 } }}>
          {draft.images.map(image => (
            <Box key={image.localId} sx={{ width: 92, textAlign: 'center' }}>
              <Box
                component="img"
                src={image.url}
                alt={image.file.name}
                sx={{ display: 'block', width: 92, height: 68, objectFit: 'cover', borderRadius: '6px' }}
              />
              <Box sx={{ ...note, ...(image.error && { color: 'error.main' }) }}>{stateText(image)}</Box>
              {image.status === 'error' && (
                <Button disabled={sending} onClick={() => draft.retryImage(image.localId)}>
                  重试
                </Button>
              )}
              <Button color="inherit" aria-label="移除图片" disabled={sending} onClick={() => draft.removeImage(image.localId)}>
                移除
              </Button>
            </Box>
          ))}
        </Box>
      )}
    </Box>
  );
}
