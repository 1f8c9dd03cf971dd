/*
 * Lays out the compose view: templates at the side, the prompt and materials in the middle, the
 * generate button in the footer. State and actions come from the `creation` object, which is
 * handed on to the sections, so a change made in one of them reaches the others. The kind of
 * template decides whether slots or free reference materials follow the prompt, and a paste
 * anywhere in the workspace is routed by the same distinction.
 */
import type { ClipboardEvent } from 'react';
import { estimateVideoCredits } from '../../../api/creation';
import { Box, Button, filesFromTransfer, workspaceTokens } from '../../../kit';
import { CreationWorkspace, GenerateButton, row, TitleRow } from '../../../shared/media/creation';
import { SameStyleSlotPanel } from './SameStyleSlotPanel';
import { TemplateLoadingOverlay } from './templateCards';
import { SameStyleColumn, SceneTemplateColumn } from './templateColumns';
import { imagesAmong } from './useReferenceUploads';
import type { VideoCreation } from './useVideoCreation';
import { VideoPromptSection } from './VideoPromptSection';
import { VideoReferenceMaterials } from './VideoReferenceMaterials';
import { isDirect, isSameStyle } from './videoCreation';

interface VideoCreationPanelProps {
  creation: VideoCreation;
  submitting: boolean;
  onGenerate(): void;
  onPreviewVideo(url: string): void;
}

export function VideoCreationPanel({ creation, submitting, onGenerate, onPreviewVideo }: VideoCreationPanelProps) {
  const { catalogue, template, output, loadingTemplateId } = creation;
  // This depends on the scenario, whereas `isSameStyle(template)` depends on the chosen template.
  // They can differ: a scene template picked from the strip keeps the same-style column but shows
  // the free reference materials.
  const showsSameStyle = catalogue.scenario.videoInspirationMode === 'same-style';
  // The footer shows this estimate only for a direct template and only above 0, so an estimate of
  // 0 leaves the cost out.
  const credits = estimateVideoCredits(output.model, output.resolution, output.durationSeconds);
  const scriptStep = isSameStyle(template) ? '第一步，创建同款脚本' : '第一步，创建视频脚本';
  return (
    <CreationWorkspace
      templatesLabel={showsSameStyle ? '创作灵感' : '场景模板'}
      templatesWidth={340}
      templates={showsSameStyle ? <SameStyleColumn creation={creation} /> : <SceneTemplateColumn creation={creation} />}
      cover={loadingTemplateId && <TemplateLoadingOverlay />}
      footer={
        <GenerateButton
          label={isDirect(template) ? '创作同款视频' : scriptStep}
          cost={isDirect(template) && credits > 0 && `约 ${credits} 算力`}
          busyLabel={submitting && '处理中…'}
          onClick={onGenerate}
        />
      }
      onPaste={event => handleCreationPaste(event, creation)}
    >
      {showsSameStyle && <SceneTemplateStrip creation={creation} />}
      <TitleRow
        title={template?.name || '自由创作'}
        hint={template?.description || '描述你想要生成的视频内容，AI 将根据你的想法开始创作。'}
      />
      <VideoPromptSection creation={creation} />
      {template && isSameStyle(template) ? (
        <SameStyleSlotPanel creation={creation} template={template} />
      ) : (
        <VideoReferenceMaterials creation={creation} onPreviewVideo={onPreviewVideo} />
      )}
    </CreationWorkspace>
  );
}

function SceneTemplateStrip({ creation: { catalogue, values, loadTemplate } }: { creation: VideoCreation }) {
  // In same-style mode the side column is taken by inspiration, so the scene templates are offered
  // here. With fewer than two there is nothing to choose between and the strip is left out.
  const scenes = catalogue.templates.filter(template => !isSameStyle(template));
  if (scenes.length < 2) return null;
  return (
    <Box sx={{ ...row, overflowX: 'auto' }}>
      {scenes.map(({ id, name }) => {
        // A click on the selected template does nothing, which avoids loading it a second time.
        const selected = id === values.templateId;
        return (
          <Button
            key={id}
            aria-pressed={selected}
            color={selected ? 'primary' : 'inherit'}
            onClick={() => selected || loadTemplate(id, '加载模板失败')}
            sx={{ flexShrink: 0, backgroundColor: selected ? workspaceTokens.navActiveBg : undefined }}
          >
            {name}
          </Button>
        );
      })}
    </Box>
  );
}

/** Pasted files go to the material field of the current mode; anything else is pasted as usual. */
function handleCreationPaste(event: ClipboardEvent, { values, template, output: { model }, uploads }: VideoCreation) {
  // Each early return below comes before `preventDefault`, so pasted text, or files the mode has
  // no use for, keep the browser's own behaviour.
  const files = filesFromTransfer(event.clipboardData);
  const images = imagesAmong(files);
  if (isSameStyle(template)) {
    if (images.length === 0) return;
    // Pasted images are offered the unfilled slots only, in ascending order: with three slots and
    // slot 1 filled, this gives [0, 2].
    const emptySlots = [...(template?.slots ?? []).keys()].filter(index => !values.slotImages[index]);
    void uploads.fillSlots(emptySlots, images, '上传失败');
  } else if (values.referenceMode === 'frames') {
    if (images.length === 0 || (values.firstFrameUrl && values.lastFrameUrl)) return;
    void uploads.fillEmptyFrames(images);
  } else {
    // Only the first video counts, as there is a single field for it. Images and a video from one
    // paste can both be taken.
    const video = files.find(file => file.type.startsWith('video/'));
    if (images.length === 0 && !video) return;
    // The two tests differ when support is not stated: images are refused only on an explicit
    // false, while a video needs an explicit yes and an empty field.
    if (images.length > 0 && model?.supportsReferenceImages !== false) void uploads.addReferenceImages(images);
    if (video && !values.referenceVideoUrl && model?.supportsReferenceVideo) void uploads.uploadVideo(video);
  }
  event.preventDefault();
}
