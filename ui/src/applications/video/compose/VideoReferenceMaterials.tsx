/*
 * Lets the user fill the reference fields of a creation, by upload or from the library. The chosen
 * reference mode decides which cards are shown: first and last frame, or a reference video and a
 * strip of images as far as the model supports them. Uploads go through creation.uploads, which
 * writes the resulting addresses into the values itself, while library picks and removals go
 * through change. One picker serves all the cards, and the state that opens it also says which
 * field the confirmed addresses belong to.
 */
import { useState } from 'react';
import { Box, chooseFiles, chooseImageFiles, ImageIcon, Spinner, ToggleButton, ToggleButtonGroup, thumbnailUrl } from '../../../kit';
import { KnowledgeMediaPicker } from '../../../shared/libraryPicker';
import { CreationSection, captionBand, contained, row } from '../../../shared/media/creation';
import { MaterialSources, MaterialThumbnail, materialCard, ReferenceMaterialCard } from './ReferenceMaterialCard';
import type { FrameField } from './useReferenceUploads';
import type { VideoCreation } from './useVideoCreation';
import { referenceImageLimit } from './videoCreation';

type PickedField = FrameField | 'referenceImages' | 'referenceVideoUrl';

export function VideoReferenceMaterials({ creation, onPreviewVideo }: { creation: VideoCreation; onPreviewVideo(url: string): void }) {
  const { values, change, uploads } = creation;
  const { model } = creation.output;
  // Undefined keeps the library picker closed. A field name opens it and later tells onConfirm
  // where to write: the whole list for referenceImages, the first address or an empty string for
  // the other fields.
  const [picked, setPicked] = useState<PickedField>();
  const showsFrames = values.referenceMode === 'frames';

  // Builds the props of a card that holds a single address. The field name is at once the key into
  // the values, the upload target and the picker's destination, so these names have to stay the
  // same in all three places.
  const cardOf = (field: FrameField | 'referenceVideoUrl') => ({
    url: values[field],
    uploading: uploads.isUploading(field),
    onLibrary: () => setPicked(field),
    onClear: () => change({ [field]: '' }),
    async onUpload() {
      // Without a chosen file the destructured value is undefined, and the field keeps what it
      // held.
      const [file] = await (field === 'referenceVideoUrl' ? chooseFiles({ accept: 'video/*' }) : chooseImageFiles());
      if (file) await (field === 'referenceVideoUrl' ? uploads.uploadVideo(file) : uploads.uploadFrame(field, file));
    },
  });

  // An exclusive toggle group reports null when its active button is clicked again; the check on
  // mode ignores that, so one mode stays selected. Switching keeps the materials of the other mode
  // in the values, and materialsOf leaves them out of the request.
  const modeSwitch = model?.supportsFirstLastFrame && (
    <ToggleButtonGroup
      exclusive
      size="small"
      value={values.referenceMode}
      onChange={(_event, mode) => mode && change({ referenceMode: mode })}
    >
      <ToggleButton value="reference">参考图/视频</ToggleButton>
      <ToggleButton value="frames">首尾帧</ToggleButton>
    </ToggleButtonGroup>
  );

  return (
    <CreationSection title={showsFrames ? '首尾帧素材' : '参考素材'} aside={modeSwitch}>
      <Box sx={{ ...row, flexWrap: 'wrap' }}>
        {showsFrames ? (
          <>
            <ReferenceMaterialCard title="首帧" {...cardOf('firstFrameUrl')} />
            <ReferenceMaterialCard title="尾帧" {...cardOf('lastFrameUrl')} />
          </>
        ) : (
          <>
            {model?.supportsReferenceVideo && (
              <ReferenceMaterialCard title="参考视频" {...cardOf('referenceVideoUrl')} onPreviewVideo={onPreviewVideo} />
            )}
            {model?.supportsReferenceImages !== false && (
              <ReferenceImageStrip creation={creation} onLibrary={() => setPicked('referenceImages')} />
            )}
          </>
        )}
      </Box>
      <KnowledgeMediaPicker
        open={picked !== undefined}
        maxSelections={1}
        {...(picked === 'referenceImages' && { selectedUrls: values.referenceImages, maxSelections: referenceImageLimit(model) })}
        {...(picked === 'referenceVideoUrl' && { title: '从资料库选择参考视频', mediaType: 'video' })}
        onConfirm={urls => picked && change({ [picked]: picked === 'referenceImages' ? urls : (urls[0] ?? '') })}
        onClose={() => setPicked(undefined)}
      />
    </CreationSection>
  );
}

function ReferenceImageStrip({ creation: { values, output, uploads, change }, onLibrary }: { creation: VideoCreation; onLibrary(): void }) {
  const urls = values.referenceImages;
  const uploading = uploads.isUploading('referenceImages');
  // Grows by 104 pixels an image: two images give 494. From five images on (286 + 520 = 806) the
  // width stays at 760 and the strip scrolls sideways.
  const width = Math.min(760, 286 + 104 * urls.length);
  return (
    <Box role="group" aria-label="参考图" sx={{ ...materialCard(urls.length > 0), width, maxWidth: '100%', overflowX: 'auto' }}>
      {urls.map((url, index) => {
        const name = `参考图 ${index + 1}`;
        // Removal goes by address, and the names follow the new positions: once the first image is
        // gone, the former second one is called 参考图 1.
        const remove = { label: `移除${name}`, onClick: () => change({ referenceImages: urls.filter(other => other !== url) }) };
        return (
          <MaterialThumbnail key={url} width={96} remove={remove}>
            <Box component="img" src={thumbnailUrl(url, 240)} alt={name} sx={contained} />
            <Box sx={captionBand}>{name}</Box>
          </MaterialThumbnail>
        );
      })}
      <MaterialThumbnail>{uploading ? <Spinner /> : <ImageIcon />}</MaterialThumbnail>
      <MaterialSources
        title="添加参考图"
        count={urls.length}
        max={referenceImageLimit(output.model)}
        uploading={uploading}
        onUpload={async () => uploads.addReferenceImages(await chooseImageFiles(true))}
        onLibrary={onLibrary}
      />
    </Box>
  );
}
