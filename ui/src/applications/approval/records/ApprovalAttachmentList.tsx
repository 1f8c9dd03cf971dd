/*
 * Shows an approval's attachments as rows that are buttons. The files first get a displayable
 * name, and the images among them form the list that the preview pages through. A click goes to
 * open, which either starts a download or opens the preview at the clicked image. The download's
 * busy state disables the rows and puts a spinner on the one being fetched.
 */
import type { ApprovalAttachment } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  Box,
  ButtonBase,
  DownloadIcon,
  FileIcon,
  ImageIcon,
  oneLine,
  ownId,
  plainFileName,
  Spinner,
  saveContentAsFile,
  sentenceOf,
  toast,
  uiColors,
  useImagePreview,
  useSave,
} from '../../../kit';
import { PreviewIcon } from '../icons';
import { column, outlined, row } from '../look';
import { Caption } from '../texts';

/**
 * A file without a MIME type counts as no image and is therefore downloaded.
 */
const isImage = ({ mimeType }: ApprovalAttachment) => mimeType?.startsWith('image/');

/**
 * Tells the user about the failure, then throws it again so that the preview also learns that the
 * image didn't load.
 */
async function loadImage(attachment: ApprovalAttachment): Promise<Blob> {
  try {
    return await enterpriseApi.downloadApprovalAttachment(attachment);
  } catch (error) {
    toast.error(sentenceOf(error, '附件加载失败'));
    throw error;
  }
}

/** Images open in the preview; other files are downloaded, one at a time. */
export function ApprovalAttachmentList({ attachments }: { attachments: ApprovalAttachment[] }) {
  const { openImagePreview } = useImagePreview();
  // A name that is blank, or empty after cleaning, is replaced by the file's position in the whole
  // list: the second attachment becomes 附件-2.
  const files = attachments.map((file, index) => ({
    ...file,
    fileName: plainFileName(file.fileName?.trim() ?? '') || `附件-${index + 1}`,
  }));
  // Filtering keeps the same objects, which open relies on when it looks up an image with indexOf.
  const images = files.filter(isImage);
  const download = useSave(
    [],
    async (file: ApprovalAttachment) => saveContentAsFile(await enterpriseApi.downloadApprovalAttachment(file), file.fileName),
    { idOf: ownId, failure: '附件下载失败' },
  );

  // The start index counts images only: with a PDF followed by two pictures, the second picture
  // opens at 1. Each image comes with a load function, so building the list downloads nothing.
  function open(file: ApprovalAttachment) {
    if (!isImage(file)) return void download.run(file);
    const previews = images.map(image => ({ id: image.id, name: image.fileName, load: () => loadImage(image) }));
    openImagePreview({ images: previews, initialIndex: images.indexOf(file) });
  }

  function markerOf(file: ApprovalAttachment) {
    if (download.busyIds.has(file.id)) return { word: '下载中', icon: <Spinner placement="inline" /> };
    return isImage(file)
      ? { word: '预览', icon: <PreviewIcon fontSize="small" /> }
      : { word: '下载', icon: <DownloadIcon fontSize="small" /> };
  }

  // Sizes are rounded up to whole KB with a minimum of 1, so 0 bytes show as 1 KB and 1025 bytes
  // as 2 KB.
  return (
    <Box sx={{ ...column, gap: 1 }}>
      {files.map(file => (
        <ButtonBase
          key={file.id}
          aria-label={`${isImage(file) ? '预览' : '下载'}${file.fileName}`}
          disabled={download.busy}
          onClick={() => open(file)}
          sx={{ ...outlined, ...row, p: 1.25, font: 'inherit', textAlign: 'left', '&:hover': { backgroundColor: uiColors.canvas } }}
        >
          {isImage(file) ? <ImageIcon color="action" /> : <FileIcon color="action" />}
          <Box sx={{ flex: 1, minWidth: 0 }}>
            <Box sx={{ ...oneLine, fontWeight: 600 }}>{file.fileName}</Box>
            <Caption>{Math.max(1, Math.ceil(file.fileSize / 1024))} KB</Caption>
          </Box>
          <Box sx={{ ...row, gap: 0.5, color: 'primary.main' }}>
            {markerOf(file).icon}
            <Box sx={{ display: { xs: 'none', sm: 'block' } }}>{markerOf(file).word}</Box>
          </Box>
        </ButtonBase>
      ))}
    </Box>
  );
}
