/*
 * A drawer form that creates a member profile record, or edits and deletes the one passed in. Its
 * values form a map from field key to value: image fields are filled by an upload, the others by a
 * text input. On submit the values go through toProfileFields, and the presence of a record
 * decides between creating and updating. While an upload runs, its field key is held in state,
 * which marks the form as blocked and disables the image buttons.
 */
import { useState } from 'react';
import { type MemberProfileField, type MemberProfileRecord, memberProfileApi, profileValueText } from '../../../api/library';
import { Box, Button, FormDialog, findInList, useSave } from '../../../kit';
import { ProfileFieldBlock, ProfileImage, ProfileTextInput, uploadProfileImage } from '../../../shared/memberProfile/profileFields';
import { isUploadedFileUrl, maxProfileTextLength, type ProfileValues, toProfileFields, validateProfileValues } from './profileValues';

/**
 * Also passed to useRecord by MemberProfileExtension, so loading, saving and deleting all name the
 * same data.
 */
export const memberProfileData = 'member-profiles';

interface MemberProfileEditorProps {
  record?: MemberProfileRecord;
  fields: MemberProfileField[];
  addLabel: string;
  description?: string;
  onClose(): void;
}

/**
 * Reshapes the response into the object with items that is handed to findInList; absent records
 * count as an empty list.
 */
const readRecords = async () => ({ items: (await memberProfileApi.listMemberProfileRecords()).records ?? [] });

const deleteQuestion = { title: '删除拓展信息', message: '删除后无法恢复，确认删除该拓展信息？', confirmText: '删除' };

export function MemberProfileEditor({ record, fields, addLabel, description, onClose }: MemberProfileEditorProps) {
  const [uploadingKey, setUploadingKey] = useState<string>();
  // Compared with undefined rather than tested for truth, because a badly configured field can
  // have an empty key.
  const uploading = uploadingKey !== undefined;
  // For a new record the first argument is undefined. An update takes its id from the stored value
  // it is given, not from the prop.
  const save = useSave(
    memberProfileData,
    (values: ProfileValues, call) =>
      call.store(
        record && { record },
        key => memberProfileApi.createMemberProfileRecord(toProfileFields(fields, values), key),
        stored => memberProfileApi.updateMemberProfileRecord(stored.record.id, toProfileFields(fields, values)),
      ),
    { success: record ? '已保存' : '已添加', failure: '保存失败' },
  );
  // onClose is chained to the request, so a rejected deletion skips it.
  const remove = useSave(memberProfileData, (id: string) => memberProfileApi.deleteMemberProfileRecord(id).then(onClose), {
    success: '已删除',
    failure: '删除失败',
  });

  function imageField(key: string, values: ProfileValues, set: (change: ProfileValues) => void) {
    // Other text in an image field becomes '', so the buttons then offer an upload but no removal.
    const url = isUploadedFileUrl(values[key]) ? profileValueText(values[key]) : '';
    async function upload() {
      // The key is set from a callback, when uploadProfileImage calls it, not at the button press.
      // An empty result leaves the field's value unchanged.
      const uploaded = await uploadProfileImage(() => setUploadingKey(key));
      if (uploaded) set({ [key]: uploaded });
      setUploadingKey(undefined);
    }
    return (
      <ProfileImage url={url} size={64}>
        <Button variant="outlined" disabled={uploading} onClick={upload}>
          {uploadingKey === key ? '上传中…' : url ? '更换图片' : '上传图片'}
        </Button>
        {url && (
          <Button color="inherit" disabled={uploading} onClick={() => set({ [key]: '' })}>
            移除
          </Button>
        )}
      </ProfileImage>
    );
  }

  return (
    <FormDialog<ProfileValues>
      as="drawer"
      width={560}
      title={record ? '编辑拓展信息' : addLabel}
      subtitle={description}
      start={{ ...record?.profileValues }}
      stored={
        record && {
          // Looks the record up in a newly requested list, since the prop may have aged while the
          // drawer was open.
          read: async () => ({ ...(await findInList(record.id, readRecords)).profileValues }),
          labelOf: ([key]) => fields.find(field => field.key === key)?.label,
        }
      }
      blocked={uploading}
      problemsOf={values => {
        // Reports one fault at a time, under an empty key instead of the key of its field.
        const fault = validateProfileValues(fields, values);
        return fault ? [['', fault]] : [];
      }}
      leftCommands={record ? [{ label: '删除', danger: true, ask: deleteQuestion, onClick: () => remove.run(record.id) }] : []}
      onSubmit={save.run}
      onClose={onClose}
    >
      {({ values, set }) => (
        <Box sx={{ display: 'grid', gap: 2 }}>
          {fields.map((field, index) => (
            <ProfileFieldBlock key={index} field={field}>
              {field.fieldType === 'image' ? (
                imageField(field.key, values, set)
              ) : (
                <ProfileTextInput
                  field={field}
                  maxLength={maxProfileTextLength}
                  value={profileValueText(values[field.key])}
                  onChange={text => set({ [field.key]: text })}
                />
              )}
            </ProfileFieldBlock>
          ))}
        </Box>
      )}
    </FormDialog>
  );
}
