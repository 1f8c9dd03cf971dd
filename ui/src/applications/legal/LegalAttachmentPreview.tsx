/*
 * Shows the files of a legal record in little space, as thumbnails for pictures and as an icon for
 * other files. Both kinds open the file through the same outside link. The detail flag sets how
 * many are shown and how large.
 */
import type { LegalAttachment } from '../../../../common/api/legal';
import { Box, FileIcon, Link, oneLine, outsideLink, thumbnailUrl, uiColors } from '../../kit';
import { isPicture } from './legalFormats';

/** The files of a record: the first one in a table, the first eight in a detail, and how many more there are. */
export function LegalAttachmentPreview({ files, detail = false }: { files: LegalAttachment[]; detail?: boolean }) {
  // Files without an address are neither shown nor counted. Of ten files with one such, a detail
  // shows eight and "+1", a table one and "+8".
  const opened = files.filter(file => file.url);
  const shown = opened.slice(0, detail ? 8 : 1);
  if (opened.length === 0) return '-';
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 }}>
      {shown.map((file, index) => (
        <Attachment key={`${index} ${file.url}`} file={file} detail={detail} />
      ))}
      {opened.length > shown.length && <Box sx={{ color: uiColors.subtle }}>+{opened.length - shown.length}</Box>}
    </Box>
  );
}

function Attachment({ file, detail }: { file: LegalAttachment; detail: boolean }) {
  const link = outsideLink(file.url);
  // The thumbnail is requested at twice the shown height: 240 for 120, 88 for 44.
  if (isPicture(file))
    return (
      <Link {...link} title={file.name || '查看图片'} sx={{ display: 'flex' }}>
        <Box
          component="img"
          src={thumbnailUrl(file.url, detail ? 240 : 88)}
          alt={file.name || '附件图片'}
          sx={{ height: detail ? 120 : 44, maxWidth: 240, objectFit: 'cover', border: `1px solid ${uiColors.border}`, borderRadius: '6px' }}
        />
      </Link>
    );
  // A table shows the bare icon, so title and aria-label must carry the name.
  const name = file.name || '未命名附件';
  const card = { gap: 1, px: 1.5, minHeight: 40, maxWidth: 320, border: `1px solid ${uiColors.border}`, borderRadius: '6px' };
  return (
    <Link
      {...link}
      title={`打开附件：${name}`}
      aria-label={`打开附件：${name}`}
      underline="none"
      color="inherit"
      sx={{ display: 'flex', alignItems: 'center', ...(detail ? card : { p: 0.5 }) }}
    >
      <FileIcon sx={{ fontSize: 20, color: uiColors.subtle }} />
      {detail && <Box sx={oneLine}>{name}</Box>}
    </Link>
  );
}
