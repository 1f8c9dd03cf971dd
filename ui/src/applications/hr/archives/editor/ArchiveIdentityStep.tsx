/*
 * Renders the identity step of the archive editor: personal details with an avatar, then the
 * identity document with its validity and images. Field definitions are picked by key and drawn by
 * a shared grid, which gets the form and the name of the payload group it edits. The avatar and
 * the long-term switch sit outside that grid and dispatch the same kind of field action
 * themselves, so all these values end up in one form payload.
 */
import { Box, FormControlLabel, Switch, Typography } from '../../../../kit';
import { HR_ARCHIVE_BASE_FIELDS, HR_ARCHIVE_DOCUMENT_FIELDS, pickArchiveFields } from '../model/archiveFields';
import { archiveGroup } from '../model/archivePayload';
import { yesNoText } from '../model/archiveTexts';
import { ArchiveImageField, EmployeeArchiveImageUpload } from './EmployeeArchiveImageUpload';
import { ArchiveFormSection, ArchiveGroupFields, equalColumns } from './formPieces';
import type { ArchiveForm } from './useArchiveForm';

/**
 * Splits the base fields into titled groups. The keys must match those in the base field
 * definitions, and a base field listed in no group is not offered in this step. Without
 * `wideColumns` a group passes undefined and leaves the column count to the grid.
 */
const clusters = [
  { title: '身份信息', keys: ['realName', 'gender', 'birthDate', 'nationality', 'ethnicity', 'politicalStatus'] },
  { title: '联系与通讯', keys: ['mobile', 'email', 'contactAddress'] },
  { title: '户籍与家庭', keys: ['maritalStatus', 'householdType', 'nativePlace', 'householdAddress'], wideColumns: 4 },
];

export function ArchiveIdentityStep({ form }: { form: ArchiveForm }) {
  // The payload holds the avatar as a plain address, whereas the upload control works with a list
  // of photos. An empty address becomes an empty list, and a removed photo is written back as an
  // empty string.
  const { avatarUrl } = form.payload.base;
  // Upload progress is reported under the name "avatar", so the form can tell it from other
  // uploads. The long-term switch is on only when the stored value reads as "是", the same test the
  // detail view uses, and it writes a boolean back. `as const` keeps the two sides as literal
  // types rather than plain strings.
  return (
    <Box data-employee-archive-identity-workspace="" sx={{ display: 'grid', gridTemplateColumns: equalColumns(1), gap: 2 }}>
      <ArchiveFormSection shaded title="个人资料" description="按身份、联系方式和户籍信息分组填写">
        <Box sx={{ display: 'grid', gap: 3, gridTemplateColumns: { xs: equalColumns(1), md: 'minmax(0, 1fr) 208px' } }}>
          <Box data-employee-archive-identity-fields="" sx={{ display: 'grid', gap: 2 }}>
            {clusters.map(({ title, keys, wideColumns }) => (
              <div key={title} data-employee-archive-identity-field-cluster="">
                <Typography component="h3" variant="caption" color="textSecondary" sx={{ mb: 1.5, fontWeight: 600 }}>
                  {title}
                </Typography>
                <ArchiveGroupFields
                  form={form}
                  group="base"
                  fields={pickArchiveFields(HR_ARCHIVE_BASE_FIELDS, keys)}
                  wideColumns={wideColumns}
                />
              </div>
            ))}
          </Box>
          <Box data-employee-archive-identity-avatar="" sx={{ '& [data-employee-archive-upload-slot]': { minHeight: { lg: 208 } } }}>
            <EmployeeArchiveImageUpload
              compact
              label="员工头像"
              uploadCategory="employee-archive-avatar"
              photos={avatarUrl ? [{ fileName: '员工头像', fileUrl: avatarUrl }] : []}
              disabled={form.busy}
              onBusyChange={busy => form.onUploadBusyChange('avatar', busy)}
              onChange={([photo]) => form.dispatch({ type: 'field', group: 'base', key: 'avatarUrl', value: photo?.fileUrl ?? '' })}
            />
          </Box>
        </Box>
      </ArchiveFormSection>
      <ArchiveFormSection
        shaded
        title="证件与有效期"
        description="集中维护证件号码、有效期和证件影像"
        actions={
          <FormControlLabel
            label="长期有效"
            sx={{ mr: 0 }}
            control={
              <Switch
                checked={yesNoText(form.payload.document.isLongTermValid) === '是'}
                onChange={(_, value) => form.dispatch({ type: 'field', group: 'document', key: 'isLongTermValid', value })}
              />
            }
          />
        }
      >
        <ArchiveGroupFields form={form} group="document" fields={HR_ARCHIVE_DOCUMENT_FIELDS} wideColumns={4} />
        <Box
          data-employee-archive-document-media=""
          sx={{
            display: 'grid',
            gap: 2,
            gridTemplateColumns: { xs: equalColumns(1), md: 'repeat(auto-fit, minmax(280px, 1fr))' },
            maxWidth: 736,
          }}
        >
          {(['identity_front', 'identity_back'] as const).map(side => (
            <ArchiveImageField key={side} compact form={form} group={archiveGroup(side)} document={form.documentSlot(side)} />
          ))}
        </Box>
      </ArchiveFormSection>
    </Box>
  );
}
