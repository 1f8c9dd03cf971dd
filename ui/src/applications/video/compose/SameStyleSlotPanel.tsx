/*
 * Lets the user replace the materials of a same-style template slot by slot, next to its looping
 * example video. The images live in `creation.values.slotImages`, keyed by slot index, and only
 * the slot being picked for is local state. Uploads go through `creation.uploads.fillSlots`, while
 * a library choice or a removal is written directly by `setSlotImage`.
 */
import { useState } from 'react';
import type { VideoGenerationTemplate } from '../../../api/creation';
import { Box, brandColor, chooseImageFiles, uiColors } from '../../../kit';
import { KnowledgeMediaPicker } from '../../../shared/libraryPicker';
import { CreationSection, contained, mediaBox, note, row } from '../../../shared/media/creation';
import { materialCard, ReferenceMaterialCard } from './ReferenceMaterialCard';
import type { VideoCreation } from './useVideoCreation';

/** The example of a same-style template beside the slots for the member's own images. */
export function SameStyleSlotPanel({ creation, template }: { creation: VideoCreation; template: VideoGenerationTemplate }) {
  const { slots = [], referenceVideoUrl, coverImageUrl, uploadLabel } = template;
  const { slotImages } = creation.values;
  // The index of the slot whose library picker is open. Slot 0 is valid, so the checks compare
  // with undefined instead of testing for truth.
  const [picked, setPicked] = useState<number>();
  // An empty string clears a slot: the key stays, but the card and the counter treat it as
  // unfilled. Confirming the picker with nothing chosen has the same effect, through the default
  // `url = ''`.
  const setSlotImage = (index: number, url: string) => creation.change({ slotImages: { ...slotImages, [index]: url } });
  // Counts over the template's slots and not over the stored keys. With two slots and `{ 0: 'a',
  // 1: '', 5: 'b' }` the counter reads 1 / 2.
  const filled = slots.filter((_label, index) => slotImages[index]).length;
  const counter = (
    <Box sx={{ fontWeight: 600, color: brandColor.main }}>
      {filled} / {slots.length}
    </Box>
  );
  return (
    <Box sx={{ display: 'flex', flexDirection: { xs: 'column', sm: 'row' }, alignItems: { sm: 'flex-start' }, gap: 2 }}>
      {referenceVideoUrl && (
        <Box sx={{ ...mediaBox, width: { xs: '100%', sm: 160 }, aspectRatio: '9 / 16' }}>
          <Box component="video" src={referenceVideoUrl} poster={coverImageUrl} muted loop autoPlay playsInline sx={contained} />
        </Box>
      )}
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <CreationSection title={uploadLabel || '替换素材'} aside={counter}>
          <Box sx={{ ...note, mt: -0.75 }}>按槽位上传对应素材，保留模板的镜头与节奏</Box>
          <Box sx={{ ...row, flexWrap: 'wrap' }}>
            {slots.map((label, index) => (
              <ReferenceMaterialCard
                key={index}
                title={`替换${label}`}
                alt={label}
                url={slotImages[index] ?? ''}
                clearLabel={`移除${label}`}
                onClear={() => setSlotImage(index, '')}
                onUpload={async () => creation.uploads.fillSlots([index], await chooseImageFiles(), '图片上传失败')}
                onLibrary={() => setPicked(index)}
              />
            ))}
          </Box>
          {slots.length === 0 && (
            <Box sx={{ ...materialCard(false), justifyContent: 'center', color: uiColors.subtle }}>该同款模板未配置替换槽位</Box>
          )}
        </CreationSection>
      </Box>
      <KnowledgeMediaPicker
        open={picked !== undefined}
        title={`选择${slots[picked ?? 0] || '素材'}`}
        maxSelections={1}
        onConfirm={([url = '']) => picked !== undefined && setSlotImage(picked, url)}
        onClose={() => setPicked(undefined)}
      />
    </Box>
  );
}
