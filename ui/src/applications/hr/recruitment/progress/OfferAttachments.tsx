/*
 * Lets the user choose, upload and remove the files that go out with an offer mail. The hook owns
 * the list and the progress, and the section only displays them, so the drawer can read the same
 * list when it builds the request. A choice is checked against the existing attachments before its
 * upload starts.
 */
import { useState } from 'react';
import { type HrOfferAttachment, maxOfferAttachments, offerAttachmentsProblem } from '../../../../../../common/api/hr';
import { uploadOfferAttachment } from '../../../../api';
import { Box, Button, chooseFiles, LinearProgress, RemoveButton, Spinner, Typography, toast, UploadIcon, useSave } from '../../../../kit';
import { EditorSection, Fact, inRow } from '../pieces';

/** An offer's attachments. Files chosen together are added only if all of them upload. */
export function useOfferAttachments() {
  const [attachments, setAttachments] = useState<HrOfferAttachment[]>([]);
  // Covers the whole batch, not the current file.
  const [percent, setPercent] = useState(0);
  const upload = useSave(
    [],
    async (files: File[]) => {
      // Collected apart from the state, so a failure halfway leaves the visible list as it was.
      const stored: HrOfferAttachment[] = [];
      setPercent(0);
      // Files upload one after another, which lets finished files count as 100 each. With the
      // second of four files at 50, the total is (100 + 50) / 4 = 37.5, shown as 38.
      for (const [index, file] of files.entries())
        stored.push(await uploadOfferAttachment(file, own => setPercent(Math.round((index * 100 + own) / files.length))));
      // Appends to the latest list, not to the one captured when the upload began.
      setAttachments(before => [...before, ...stored]);
    },
    { success: '附件上传成功', failure: '附件上传失败' },
  );
  return {
    attachments,
    percent,
    uploading: upload.busy,
    remove: (fileUrl: string) => setAttachments(attachments.filter(file => file.fileUrl !== fileUrl)),
    async choose() {
      const files = await chooseFiles({ multiple: true });
      if (files.length === 0) return;
      // Sizes of old and new files are checked together, because the limits apply to the mail as a
      // whole. On a problem none of the new files is uploaded.
      const problem = offerAttachmentsProblem([...attachments.map(file => file.fileSize), ...files.map(file => file.size)]);
      if (problem) toast.warning(problem);
      else await upload.run(files);
    },
  };
}

export function OfferAttachmentsSection({ files, busy }: { files: ReturnType<typeof useOfferAttachments>; busy: boolean }) {
  // The button stops at the maximum count, but below it a choice of several files can still exceed
  // the limit; `choose` catches that.
  const { attachments, uploading } = files;
  return (
    <EditorSection title="邮件附件">
      <Box sx={inRow}>
        <Button
          variant="outlined"
          startIcon={uploading ? <Spinner placement="inline" aria-hidden /> : <UploadIcon />}
          disabled={busy || attachments.length >= maxOfferAttachments}
          onClick={files.choose}
        >
          上传附件
        </Button>
        <Fact>最多 5 个附件，附件总大小不超过 20MB</Fact>
      </Box>
      {uploading && <LinearProgress variant="determinate" value={files.percent} aria-label="上传进度" />}
      {attachments.map(({ fileUrl, fileName, fileSize }) => (
        <Box key={fileUrl} sx={{ ...inRow, flexWrap: 'nowrap' }}>
          <Typography noWrap sx={{ flex: 1 }}>
            {fileName}
          </Typography>
          <Fact>{`${(fileSize / 1024 / 1024).toFixed(2)} MB`}</Fact>
          <RemoveButton label={`删除附件 ${fileName}`} disabled={busy} onClick={() => files.remove(fileUrl)} />
        </Box>
      ))}
    </EditorSection>
  );
}
