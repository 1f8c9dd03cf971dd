/*
 * Shows a list of image addresses as tiles and lets the user preview, remove and add to them. The
 * list belongs to the parent: this component never changes it but passes a new array to onChange.
 * Chosen files go through useFileIntake, which is given the limits and the upload steps, and the
 * stored addresses come back to be appended. A click on a tile opens the shared preview with all
 * the images, so it needs an ImagePreviewProvider above it.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { useEffect } from 'react';
import { uploadImageByCredential } from '../../api';
import { AddIcon } from '../icons';
import { cleanTokens, radii, Spinner } from '../layout';
import { useImagePreview } from './ImagePreviewProvider';
import { RemoveButton } from './RemoveButton';
import { thumbnailUrl } from './thumbnailUrl';
import { useFileIntake } from './useFileIntake';

/**
 * Bytes in a megabyte as counted here; the limit of 10 below is 10,485,760 bytes.
 */
const mb = 1024 * 1024;

/** Images that a record keeps as addresses. `prepare` may crop or resize a file before it is stored. */
export function ImageUploadField({
  label = '图片',
  value,
  onChange,
  category,
  maxFiles = 1,
  helperText = '支持 JPG、PNG、WebP，单张不超过 10MB',
  prepare = async file => file,
  upload = uploadImageByCredential,
  readOnly = false,
  disabled = false,
  required,
  error: wrong = false,
  onBusyChange,
}: {
  label?: string;
  value: string[];
  onChange(urls: string[]): void;
  category: string;
  /**
   * Limits the whole list, including the images already there. Once it is reached, the add button
   * disappears.
   */
  maxFiles?: number;
  helperText?: string;
  prepare?(file: File): Promise<File>;
  upload?(file: File, category: string): Promise<string>;
  readOnly?: boolean;
  disabled?: boolean;
  required?: boolean;
  /**
   * Only colours the helper text; a message from the intake takes the place of that text.
   */
  error?: boolean;
  onBusyChange?(busy: boolean): void;
}) {
  // A missing value counts as an empty list, and empty addresses are dropped. Positions and counts
  // below refer to this filtered list, and so does what onChange receives.
  const urls = (value ?? []).filter(Boolean);
  const { openImagePreview } = useImagePreview();
  const intake = useFileIntake<string>({
    // Preparation comes first, so the upload gets the cropped or resized file. If either step
    // rejects, the upload as a whole does.
    upload: async file => upload(await prepare(file), category),
    // New addresses go to the end and the surplus is cut off: with 2 images, a maximum of 3 and 2
    // stored files, only the first of the new ones is kept.
    onStored: stored => onChange([...urls, ...stored].slice(0, maxFiles)),
    handOver: true,
    accept: 'image/jpeg,image/png,image/webp,image/gif',
    max: maxFiles - urls.length,
    maxBytes: 10 * mb,
    texts: { type: '只能上传图片文件', size: '单张图片不能超过 10MB', failed: '图片上传失败' },
  });
  // Also runs after the first render, so the parent learns the initial state too.
  useEffect(() => onBusyChange?.(intake.busy), [intake.busy, onBusyChange]);
  // Closes the add button during an upload; the remove buttons depend on disabled alone.
  const closed = disabled || intake.busy;

  // A tile's key joins position and address, because the same address may occur twice. Thumbnails
  // are requested at 176, twice the tile's 88 pixels, to stay sharp on dense screens.
  return (
    <Box role="group" aria-label={label} aria-busy={intake.busy}>
      <Typography component="div" sx={{ fontWeight: 600 }}>
        {label}
        {required && (
          <Box component="span" aria-hidden sx={{ color: 'error.main' }}>
            {' *'}
          </Box>
        )}
      </Typography>
      {(!readOnly || intake.error) && (
        <Typography
          variant="caption"
          component="div"
          role={intake.error ? 'alert' : undefined}
          color={intake.error || wrong ? 'error' : 'textSecondary'}
          sx={{ mb: 1 }}
        >
          {intake.error ?? helperText}
        </Typography>
      )}
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1.5 }}>
        {urls.map((url, index) => (
          <Box key={`${index}:${url}`} sx={{ position: 'relative' }}>
            <ButtonBase
              onClick={() => openImagePreview({ images: urls.map(src => ({ src })), initialIndex: index })}
              sx={{
                width: 88,
                height: 88,
                overflow: 'hidden',
                border: `1px solid ${cleanTokens.color.border}`,
                borderRadius: `${radii.panel}px`,
              }}
            >
              <Box
                component="img"
                src={thumbnailUrl(url, 176)}
                alt={`${label} ${index + 1}`}
                sx={{ width: '100%', height: '100%', objectFit: 'cover' }}
              />
            </ButtonBase>
            {!readOnly && (
              <RemoveButton
                corner
                label={`删除${label} ${index + 1}`}
                disabled={disabled}
                onClick={() => onChange(urls.filter((_, at) => at !== index))}
              />
            )}
          </Box>
        ))}
        {!readOnly && urls.length < maxFiles && (
          <Button
            variant="outlined"
            color="inherit"
            disabled={closed}
            onClick={() => void intake.choose()}
            sx={{
              width: 88,
              height: 88,
              p: 0,
              flexDirection: 'column',
              gap: 0.5,
              fontWeight: 500,
              borderStyle: 'dashed',
              borderColor: cleanTokens.color.borderStrong,
              borderRadius: `${radii.panel}px`,
            }}
          >
            {intake.busy ? <Spinner placement="inline" /> : <AddIcon fontSize="small" />}
            {intake.busy ? '上传中' : urls.length ? '继续添加' : '上传图片'}
          </Button>
        )}
      </Box>
    </Box>
  );
}
