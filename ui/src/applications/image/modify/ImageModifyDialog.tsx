/*
 * Lets the user modify one or more generated images, with optional boxes marking regions on each.
 * The dialog owns the selection, the boxes per image, the requirement text and the generation
 * settings, all linked by the key of each image. The strip toggles images, the marked-image part
 * edits the boxes of one selected image at a time, and submitting sends the selected images with
 * one shared set of settings. Failure leaves the dialog open with its input; success reports the
 * created task and closes it.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import { type ImageGenerationTask, imageGenerationApi } from '../../../api/creation';
import { Box, Button, OverlayFrame, PickCard, thumbnailUrl, useRecord, useSave } from '../../../kit';
import { ChoiceFooter, CreationSection, column, cropped, mediaBox, PromptBox, row, toggled } from '../../../shared/media/creation';
import { ImageSettingChips } from '../settings/ImageSettingChips';
import { fitChoices, type ImageCatalogue, modelIdsOf, pricePerImage } from '../settings/imageSettings';
import { useImageChoices } from '../settings/useImageChoices';
import { keyOfImage, type SourceImage, submitModification } from './modification';
import { RegionEditor } from './RegionEditor';
import type { RegionBox } from './regions';

interface ImageModifyDialogProps {
  task: ImageGenerationTask;
  images: SourceImage[];
  onClose(): void;
  /** Receives the first task that was created. */
  onCreated(taskId: string): void;
  /** Some of the tasks may have been created. */
  onFailed(): void;
}

/**
 * Passed to toggled when a picture in the strip is clicked. The starting selection is not measured
 * against it.
 */
const maxAdded = 9;

/**
 * Runs in two steps because the options depend on the model ids of the template. A task without a
 * template, or with one that is no longer listed, gets an undefined template and asks for the
 * options with the ids of an empty list.
 */
async function loadCatalogue(templateId: string): Promise<ImageCatalogue> {
  const template = (await enterpriseApi.listTemplates()).templates?.find(({ id }) => id === templateId);
  return { template, options: await imageGenerationApi.loadGenerationOptions(modelIdsOf(template ? [template] : [])) };
}

export function ImageModifyDialog({ task, images, onClose, onCreated, onFailed }: ImageModifyDialogProps) {
  // An empty catalogue stands in while loading, so the code below has to cope with a missing
  // template and missing options.
  const catalogue = useRecord('image-templates', task.templateId ?? '', loadCatalogue, { failureText: '修改配置加载失败' }).value ?? {};
  // Starts from the settings of the original task, except the count, which begins at 1 however
  // many images that task made.
  const start = { sizeId: task.size ?? '', count: 1, modelId: task.modelId ?? '', resolutionId: task.resolution ?? '' };
  const [choices, setChoices] = useImageChoices(catalogue, start, fitChoices);
  // All images handed in start selected. Read on mount only, so the dialog must be mounted anew
  // for other images.
  const [selectedKeys, setSelectedKeys] = useState(images.map(keyOfImage));
  // Kept per image key and apart from the selection, so an image that is deselected and picked
  // again still has its boxes.
  const [regions, setRegions] = useState<Record<string, RegionBox[]>>({});
  const [requirement, setRequirement] = useState('');
  const submit = useSave([], submitModification, { success: '已提交修改任务', failure: '提交修改失败' });
  // Follows the order of images, not the order of clicks. An image without an entry in regions
  // gets an empty box list, which stands for changing the whole picture.
  const selected = images
    .filter(image => selectedKeys.includes(keyOfImage(image)))
    .map(image => ({ ...image, boxes: regions[keyOfImage(image)] ?? [] }));
  // Counts at least one image, so a price is still shown with nothing selected. Three images, a
  // count of 2 and a price of 5 give 30; with none selected it is 10. The footer hides a cost of
  // 0.
  const cost = Math.max(1, selected.length) * choices.count * pricePerImage(catalogue, choices);

  async function modify() {
    // Empty strings mean no choice here: the size falls back to the task's own, while model and
    // resolution become undefined. A blank requirement is replaced by a default prompt, which is
    // why the confirm button asks for a selection but not for text.
    const settings = {
      templateId: task.templateId,
      recordId: task.recordId,
      size: choices.sizeId || task.size,
      count: choices.count,
      modelId: choices.modelId || undefined,
      resolution: choices.resolutionId || undefined,
      userPrompt: requirement.trim() || '按原图优化',
      skipKnowledgeRetrieval: true as const,
    };
    const outcome = await submit.run({ settings, images: selected });
    // Some tasks may exist even though the submit failed, so the caller is told, and the dialog
    // stays open for another try.
    if (!outcome.ok) return onFailed();
    onCreated(outcome.value);
    onClose();
  }

  // Boxes on deselected images also count as unsaved, because regions is checked and not the
  // selection. While submitting, inert blocks the whole body, so the input cannot drift from what
  // was sent.
  return (
    <OverlayFrame
      title="修改图片"
      subtitle="可选择单张或多张图片；每张图均支持多个局部框选，未框选则按整图修改。"
      width="large"
      busy={submit.busy}
      unsaved={requirement !== '' || Object.values(regions).some(boxes => boxes.length > 0)}
      onClose={onClose}
      footer={
        <ChoiceFooter
          summary={
            <>
              <span>已选 {selected.length} 张</span>
              {cost > 0 && <span>预计消耗 {cost} 算力</span>}
            </>
          }
          confirmText={submit.busy ? '提交中…' : '开始修改'}
          canConfirm={selected.length > 0}
          busy={submit.busy}
          onConfirm={modify}
        />
      }
    >
      <Box inert={submit.busy} sx={column}>
        <ImageStrip images={images} selectedKeys={selectedKeys} onToggle={key => setSelectedKeys(toggled(selectedKeys, key, maxAdded))} />
        <MarkedImages images={selected} onBoxes={(key, boxes) => setRegions({ ...regions, [key]: boxes })} />
        <CreationSection title="修改要求">
          <PromptBox
            label="修改要求"
            placeholder="例如：把标题改成夏日新品，其他内容保持不变"
            minRows={3}
            value={requirement}
            onChange={setRequirement}
          >
            <ImageSettingChips catalogue={catalogue} choices={choices} onChange={setChoices} />
          </PromptBox>
        </CreationSection>
      </Box>
    </OverlayFrame>
  );
}

/**
 * Shows all images, faded when not selected, so that a deselected one can be picked again.
 */
function ImageStrip({ images, selectedKeys, onToggle }: { images: SourceImage[]; selectedKeys: string[]; onToggle(key: string): void }) {
  return (
    <Box sx={{ ...row, overflowX: 'auto' }}>
      {images.map((image, index) => {
        const key = keyOfImage(image);
        const chosen = selectedKeys.includes(key);
        const look = { ...mediaBox, width: 70, height: 70, borderWidth: 2, opacity: chosen ? 1 : 0.45 };
        return (
          <PickCard key={key} role="checkbox" chosen={chosen} onPick={() => onToggle(key)} sx={look}>
            <Box component="img" src={thumbnailUrl(image.url, 160)} alt={`生成图片 ${index + 1}`} sx={cropped} />
          </PickCard>
        );
      })}
    </Box>
  );
}

interface MarkedImagesProps {
  images: (SourceImage & { boxes: RegionBox[] })[];
  onBoxes(key: string, boxes: RegionBox[]): void;
}

/** The selected images, one at a time in the editor. */
function MarkedImages({ images, onBoxes }: MarkedImagesProps) {
  const [currentKey, setCurrentKey] = useState('');
  // Falls back to the first selected image when none was picked yet or the picked one has been
  // deselected. currentKey is left alone, so selecting that image again brings it back into the
  // editor.
  const current = images.find(image => keyOfImage(image) === currentKey) ?? images.at(0);
  if (!current) return null;
  // The key on RegionEditor makes React mount a new editor for each image, so no inner state
  // passes from one picture to the next. Comparing image with current by identity works because
  // current comes from the same array.
  return (
    <>
      <Box sx={{ ...row, flexWrap: 'wrap' }}>
        {images.map((image, index) => (
          <Button
            key={keyOfImage(image)}
            size="small"
            variant={image === current ? 'contained' : 'outlined'}
            onClick={() => setCurrentKey(keyOfImage(image))}
          >
            图片 {index + 1}
            {image.boxes.length > 0 && ` · ${image.boxes.length} 个框`}
          </Button>
        ))}
      </Box>
      <RegionEditor
        key={keyOfImage(current)}
        url={current.url}
        boxes={current.boxes}
        onChange={boxes => onBoxes(keyOfImage(current), boxes)}
      />
    </>
  );
}
