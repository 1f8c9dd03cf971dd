/*
 * Shows the profile of an archive subject in sections and turns the same fields into a form while
 * it is edited. The parent owns both the stored profile and the form; an undefined form means
 * reading mode. Typing, the edit button and the screenshot reader all go through change, which
 * starts the form from the stored profile if there is none yet. Saving lays the form over a fresh
 * read, sends the result, hands the answer to the parent and then clears the form.
 */
import type { Dispatch, ReactNode, SetStateAction } from 'react';
import { type ArchiveProfileFields, type ArchiveSubjectProfile, archiveProfileLabels } from '../../../../common/api/archive';
import { enterpriseApi } from '../../api';
import {
  Box,
  Button,
  DateTimeTextField,
  DialogButtons,
  EditIcon,
  followEnter,
  fontSizes,
  PersonnelPanel,
  SparkIcon,
  Typography,
  toast,
  uiColors,
  useOverStored,
  useSave,
} from '../../kit';
import { archiveData, useScreenshotReading } from './archiveData';
import { knownProfileFields, profileSections, toProfileForm } from './profileForm';

export function ProfileView({
  subjectId,
  stored,
  opened,
  edited,
  canEdit,
  onEdit,
  onCancel,
  onSaved,
}: {
  subjectId: string;
  stored: ArchiveProfileFields;
  /** The stored profile when its editing began. */
  opened: ArchiveProfileFields;
  /** The form while it is being edited. */
  edited?: ArchiveProfileFields;
  canEdit: boolean;
  /**
   * Takes an updater function as well as a value, which change relies on to build on the latest
   * form.
   */
  onEdit: Dispatch<SetStateAction<ArchiveProfileFields | undefined>>;
  onCancel(): void;
  onSaved(profile: ArchiveSubjectProfile): void;
}) {
  // Builds on the newest form, not the one from this render, so a late screenshot result does not
  // undo what was typed meanwhile. With no form yet it starts from stored, so change({}) simply
  // opens editing.
  const change = (fields: Partial<ArchiveProfileFields>) => onEdit(now => ({ ...(now ?? stored), ...fields }));
  // Calls onSaved inside the save, so the parent has the new profile before submit clears the form
  // and the fields fall back to stored.
  const save = useSave(
    archiveData,
    async (form: ArchiveProfileFields) => onSaved((await enterpriseApi.updateArchiveSubjectProfile(subjectId, form)).profile),
    {
      success: '企业信息已保存',
      failure: '企业信息保存失败',
    },
  );
  // Recognised values go into the form and are not saved; if the profile was being read, this
  // opens editing. The user still has to confirm with the save button.
  const reading = useScreenshotReading('enterprise-profile-screenshots', '企业档案截图识别失败', fields => {
    change(knownProfileFields(fields));
    toast.success(`已识别并回填 ${Object.keys(fields).length} 个字段，请确认后保存`);
  });
  const { layOver, busy: merging } = useOverStored();
  // Blocks the buttons for all three activities. The fields are locked for saving and merging
  // alone, so typing can go on while a screenshot is read.
  const busy = save.busy || reading.busy || merging;

  // A name of spaces alone is refused before any request. The merge compares the profile as
  // opened, the form and the profile stored now; if it yields nothing or the save fails, the form
  // is kept.
  async function submit(form: ArchiveProfileFields) {
    if (!form.name.trim()) return toast.warning('请填写企业名称');
    const merged = await layOver(opened, form, {
      read: async () => toProfileForm((await enterpriseApi.getArchiveSubjectProfile(subjectId)).profile),
      labelOf: ([name]) => archiveProfileLabels[name as keyof ArchiveProfileFields],
    });
    if (merged && (await save.run(merged.value)).ok) onEdit(undefined);
  }

  // Each field shows the form's value if there is one, otherwise the stored value. The test is for
  // undefined, so text cleared in the form stays empty and does not bring the stored text back.
  return (
    <>
      {canEdit && (
        <Box sx={{ display: 'flex', alignItems: 'flex-start', gap: 1, mt: { lg: '-46px' }, justifySelf: 'end' }}>
          <Button variant="outlined" color="inherit" startIcon={<SparkIcon />} disabled={busy} onClick={reading.intake.choose}>
            {reading.busy ? '识别中…' : '截图识别'}
          </Button>
          {edited ? (
            <DialogButtons busy={busy} onCancel={onCancel} onConfirm={() => submit(edited)}>
              {save.busy ? '保存中…' : '保存'}
            </DialogButtons>
          ) : (
            <Button variant="outlined" startIcon={<EditIcon />} onClick={() => change({})}>
              编辑
            </Button>
          )}
        </Box>
      )}
      <Box ref={followEnter} sx={{ display: 'contents' }}>
        {profileSections.map(({ title, keys }) => (
          <ProfileSection key={title} title={title}>
            {keys.map(key => (
              <ProfileField
                key={key}
                label={archiveProfileLabels[key]}
                value={(edited ?? stored)[key]}
                editing={edited !== undefined}
                disabled={save.busy || merging}
                type={key === 'establishDate' ? 'date' : 'text'}
                multiline={key === 'businessScope'}
                onChange={text => change({ [key]: text })}
              />
            ))}
          </ProfileSection>
        ))}
      </Box>
    </>
  );
}

function ProfileSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <Typography component="h4" variant="body1" sx={{ mb: 1, fontWeight: 600 }}>
        {title}
      </Typography>
      <PersonnelPanel style={{ display: 'grid', gridTemplateColumns: { xs: '1fr', sm: '1fr 1fr' }, gap: 2 }}>{children}</PersonnelPanel>
    </section>
  );
}

/**
 * Switches between an input and plain text. A field that is locked during a save also appears as
 * text, still with the edited value, as it comes from the same prop.
 */
function ProfileField({
  editing,
  disabled,
  onChange,
  ...field
}: {
  label: string;
  value: string;
  editing: boolean;
  disabled: boolean;
  type: 'text' | 'date';
  multiline: boolean;
  onChange(text: string): void;
}) {
  // A multi-line field spans from the first grid line to the last, so it takes the full width with
  // one column or two.
  const place = { minWidth: 0, gridColumn: field.multiline ? '1 / -1' : undefined };
  if (editing && !disabled)
    return (
      <DateTimeTextField
        {...field}
        fullWidth
        size="small"
        minRows={field.multiline ? 3 : undefined}
        onChange={event => onChange(String(event.target.value))}
        sx={place}
      />
    );
  // Line breaks are kept for multi-line text alone, and long unbroken strings may wrap anywhere so
  // that they stay inside their column.
  return (
    <Box sx={{ ...place, pb: 1, borderBottom: `1px solid ${uiColors.border}` }}>
      <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{field.label}</Box>
      <Box sx={{ fontWeight: 600, overflowWrap: 'anywhere', whiteSpace: field.multiline ? 'pre-wrap' : undefined }}>
        {field.value || '未填写'}
      </Box>
    </Box>
  );
}
