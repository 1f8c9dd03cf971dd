/*
 * Supplies the upload fields of the legal forms, one for a single file and one for a list. They
 * only choose files and display the result: uploading, storing and error texts belong to the
 * caller, which passes uploading and error in and receives picked files through callbacks. Both
 * are built on UploadField for the label, hint and error, and on UploadButton for the trigger.
 */
import type { ReactNode } from 'react';
import type { LegalAttachment } from '../../../../common/api/legal';
import { Box, Button, chooseFiles, FileIcon, FileTiles, fontSizes, oneLine, RemoveButton, UploadIcon, uiColors } from '../../kit';

/**
 * Used for the hint and for disabling the button here, and by the property form to check a batch
 * before uploading it, so all three change together.
 */
export const maxAttachments = 20;

/**
 * The upload state that the caller owns and both fields display.
 */
interface UploadFieldProps {
  uploading: boolean;
  error?: string;
}

/** A single-file field: the file with a remove button, or the upload button when there is none. */
export function LegalFileField({
  label,
  required,
  fileName,
  uploading,
  error,
  accept,
  onFile,
  onClear,
}: UploadFieldProps & {
  label: string;
  required?: boolean;
  fileName?: string;
  accept?: string;
  onFile(file: File): void;
  onClear(): void;
}) {
  // An empty choice leaves file undefined, and the current value then stays as it is.
  const choose = async () => {
    const [file] = await chooseFiles({ accept });
    if (file) onFile(file);
  };
  // The upload button appears only while there is no file name, so replacing a file means removing
  // the old one first. Removal is disabled during an upload.
  return (
    <UploadField label={label} required={required} error={error} busy={uploading}>
      {fileName ? (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0, minHeight: 32 }}>
          <FileIcon sx={{ fontSize: 18, color: uiColors.subtle }} />
          <Box title={fileName} sx={oneLine}>
            {fileName}
          </Box>
          <RemoveButton label={`移除${label}`} disabled={uploading} onClick={onClear} />
        </Box>
      ) : (
        <UploadButton uploading={uploading} text="上传文件" onClick={choose} />
      )}
    </UploadField>
  );
}

/** The files of a record, any number up to the limit. */
export function LegalAttachmentsField({
  files,
  uploading,
  error,
  onFiles,
  onRemove,
}: UploadFieldProps & { files: LegalAttachment[]; onFiles(files: File[]): void; onRemove(index: number): void }) {
  // The button is disabled from 20 files on, but that does not limit one selection: with 18 files
  // present a user can still pick 5. The caller has to check the sum in onFiles. While uploading,
  // the list is inert, so no file can be removed in the middle of a batch. The mapping keeps the
  // order, so an index given to onRemove fits files as well.
  return (
    <UploadField label="附件" hint={`支持 PDF、Word、Excel 和图片等常用文件，最多 ${maxAttachments} 个`} error={error} busy={uploading}>
      <UploadButton
        uploading={uploading}
        disabled={files.length >= maxAttachments}
        text="添加附件"
        onClick={async () => onFiles(await chooseFiles({ multiple: true }))}
      />
      {files.length > 0 && (
        <Box inert={uploading} sx={{ mt: 1, maxHeight: 168, overflowY: 'auto' }}>
          <FileTiles
            look="rows"
            files={files.map(({ name, url, isImage }) => ({ name: name || '未命名附件', url, isImage }))}
            removeText="移除附件："
            onRemove={onRemove}
          />
        </Box>
      )}
    </UploadField>
  );
}

function UploadField({
  label,
  required,
  hint,
  error,
  busy,
  children,
}: {
  label: string;
  required?: boolean;
  hint?: string;
  error?: string;
  busy: boolean;
  children: ReactNode;
}) {
  // The group role and label tie the caption to the controls for screen readers, and aria-busy
  // tells them of a running upload. The error has the alert role so that it is announced when it
  // appears.
  return (
    <Box role="group" aria-label={label} aria-busy={busy} className="lc-next-upload">
      <Box sx={{ mb: 0.5, fontSize: fontSizes.caption, color: uiColors.muted }}>
        {label}
        {required && ' *'}
        {hint && (
          <Box component="span" sx={{ ml: 1, color: uiColors.subtle }}>
            {hint}
          </Box>
        )}
      </Box>
      {children}
      {error && (
        <Box role="alert" sx={{ mt: 0.5, fontSize: fontSizes.caption, color: 'error.main', overflowWrap: 'anywhere' }}>
          {error}
        </Box>
      )}
    </Box>
  );
}

/**
 * Disabled during an upload whatever the caller passes, so a second one cannot be started from the
 * same button.
 */
function UploadButton({ uploading, disabled, text, onClick }: { uploading: boolean; disabled?: boolean; text: string; onClick(): void }) {
  return (
    <Button variant="outlined" color="inherit" startIcon={<UploadIcon />} disabled={uploading || disabled} onClick={onClick}>
      {uploading ? '上传中…' : text}
    </Button>
  );
}
