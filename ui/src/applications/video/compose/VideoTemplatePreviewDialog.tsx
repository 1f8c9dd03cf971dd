/*
 * Shows a template's example on a dark stage, with its name, its description and a button to use
 * it below. The dialog is open for as long as it is rendered, so the owner has to stop rendering
 * it in onClose and onUse. The example's size follows from two measurements, that of the stage and
 * that of the loaded picture or video.
 */
import { useState } from 'react';
import type { VideoGenerationTemplate } from '../../../api/creation';
import { Box, Button, Dialog, designTokens, SparkIcon, useElementSize } from '../../../kit';
import { centred, fitContainSize, heading, noSize, note, overlay, PlayIcon, row } from '../../../shared/media/creation';
import { ClosePreviewButton } from '../../../shared/media/MediaPreviewDialog';

interface VideoTemplatePreviewDialogProps {
  template: VideoGenerationTemplate;
  onClose(): void;
  onUse(): void;
}

export function VideoTemplatePreviewDialog({ template, onClose, onUse }: VideoTemplatePreviewDialogProps) {
  return (
    <Dialog open onClose={onClose} maxWidth={false} slotProps={{ paper: { 'aria-label': template.name, sx: { width: 880, height: 720 } } }}>
      <Box sx={{ position: 'relative', flex: 1, color: designTokens.gray[300], backgroundColor: designTokens.gray[900] }}>
        <VideoTemplateExample template={template} />
        <ClosePreviewButton onClick={onClose} />
      </Box>
      <Box sx={{ ...row, px: 3, py: 2 }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Box sx={heading}>{template.name}</Box>
          <Box sx={note}>{template.description || '使用该视频风格快速创作'}</Box>
        </Box>
        <Button variant="contained" startIcon={<SparkIcon />} onClick={onUse}>
          做同款
        </Button>
      </Box>
    </Dialog>
  );
}

/** The example in its own aspect ratio, so that a video's controls span the picture and not the whole stage. */
function VideoTemplateExample({ template: { name, referenceVideoUrl, coverImageUrl } }: { template: VideoGenerationTemplate }) {
  const [stageRef, stageSize] = useElementSize();
  const [naturalSize, setNaturalSize] = useState(noSize);
  // Until fitContainSize yields a size, the example is hidden but still rendered, because the
  // element itself has to load before it can report its natural size to setNaturalSize.
  const style = fitContainSize(stageSize, naturalSize) ?? { ...noSize, visibility: 'hidden' as const };

  function example() {
    // A video takes precedence, with the cover image as its poster. The cover stands alone only
    // when there is no video.
    if (referenceVideoUrl)
      return (
        <Box
          component="video"
          src={referenceVideoUrl}
          poster={coverImageUrl}
          controls
          autoPlay
          style={style}
          onLoadedMetadata={({ currentTarget }) => setNaturalSize({ width: currentTarget.videoWidth, height: currentTarget.videoHeight })}
        />
      );
    if (coverImageUrl)
      return (
        <img
          src={coverImageUrl}
          alt={`${name}示例`}
          style={style}
          onLoad={({ currentTarget }) => setNaturalSize({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })}
        />
      );
    // The placeholder has no natural size to wait for, so it doesn't use the fitted style and is
    // visible at once.
    return (
      <>
        <PlayIcon sx={{ fontSize: 56 }} />
        暂未上传示例视频
      </>
    );
  }

  return (
    <Box ref={stageRef} sx={{ ...overlay, ...centred }}>
      {example()}
    </Box>
  );
}
