/*
 * Renders the materials step of the archive form: the bank account fields with the bank card
 * image, then the image slots for further papers and the lists of contract and résumé files. All
 * of it reads from the form's payload and writes back by dispatching to the form. The bank card
 * slot also receives a document slot, through which its image can be read by the AI.
 */
import type { HrAttachmentCategory } from '../../../../../../common/api/hr';
import { Box, FileTiles, outsideLink } from '../../../../kit';
import { attachmentLabels, HR_ARCHIVE_BANK_FIELDS } from '../model/archiveFields';
import { archiveGroup, listArchiveAttachments } from '../model/archivePayload';
import { ArchiveImageField } from './EmployeeArchiveImageUpload';
import { ArchiveFormSection, ArchiveGroupFields } from './formPieces';
import type { ArchiveForm } from './useArchiveForm';

/**
 * As many columns of at least 200px as fit. The inner `min` lets a column shrink to the full width
 * of a container narrower than that, which would otherwise overflow.
 */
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
        <DocumentFiles form={form} category="contract_file" />
        <DocumentFiles form={form} category="resume_file" />
      </ArchiveFormSection>
    </>
  );
}

/** The files that the intake has attached. */
function DocumentFiles({ form, category }: { form: ArchiveForm; category: HrAttachmentCategory }) {
  // The group serves both for reading the files and, spread into the action, for saying which
  // files are replaced.
  const group = archiveGroup(category);
  const files = listArchiveAttachments(form.payload, group);
  // Files can be removed here but not added, so an empty category has nothing to offer and its
  // heading is left out too.
  if (files.length === 0) return null;
  // The tiles keep the order of `files`, so the index that `onRemove` gets points at the same
  // file. The action carries the whole remaining list: removing index 1 of three files sends the
  // first and the third. While the form is busy no handler is passed at all.
  return (
    <Box role="group" aria-label={attachmentLabels[category]} sx={{ display: 'grid', gap: 0.75 }}>
      <strong>{attachmentLabels[category]}</strong>
      <FileTiles
        look="rows"
        files={files.map(({ fileName, fileUrl, mimeType }) => ({
          name: fileName || attachmentLabels[category],
          url: outsideLink(fileUrl)?.href,
          isImage: mimeType?.startsWith('image/'),
        }))}
        onRemove={
          form.busy ? undefined : index => form.dispatch({ type: 'attachments-replace', ...group, photos: files.toSpliced(index, 1) })
        }
      />
    </Box>
  );
}
