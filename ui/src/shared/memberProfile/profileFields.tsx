// The inputs of a member profile's configured fields, for the library's editor and the form of image generation.
import type { ReactNode } from 'react';
import type { MemberProfileField } from '../../api/library';
import {
  Avatar,
  Box,
  chooseImageFiles,
  ImageIcon,
  NumberTextField,
  sentenceOf,
  TextField,
  toast,
  uiColors,
  uploadImageByCredential,
} from '../../kit';

export function ProfileFieldBlock({ field, children }: { field: MemberProfileField; children: ReactNode }) {
  return (
    <div>
      <Box sx={{ mb: 0.75, fontWeight: 600 }}>
        {field.label}
        {field.required && (
          <Box component="span" sx={{ ml: 0.5, color: 'error.main' }}>
            *
          </Box>
        )}
      </Box>
      {children}
    </div>
  );
}

export function ProfileTextInput({
  field,
  value,
  maxLength,
  onChange,
}: {
  field: MemberProfileField;
  value: string;
  maxLength?: number;
  onChange(text: string): void;
}) {
  const placeholder = field.placeholder || `请输入${field.label}`;
  if (field.fieldType === 'number')
    return <NumberTextField aria-label={field.label} placeholder={placeholder} value={value} onChange={onChange} />;
  return (
    <TextField
      fullWidth
      value={value}
      {...(field.multiline && { multiline: true, minRows: 3 })}
      placeholder={placeholder}
      onChange={event => onChange(event.target.value)}
      slotProps={{ htmlInput: { 'aria-label': field.label, maxLength } }}
    />
  );
}

/** The preview of an image field with its buttons beside it. */
export function ProfileImage({ url, size, children }: { url: string; size: number; children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
      <Avatar
        variant="rounded"
        src={url || undefined}
        alt=""
        sx={{ width: size, height: size, color: uiColors.subtle, backgroundColor: uiColors.canvas }}
      >
        <ImageIcon />
      </Avatar>
      {children}
    </Box>
  );
}

/** Uploads one image that the user chooses and returns its URL. Returns undefined when cancelled, or after a failure toast. */
export async function uploadProfileImage(onStart?: () => void): Promise<string | undefined> {
  const [file] = await chooseImageFiles();
  if (!file) return undefined;
  onStart?.();
  try {
    return await uploadImageByCredential(file, 'member-profile');
  } catch (error) {
    toast.error(sentenceOf(error, '上传失败'));
    return undefined;
  }
}
