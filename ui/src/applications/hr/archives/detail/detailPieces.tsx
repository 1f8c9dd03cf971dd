/*
 * Supplies the building blocks from which the archive detail tabs are put together: a titled
 * section, a label and value table, a muted line for empty lists, and a grid of attachment tiles.
 * The table and the grid share one responsive column layout. The grid sorts each attachment by its
 * link and type: an image with a usable link opens in the preview, while other rows become links,
 * or disabled tiles when no link can be made.
 */
import type { ReactNode } from 'react';
import type { HrEmployeeArchiveAttachment } from '../../../../../../common/api/hr';
import {
  Box,
  ButtonBase,
  brandColor,
  cleanTokens,
  Divider,
  FileIcon,
  OpenInNewIcon,
  outsideLink,
  Paper,
  panelRadius,
  radii,
  Typography,
  uiColors,
  useImagePreview,
  ZoomInIcon,
} from '../../../../kit';
import { attachmentLabels } from '../model/archiveFields';
import { attachmentPreview } from '../model/archiveTexts';

/**
 * The title is both the visible heading and the accessible name of the section. `minmax(0, 1fr)`
 * lets the content column shrink below its natural width, so long values wrap instead of widening
 * the drawer.
 */
export function ArchiveDetailSection({ title, icon, children }: { title: string; icon: ReactNode; children: ReactNode }) {
  return (
    <Paper variant="outlined" component="section" aria-label={title}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, px: 2, py: 1.25 }}>
        <Box
          sx={{
            display: 'flex',
            p: '5px',
            borderRadius: `${radii.control}px`,
            color: brandColor.main,
            backgroundColor: cleanTokens.color.brandSoft,
            '& svg': { fontSize: 18 },
          }}
        >
          {icon}
        </Box>
        <Typography component="h3" sx={{ fontWeight: 700, overflowWrap: 'anywhere' }}>
          {title}
        </Typography>
      </Box>
      <Divider />
      <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.5, p: 2 }}>{children}</Box>
    </Paper>
  );
}

/** A row that is `false` is left out. */
type DetailRow = [label: string, value: ReactNode, width?: 'full'] | false;

const twoColumns = { display: 'grid', gridTemplateColumns: { xs: 'minmax(0, 1fr)', sm: 'repeat(2, minmax(0, 1fr))' } };

/** Labels beside their values; an empty value is a dash. */
export function ArchiveDetailRows({ rows, bordered = false }: { rows: DetailRow[]; bordered?: boolean }) {
  // Without a border this is `false`, and spreading `false` adds no styles.
  const frame = bordered && { p: 1.5, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius };
  // Labels serve as React keys, so they must be unique within one table. Any falsy value, such as
  // the `false` a caller gets from a failed `&&`, is shown as a dash; it is the whole row that
  // must be `false` to disappear.
  return (
    <Box component="dl" sx={{ ...twoColumns, columnGap: 3, rowGap: 1.25, m: 0, ...frame }}>
      {rows
        .filter(row => row !== false)
        .map(([label, value, width]) => (
          <Box
            key={label}
            sx={{
              display: 'grid',
              gridTemplateColumns: { xs: '104px minmax(0, 1fr)', sm: '112px minmax(0, 1fr)' },
              gridColumn: width && '1 / -1',
            }}
          >
            <Typography component="dt" sx={{ color: uiColors.subtle }}>
              {label}
            </Typography>
            <Typography component="dd" sx={{ fontWeight: 600, overflowWrap: 'anywhere', whiteSpace: 'pre-wrap' }}>
              {value || '—'}
            </Typography>
          </Box>
        ))}
    </Box>
  );
}

export const EmptyLine = ({ children }: { children: string }) => <Typography sx={{ color: uiColors.subtle }}>{children}</Typography>;

/**
 * A MIME type, when present, decides alone, and the extension is a fallback. Without one,
 * "scan.PNG?v=2" is an image, as case is ignored and a query may follow, but "scan.png.pdf" is
 * not. With "application/pdf" even a ".png" address is no image.
 */
const isImage = ({ mimeType, fileUrl }: HrEmployeeArchiveAttachment) =>
  mimeType ? mimeType.startsWith('image/') : /\.(png|jpe?g|gif|webp|bmp)(\?|$)/i.test(fileUrl);

const tile = {
  justifyContent: 'flex-start',
  gap: 1.5,
  p: 1,
  textAlign: 'left',
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  '&:hover, &.Mui-focusVisible': { borderColor: brandColor.main },
};
const thumbnail = { width: 92, height: 60, flexShrink: 0, borderRadius: `${radii.control}px`, backgroundColor: uiColors.canvas };

export function ArchiveAttachmentGrid({ rows, emptyText = '暂无附件' }: { rows: HrEmployeeArchiveAttachment[]; emptyText?: string }) {
  const { openImagePreview } = useImagePreview();
  if (rows.length === 0) return <EmptyLine>{emptyText}</EmptyLine>;
  // Collected before rendering because each preview receives the full list of images along with
  // the clicked row.
  const images = rows.filter(row => outsideLink(row.fileUrl) && isImage(row));
  return (
    <Box sx={{ ...twoColumns, gap: 1.5 }}>
      {rows.map((row, index) => {
        const name = attachmentLabels[row.category] ?? '附件资料';
        const link = outsideLink(row.fileUrl);
        // `includes` compares by reference, which works because `filter` keeps the same row
        // objects. Copying rows in between would turn the images into plain file tiles.
        if (images.includes(row))
          return (
            <ButtonBase
              key={index}
              aria-label={`查看${name}`}
              sx={tile}
              onClick={() => openImagePreview(attachmentPreview(images, row, name))}
            >
              <Box component="img" src={row.fileUrl} alt="" loading="lazy" sx={{ ...thumbnail, objectFit: 'cover' }} />
              <TileText name={name} hint="点击预览" mark={<ZoomInIcon fontSize="inherit" />} />
            </ButtonBase>
          );
        // Images whose address gives no link also end up here, disabled and with the hint that the
        // address is unavailable.
        return (
          <ButtonBase key={index} component="a" {...link} disabled={!link} aria-label={`查看${name}`} sx={tile}>
            <Box component="span" sx={{ ...thumbnail, display: 'grid', placeItems: 'center', color: uiColors.subtle }}>
              <FileIcon />
            </Box>
            <TileText name={name} hint={link ? '点击打开附件' : '附件地址不可用'} mark={link && <OpenInNewIcon fontSize="inherit" />} />
          </ButtonBase>
        );
      })}
    </Box>
  );
}

/**
 * Built from inline elements because it sits inside a button or an anchor. `mark` may be empty,
 * which leaves the hint on its own.
 */
function TileText({ name, hint, mark }: { name: string; hint: string; mark: ReactNode }) {
  return (
    <span>
      <Typography component="span" sx={{ fontWeight: 600 }}>
        {name}
      </Typography>
      <Typography variant="caption" color="textSecondary" sx={{ display: 'flex', alignItems: 'center', gap: 0.5 }}>
        {mark}
        {hint}
      </Typography>
    </span>
  );
}
