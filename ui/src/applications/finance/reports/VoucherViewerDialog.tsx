/*
 * Shows an entry's vouchers as a grid of pictures that open in a preview, followed by rows for the
 * other files with a download link. Both parts come from one list of named files, which is split
 * by whether the URL is that of an image.
 */
import {
  Box,
  ButtonBase,
  Link,
  OverlayFrame,
  oneLine,
  outsideLink,
  panelRadius,
  Typography,
  uiColors,
  useImagePreview,
} from '../../../kit';
import { isImageVoucherUrl } from '../vouchers';
import { voucherFileName } from './ledgerRows';

/** The vouchers of one entry: its pictures, then its other files. */
export function VoucherViewerDialog({ urls, onClose }: { urls: string[]; onClose(): void }) {
  const { openImagePreview } = useImagePreview();
  // Names are given before the split, so the number passed for a file is its place among all
  // vouchers.
  const files = urls.map((src, index) => ({ src, name: voucherFileName(src, index + 1) }));
  // `filter` keeps the same objects, so the `includes` test below finds the remaining files by
  // identity, even when a URL occurs twice. The preview index counts within this array: for a PDF
  // followed by a photo, the photo is number 2 but has index 0.
  const images = files.filter(({ src }) => isImageVoucherUrl(src));
  return (
    <OverlayFrame title={`凭证（${urls.length}）`} height={460} onClose={onClose}>
      {urls.length === 0 && <Typography color="textSecondary">这笔流水没有上传凭证。</Typography>}
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(120px, 1fr))', gap: 1 }}>
        {images.map(({ src, name }, initialIndex) => (
          <ButtonBase
            key={initialIndex}
            onClick={() => openImagePreview({ images, initialIndex })}
            sx={{ overflow: 'hidden', border: `1px solid ${uiColors.border}`, borderRadius: panelRadius }}
          >
            <img src={src} alt={name} style={{ width: '100%', height: 110, objectFit: 'cover' }} />
          </ButtonBase>
        ))}
      </Box>
      {files
        .filter(file => !images.includes(file))
        .map(({ src, name }, index) => (
          <Box
            key={index}
            sx={{ display: 'flex', justifyContent: 'space-between', gap: 2, py: 1.25, borderBottom: `1px solid ${uiColors.border}` }}
          >
            <Box title={name} sx={oneLine}>
              {name}
            </Box>
            {outsideLink(src) && (
              <Link {...outsideLink(src)} download={name} sx={{ flexShrink: 0 }}>
                下载
              </Link>
            )}
          </Box>
        ))}
    </OverlayFrame>
  );
}
