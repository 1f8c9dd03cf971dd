/*
 * Renders a dialog with one input per profile field and saves the entries as a new record. Text
 * and image inputs write into the same map of strings, keyed by field key, where an image is held
 * as the address its upload returned. Confirming checks that map for required fields, sends it
 * whole and hands the created record to the caller.
 */
import { useState } from 'react';
import { type MemberProfileField, type MemberProfileFields, type MemberProfileRecord, memberProfileApi } from '../../../api/library';
import { Button, toast, useSave } from '../../../kit';
import { ChoiceFooter, GenerationSettingDialog } from '../../../shared/media/creation';
import { ProfileFieldBlock, ProfileImage, ProfileTextInput, uploadProfileImage } from '../../../shared/memberProfile/profileFields';

interface MemberProfileFormProps {
  open: boolean;
  title: string;
  fields: MemberProfileField[];
  onClose(): void;
  onCreated(record: MemberProfileRecord): void;
}

/** Stays mounted, so it reopens with the entered values; only a save clears them. */
export function MemberProfileForm({ open, title, fields, onClose, onCreated }: MemberProfileFormProps) {
  const [values, setValues] = useState<Record<string, string>>({});
  const save = useSave([], (body: MemberProfileFields, { requestKey }) => memberProfileApi.createMemberProfileRecord(body, requestKey), {
    success: '已添加拓展信息',
    failure: '保存失败',
  });
  // Has to stay below the hooks, because React needs the same hooks to run on each render, open or
  // closed.
  if (!open) return null;
  // Merges into the latest map instead of the one from this render, so an image upload that ends
  // late does not undo text typed in the meantime.
  const setValue = (key: string, value: string) => setValues(known => ({ ...known, [key]: value }));

  async function uploadImage(key: string) {
    const url = await uploadProfileImage();
    // An empty upload result leaves the previous picture in place.
    if (url) setValue(key, url);
  }

  async function saveAndChoose() {
    // Reports the first gap in field order. Blanks count as missing, so "  " in a required field
    // stops the save, and so does an image that was removed, which is stored as ''.
    const missing = fields.find(({ key, required }) => required && !values[key]?.trim());
    if (missing) return toast.error(`请填写${missing.label}`);
    const primary = fields.find(({ listRole }) => listRole === 'primary');
    // The title is the trimmed primary entry, or '' when no field has that role or nothing was
    // entered. The profile values themselves go out untrimmed.
    const outcome = await save.run({ title: (primary && values[primary.key]?.trim()) ?? '', profileValues: values });
    // A failed save keeps the entries, so the user can try again.
    if (!outcome.ok) return;
    setValues({});
    onCreated(outcome.value.record);
  }

  return (
    <GenerationSettingDialog
      title={title}
      busy={save.busy}
      onClose={onClose}
      footer={
        <ChoiceFooter confirmText={save.busy ? '保存中…' : '保存并选择'} busy={save.busy} onCancel={onClose} onConfirm={saveAndChoose} />
      }
    >
      {fields.map(field => (
        <ProfileFieldBlock key={field.key} field={field}>
          {field.fieldType === 'image' ? (
            <ProfileImage url={values[field.key] ?? ''} size={58}>
              <Button size="small" variant="outlined" onClick={() => uploadImage(field.key)}>
                上传图片
              </Button>
              {values[field.key] && (
                <Button size="small" onClick={() => setValue(field.key, '')}>
                  移除
                </Button>
              )}
            </ProfileImage>
          ) : (
            <ProfileTextInput field={field} value={values[field.key] ?? ''} onChange={text => setValue(field.key, text)} />
          )}
        </ProfileFieldBlock>
      ))}
    </GenerationSettingDialog>
  );
}
