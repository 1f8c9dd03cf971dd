import { Box } from '../../../../kit';
import { HR_ARCHIVE_BANK_FIELDS } from '../model/archiveFields';
import { archiveGroup } from '../model/archivePayload';
import { ArchiveImageField } from './EmployeeArchiveImageUpload';
import { ArchiveFormSection, ArchiveGroupFields } from './formPieces';
import type { ArchiveForm } from './useArchiveForm';

const slots = { display: 'grid', gap: 2, gridTemplateColumns: 'repeat(auto-fill, minmax(min(200px, 100%), 1fr))' };

export function ArchiveMaterialsStep({ form }: { form: ArchiveForm }) {
  return (
    <>
      <ArchiveFormSection title="工资卡信息" description="用于薪资发放，请核对开户信息与卡号">
        <ArchiveGroupFields form={form} group="bankAccount" fields={HR_ARCHIVE_BANK_FIELDS} />
        <Box data-compact-upload-grid="" sx={{ maxWidth: 360 }}>
          <ArchiveImageField form={form} group={archiveGroup('bank_card')} document={form.documentSlot('bank_card')} />
        </Box>
      </ArchiveFormSection>
      <ArchiveFormSection title="附件材料" description="补充离职证明、体检报告及其他人事材料">
        <Box data-compact-upload-grid="" sx={slots}>
          <ArchiveImageField form={form} group={archiveGroup('resignation_certificate')} />
          <ArchiveImageField form={form} group={archiveGroup('medical_report')} />
          <ArchiveImageField form={form} group={archiveGroup('other')} multiple />
        </Box>
      </ArchiveFormSection>
    </>
  );
}
