/*
 * Shows one generation task of a record as a card in the history. While the task is active the
 * card shows progress; afterwards it shows a grid of results, with the prompt and reference images
 * beside it if there were any. An error message appears in either case and does not hide the
 * results, so a partly failed task can show both. The card keeps no state: clicks on pictures go
 * to the caller's callbacks, except downloads, which start here.
 */
import { type ImageGenerationTask, isActiveStatus } from '../../../api/creation';
import {
  Box,
  ButtonBase,
  Divider,
  DownloadIcon,
  downloadFile,
  EditIcon,
  LinearProgress,
  panelRadius,
  semanticTones,
  thumbnailUrl,
} from '../../../kit';
import {
  AddToLibraryIcon,
  centred,
  column,
  contained,
  HistoryCard,
  mediaBox,
  note,
  overlay,
  ReferenceTile,
  row,
} from '../../../shared/media/creation';
import { imageTaskResults } from '../../../shared/media/generationRecords';
import { ImageActionButton } from '../../../shared/media/ImageActionButton';
import { PromptBlock } from '../../../shared/thread';
import type { SourceImage } from '../modify/modification';

interface ImageActions {
  onPreview(url: string, name: string): void;
  onSave(url: string): void;
  onModify(image: SourceImage): void;
}

/**
 * Limits the generated pictures and, separately, the reference images of one card.
 */
const maxShown = 9;
const failedLook = { color: semanticTones.error.main, backgroundColor: semanticTones.error.light };

/**
 * The rest object actions holds the three callbacks, which are passed on unchanged to each
 * picture.
 */
export function ImageHistoryCard({
  task,
  number,
  current,
  ...actions
}: ImageActions & { task: ImageGenerationTask; number: number; current: boolean }) {
  // A missing progress becomes 0, and 0 selects the indeterminate bar, so a task that has not
  // reported yet does not look stuck at the start.
  const { status, progress = 0, errorMessage, userPrompt, referenceImages = [] } = task;
  const results = imageTaskResults(task).slice(0, maxShown);
  // Without a prompt or references the side panel is left out and the results take the full width.
  const hasInput = Boolean(userPrompt) || referenceImages.length > 0;
  // From the sm width up, more than four results use three columns: four give two rows of two,
  // nine give three rows of three. Counted after the cut to maxShown.
  const columns = { xs: 'repeat(2, 1fr)', sm: `repeat(${results.length > 4 ? 3 : 2}, 1fr)` };
  return (
    <HistoryCard task={task} label={`第 ${number} 次生成`} current={current}>
      {errorMessage && <Box sx={{ ...failedLook, px: 1.5, py: 1, borderRadius: panelRadius }}>{errorMessage}</Box>}
      {isActiveStatus(status) && (
        <Box sx={{ ...centred, gap: 1.5, py: 6 }}>
          正在生成 {progress}%
          <LinearProgress
            aria-label="生成进度"
            variant={progress ? 'determinate' : 'indeterminate'}
            value={progress}
            sx={{ width: '55%' }}
          />
        </Box>
      )}
      {!isActiveStatus(status) && results.length > 0 && (
        <Box sx={{ display: 'grid', gap: 2, gridTemplateColumns: { xs: '1fr', md: hasInput ? '1fr 1fr' : '1fr' } }}>
          <Box sx={{ display: 'grid', gap: 1, gridTemplateColumns: columns }}>
            {results.map((result, index) => (
              <GeneratedImageCard key={result.itemId ?? index} {...result} {...actions} />
            ))}
          </Box>
          {hasInput && <ImageTaskReferencePanel prompt={userPrompt} references={referenceImages} onPreview={actions.onPreview} />}
        </Box>
      )}
    </HistoryCard>
  );
}

/**
 * Draws a picture with its action buttons, or a placeholder. The address decides, not the status:
 * an item with a url is shown as a picture even if its status is failed.
 */
function GeneratedImageCard({ url, status, itemId, onPreview, onSave, onModify }: ImageActions & SourceImage & { status: string }) {
  const failed = status === 'failed';
  // Spreading false adds nothing, so a placeholder that has not failed keeps the plain mediaBox
  // look.
  if (!url) return <Box sx={{ ...mediaBox, minHeight: 135, ...(failed && failedLook) }}>{failed ? '生成失败' : '等待生成'}</Box>;
  return (
    <Box sx={{ ...mediaBox, aspectRatio: '1' }}>
      <ButtonBase onClick={() => onPreview(url, '生成图片')} sx={{ ...overlay, cursor: 'zoom-in' }}>
        <Box component="img" src={thumbnailUrl(url, 480)} alt="生成结果" sx={contained} />
      </ButtonBase>
      <Box sx={{ ...row, gap: 0.25, position: 'absolute', right: 4, bottom: 4 }}>
        <ImageActionButton title="下载" icon={<DownloadIcon />} onClick={() => downloadFile(url)} />
        <ImageActionButton title="加入资料库" icon={<AddToLibraryIcon />} onClick={() => onSave(url)} />
        <ImageActionButton title="修改图片" icon={<EditIcon />} onClick={() => onModify({ url, itemId })} />
      </Box>
    </Box>
  );
}

/**
 * Takes just the preview callback, as references cannot be saved or modified from here.
 */
interface ReferencePanelProps extends Pick<ImageActions, 'onPreview'> {
  prompt?: string;
  references: string[];
}

/** Takes the height of the pictures beside it. The minimum height leaves room for the prompt next to a single row. */
function ImageTaskReferencePanel({ prompt, references, onPreview }: ReferencePanelProps) {
  // From the md width up the inner box is absolute and adds no height, so the pictures set the
  // height of the grid row and whatever does not fit is clipped. Below md it is in normal flow and
  // grows with its content. The 210 minimum applies only when there are both references and a
  // prompt.
  return (
    <Box sx={{ position: 'relative', minHeight: { md: references.length > 0 && prompt ? 210 : 0 } }}>
      <Box sx={{ ...column, gap: 1, position: { md: 'absolute' }, inset: 0, overflow: 'hidden' }}>
        {references.length > 0 && (
          <>
            <Box sx={note}>参考图</Box>
            <Box sx={{ ...row, flexWrap: 'wrap' }}>
              {references.slice(0, maxShown).map((url, index) => (
                <ReferenceTile key={url} url={url} name={`参考图 ${index + 1}`} onClick={() => onPreview(url, '参考图')} />
              ))}
            </Box>
            {prompt && <Divider />}
          </>
        )}
        <PromptBlock content={prompt} fillHeight />
      </Box>
    </Box>
  );
}
