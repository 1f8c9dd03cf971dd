/*
 * Uploads images for one attachment group and shows them as tiles that can be previewed, replaced
 * or deleted. `ArchiveImageField` connects a group of the form's payload to the general
 * `EmployeeArchiveImageUpload`, which takes its photos as props and hands back a complete new list
 * on each change. Picking and uploading are in `useBatchUpload`, which also reports when it is
 * busy so that the form can lock itself. With a parse state a line below the image tells how the
 * AI reading went and offers a retry.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { HrArchiveFile } from '../../../../../../common/api/hr';
import {
  AddIcon,
  Box,
  Button,
  ButtonBase,
  brandColor,
  CameraIcon,
  chooseImageFiles,
  cleanTokens,
  DeleteIcon,
  fontSizes,
  IconButton,
  panelRadius,
  Spinner,
  sentenceOf,
  Typography,
  toast,
  UploadIcon,
  uiColors,
  useImagePreview,
  useLatest,
} from '../../../../kit';
import { archivePhotosCategory, attachmentLabels } from '../model/archiveFields';
import { type AttachmentGroup, listArchiveAttachments } from '../model/archivePayload';
import { attachmentPreview } from '../model/archiveTexts';
import { isImageFile, uploadArchiveImage } from '../uploadArchiveImage';
import type { ArchiveForm, ArchiveParseState, DocumentSlot } from './useArchiveForm';

/**
 * The photos are controlled from outside: the component keeps no copy and shows what it is given.
 */
interface UploadProps {
  label: string;
  /**
   * `sortOrder` follows the place in this list and is rewritten on each change made here.
   */
  photos: HrArchiveFile[];
  uploadCategory: string;
  /**
   * Decides whether new images are added to the present ones or take their place.
   */
  multiple?: boolean;
  compact?: boolean;
  disabled?: boolean;
  parseState?: ArchiveParseState;
  /**
   * Without it a failed reading shows its message but no retry button.
   */
  onRetry?(): void;
  onBusyChange?(busy: boolean): void;
  /** Receives the whole new list. */
  onChange(photos: HrArchiveFile[]): void;
}

/** The image slot of one attachment group of the form. With `document` the AI reads what is uploaded. */
export function ArchiveImageField({
  form,
  group,
  document,
  ...look
}: { form: ArchiveForm; group: AttachmentGroup; document?: DocumentSlot } & Pick<UploadProps, 'multiple' | 'compact'>) {
  // The busy key is made of the owner type and the owner's id, or the category if there is no id.
  // Slots such as `medical_report` and `other` thus report separately, and one finishing doesn't
  // end the other's busy state. `document` is spread last, so what it brings wins over the same
  // props above.
  return (
    <EmployeeArchiveImageUpload
      {...look}
      label={attachmentLabels[group.category]}
      photos={listArchiveAttachments(form.payload, group)}
      uploadCategory={archivePhotosCategory}
      disabled={form.busy}
      onBusyChange={busy => form.onUploadBusyChange(`${group.ownerType}-${group.ownerId ?? group.category}`, busy)}
      onChange={photos => form.dispatch({ type: 'attachments-replace', ...group, photos })}
      {...document}
    />
  );
}

/**
 * Copies the photos and counts them from 0, which closes gaps: after deleting the middle one of 0,
 * 1, 2 the rest is 0, 1.
 */
const numbered = (photos: HrArchiveFile[]) => photos.map((photo, sortOrder) => ({ ...photo, sortOrder }));

/** Uploads one batch at a time. A batch in which one file fails changes nothing. */
function useBatchUpload(props: UploadProps) {
  const [uploading, setUploading] = useState(false);
  // `choose` waits for the file picker and the uploads, and the props may change meanwhile.
  // Reading through the ref gives the values of the latest render instead of those at the click.
  const latest = useLatest(props);
  // If the slot is unmounted during an upload, this takes back its busy report, so the form isn't
  // locked by a slot that has gone.
  useEffect(() => () => latest.current.onBusyChange?.(false), [latest]);

  function report(busy: boolean) {
    setUploading(busy);
    latest.current.onBusyChange?.(busy);
  }

  // Picks, checks and uploads in that order and calls `onChange` once at the end. The files are
  // checked before `report(true)`, so an early return can't leave the slot busy.
  async function choose() {
    const files = await chooseImageFiles(props.multiple);
    const { label, photos, multiple, uploadCategory, disabled } = latest.current;
    // No files means that nothing was picked. `disabled` is tested again because the form may have
    // become busy while the picker was open.
    if (files.length === 0 || disabled) return;
    // One file that isn't an image turns down the whole selection before anything is uploaded.
    if (!files.every(isImageFile)) return toast.warning('仅支持图片上传');
    report(true);
    try {
      // A copy of the present photos for a multiple slot, an empty list for a single one, whose
      // old image is thereby replaced.
      const next = multiple ? [...photos] : [];
      // One upload after the other keeps the order of selection. Two photos plus three files end
      // as five, numbered 0 to 4. If the second file fails, the loop is left by the exception and
      // `onChange` isn't reached, so the first file doesn't appear either.
      for (const file of multiple ? files : files.slice(0, 1)) next.push(await uploadArchiveImage(file, uploadCategory, label));
      latest.current.onChange(numbered(next));
    } catch (error) {
      toast.error(sentenceOf(error, '图片上传失败'));
    }
    // Reached after success and after failure alike, since the `catch` doesn't rethrow.
    report(false);
  }
  return { uploading, choose };
}

/**
 * Fills its parent, so the size is set by whoever places the tile. The empty slot of a group
 * without photos overrides the height with a fixed one.
 */
const slot = { width: '100%', height: '100%', borderRadius: panelRadius, overflow: 'hidden', fontFamily: 'inherit' };
const emptySlot = {
  ...slot,
  flexDirection: 'column',
  gap: 0.5,
  fontSize: fontSizes.body,
  color: uiColors.muted,
  border: `1px dashed ${cleanTokens.color.borderStrong}`,
  backgroundColor: uiColors.surface,
  '&:hover, &.Mui-focusVisible': { borderColor: brandColor.main, color: brandColor.main },
  '&:disabled': { opacity: 0.6 },
};

export function EmployeeArchiveImageUpload(props: UploadProps) {
  const { label, photos, multiple = false, compact = false, parseState, onRetry, onChange } = props;
  const { uploading, choose } = useBatchUpload(props);
  const { openImagePreview } = useImagePreview();
  // Blocks choosing, replacing and deleting during an upload. A deletion in that time would be
  // undone, because the batch builds on the list as it was when it started. Preview stays
  // available.
  const locked = props.disabled || uploading;
  const height = compact ? 188 : 168;

  // The replace button exists for a single image; a multiple slot has its add tile instead. A
  // photo with a blank address doesn't open the preview.
  const tileOf = (photo: HrArchiveFile, index: number) => (
    <PhotoTile
      key={index}
      name={`${label}${index + 1}`}
      photo={photo}
      onOpen={() => photo.fileUrl.trim() && openImagePreview(attachmentPreview(photos, photo, label))}
    >
      {!multiple && <CornerButton title="更换照片" name={`更换${label}`} icon={<CameraIcon />} disabled={locked} onClick={choose} />}
      <CornerButton
        title="删除照片"
        name={`删除${label}${index + 1}`}
        icon={<DeleteIcon />}
        disabled={locked}
        onClick={() => onChange(numbered(photos.toSpliced(index, 1)))}
      />
    </PhotoTile>
  );

  // Three layouts: a large upload button without photos, a grid with an add tile for a multiple
  // slot, and one tile for a single slot. The last shows the first photo, even if the list holds
  // more.
  return (
    <Box
      role="group"
      aria-label={label}
      data-employee-archive-image-upload={label}
      data-upload-layout={multiple ? 'multiple' : 'single'}
      data-upload-density={compact ? 'compact' : 'regular'}
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', alignContent: 'start', gap: 0.75 }}
    >
      <Box data-employee-archive-upload-heading="" sx={{ display: 'flex', alignItems: 'center', gap: 1, fontSize: fontSizes.caption }}>
        <strong>{label}</strong>
        {!compact && photos.length === 0 && <Box sx={{ color: uiColors.subtle }}>{multiple ? '可选择多张图片' : '请选择一张清晰图片'}</Box>}
        {uploading && <Working>上传中</Working>}
      </Box>
      {photos.length === 0 ? (
        <ButtonBase data-employee-archive-upload-slot="" disabled={locked} onClick={choose} sx={{ ...emptySlot, height }}>
          <UploadIcon />
          {`${compact ? '' : '点击'}${multiple ? '选择多张图片' : '选择图片'}`}
          {!compact && <Typography variant="caption">支持 JPG、PNG 等图片格式</Typography>}
        </ButtonBase>
      ) : multiple ? (
        <Box
          data-compact-multiple-thumbnails=""
          sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(112px, 1fr))', gap: 1, '& > *': { aspectRatio: '4 / 3' } }}
        >
          {photos.map(tileOf)}
          <ButtonBase
            data-employee-archive-upload-slot=""
            data-employee-archive-upload-add-slot=""
            disabled={locked}
            onClick={choose}
            sx={emptySlot}
          >
            <AddIcon />
            继续添加
          </ButtonBase>
        </Box>
      ) : (
        <Box data-employee-archive-upload-slot="" sx={{ height }}>
          {tileOf(photos[0], 0)}
        </Box>
      )}
      {parseState && <ParseLine state={parseState} disabled={locked} onRetry={onRetry} />}
    </Box>
  );
}

/**
 * The corner buttons are siblings of the preview button, because a button may not contain another
 * one. They come later in the markup and so lie on top of it.
 */
function PhotoTile({ name, photo, onOpen, children }: { name: string; photo: HrArchiveFile; onOpen(): void; children: ReactNode }) {
  return (
    <Box sx={{ ...slot, position: 'relative', border: `1px solid ${uiColors.border}`, backgroundColor: uiColors.canvas }}>
      <ButtonBase
        aria-label={`查看${name}`}
        onClick={onOpen}
        sx={{ ...slot, position: 'absolute', inset: 0, '&:hover > span, &.Mui-focusVisible > span': { opacity: 1 } }}
      >
        <Box component="img" src={photo.fileUrl || undefined} alt="" sx={{ width: '100%', height: '100%', objectFit: 'contain' }} />
        <Typography
          variant="caption"
          sx={{ position: 'absolute', inset: 'auto 0 0', opacity: 0, color: uiColors.surface, backgroundColor: 'rgba(15, 23, 42, 0.55)' }}
        >
          点击预览
        </Typography>
      </ButtonBase>
      <Box sx={{ position: 'absolute', top: 6, right: 6, display: 'flex', gap: 0.5 }}>{children}</Box>
    </Box>
  );
}

/**
 * `name` is taken out of the props to become the accessible label; left in, it would end up as the
 * button's `name` attribute. The title, the handler and the disabled state are passed through.
 */
function CornerButton({ name, icon, ...button }: { title: string; name: string; icon: ReactNode; disabled: boolean; onClick(): void }) {
  return (
    <IconButton
      {...button}
      size="small"
      aria-label={name}
      sx={{ border: `1px solid ${uiColors.border}`, '&, &:hover': { backgroundColor: uiColors.surface }, '& svg': { fontSize: 16 } }}
    >
      {icon}
    </IconButton>
  );
}

/**
 * `role="status"` lets screen readers announce the text; the spinner beside it is hidden from
 * them.
 */
const Working = ({ children }: { children: string }) => (
  <Typography role="status" variant="caption" color="textSecondary" sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
    <Spinner placement="inline" aria-hidden />
    {children}
  </Typography>
);

/**
 * Any state other than `parsing` and `success` is treated as a failure, with a general message if
 * the state brings none.
 */
function ParseLine({ state, disabled, onRetry }: { state: ArchiveParseState; disabled: boolean; onRetry?(): void }) {
  if (state.status === 'parsing') return <Working>AI 解析中…</Working>;
  if (state.status === 'success')
    return (
      <Typography role="status" variant="caption" color="success">
        解析成功，已回填资料
      </Typography>
    );
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1 }}>
      <Typography role="alert" variant="caption" color="error">
        {state.message || '解析失败，请重试'}
      </Typography>
      {onRetry && (
        <Button disabled={disabled} onClick={onRetry} sx={{ flexShrink: 0 }}>
          重新解析
        </Button>
      )}
    </Box>
  );
}
