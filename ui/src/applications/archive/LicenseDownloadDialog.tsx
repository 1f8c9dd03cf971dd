/*
 * Asks for a reason and a period of validity, then requests a watermarked copy of one licence. The
 * period is either a number of days from the chips or a day from the picker, and validity records
 * which of the two applies. The dialog closes after a successful download and stays open with its
 * input after a failure.
 */
import { useState } from 'react';
import type { EnterpriseLicense, LicenseDownloadRequest } from '../../../../common/api/archive';
import { downloadLicenseFile } from '../../api';
import {
  BeijingDateTimePicker,
  Box,
  brandColor,
  DialogButtons,
  OverlayFrame,
  RadioChip,
  RadioGroup,
  TextField,
  Typography,
  toBeijingValue,
  useSave,
} from '../../kit';

/**
 * Counts in steps of 86,400,000 ms, one day: dayIn(0) is today in Beijing and dayIn(365) the last
 * day the picker offers.
 */
const dayIn = (days: number) => toBeijingValue(Date.now() + days * 86_400_000, 'date');
const chosenLook = { '& input': { color: brandColor.hover, fontWeight: 600 }, '&& fieldset': { borderColor: brandColor.main } };

/** Downloads a copy of a licence whose watermark says what it is for and until when. */
export function LicenseDownloadDialog({
  license,
  archiveSubjectId,
  onClose,
}: {
  license: EnterpriseLicense;
  archiveSubjectId: string;
  onClose(): void;
}) {
  const [reason, setReason] = useState('');
  // Kept as text because radio values are strings: '1', '3', '7' or 'custom'.
  const [validity, setValidity] = useState('7');
  // Survives a switch to a chip, so returning to the custom choice finds the day again.
  const [customDay, setCustomDay] = useState('');
  const download = useSave(
    'archive-registry',
    (request: LicenseDownloadRequest) => downloadLicenseFile(license.id, request, archiveSubjectId),
    {
      success: '证照下载已开始',
      failure: '证照下载失败',
    },
  );
  const isCustom = validity === 'custom';

  // Sends one of the two forms, never both: '7' becomes { expiresInDays: 7 }, while 'custom' sends
  // the picked day as expiresOn. This also keeps Number from being applied to 'custom'.
  async function submit() {
    const until = isCustom ? { expiresOn: customDay } : { expiresInDays: Number(validity) };
    if ((await download.run({ reason: reason.trim(), ...until })).ok) onClose();
  }
  // Also selects the custom choice, since a day can be picked by keyboard without the pointer
  // press that the surrounding box listens for.
  function pickDay(day: string) {
    setCustomDay(day);
    setValidity('custom');
  }

  // A reason of spaces alone counts as empty, matching the trim in submit. Pressing on the picker
  // selects the custom choice before a day exists, so that state has to block the download too.
  const footer = (
    <DialogButtons busy={download.busy} disabled={!reason.trim() || (isCustom && !customDay)} onCancel={onClose} onConfirm={submit}>
      {download.busy ? '处理中' : '下载'}
    </DialogButtons>
  );
  return (
    <OverlayFrame title="下载证照" subtitle={license.name} width={540} busy={download.busy} footer={footer} onClose={onClose}>
      <TextField
        label="使用原因"
        placeholder="请输入使用原因（水印）"
        required
        autoFocus
        fullWidth
        value={reason}
        onChange={event => setReason(event.target.value)}
        slotProps={{ inputLabel: { shrink: true } }}
      />
      <Typography component="p" variant="caption" color="textSecondary" sx={{ mt: 2, mb: 0.75 }}>
        水印有效期
      </Typography>
      <RadioGroup
        row
        aria-label="水印有效期"
        value={validity}
        onChange={(_, days) => setValidity(days)}
        sx={{ alignItems: 'center', gap: 1 }}
      >
        {['1', '3', '7'].map(days => (
          <RadioChip key={days} value={days} label={`${days}天`} />
        ))}
        <Box onPointerDown={() => setValidity('custom')} sx={{ flex: '1 1 150px', ...(isCustom && chosenLook) }}>
          <BeijingDateTimePicker
            mode="date"
            ariaLabel="自定义日期"
            placeholder="自定义"
            fullWidth
            min={dayIn(0)}
            max={dayIn(365)}
            value={customDay}
            onChange={pickDay}
          />
        </Box>
      </RadioGroup>
    </OverlayFrame>
  );
}
