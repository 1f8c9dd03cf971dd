/*
 * Follows one formula save from progress to result, with `formula` as the switch between the two
 * views. The finished view can download the template, open the upload dialog on top of itself, or
 * end the flow. A successful upload calls the same `onClose` as the finish button, whereas closing
 * the upload dialog only returns here.
 */
import { useState } from 'react';
import type { HrPayrollFormula } from '../../../../../common/api/hr';
import { Box, Button, Dialog, LinearProgress, SparkIcon, Spinner, TaskDoneIcon, Typography } from '../../../kit';
import { PayrollDataUploadDialog } from './PayrollDataUploadDialog';
import { useTemplateDownload } from './useTemplateDownload';

const column = { display: 'grid', justifyItems: 'center', gap: 2, p: 4, textAlign: 'center' };

/** Shows progress while the AI works; once `formula` is set, offers its template download and the data upload. */
export function PayrollFormulaCreatingDialog({
  mode,
  formula,
  onClose,
}: {
  mode: 'create' | 'edit';
  formula?: HrPayrollFormula;
  onClose(): void;
}) {
  const [uploading, setUploading] = useState(false);
  const download = useTemplateDownload();
  // `mode` matters only once there is a formula. The same text is the visible heading and the
  // dialog's `aria-label`, so the two stay equal.
  const title = !formula ? 'AI正在为您创建公式' : mode === 'edit' ? '公式已更新' : '公式创建成功';
  const heading = (
    <Typography variant="h6" component="h2">
      {title}
    </Typography>
  );
  // `formula && onClose` is undefined until the formula exists, so the progress view has no close
  // handler. The upload dialog is mounted only while `uploading` is true, which means that each
  // opening starts with no file and no old errors.
  return (
    <Dialog
      open
      fullWidth
      maxWidth="xs"
      onClose={formula && onClose}
      slotProps={{ paper: { 'aria-label': title }, backdrop: { sx: { backdropFilter: 'blur(4px)' } } }}
    >
      {formula ? (
        <Box sx={column}>
          <TaskDoneIcon color="success" sx={{ fontSize: 64 }} />
          {heading}
          <Typography color="textSecondary">请点击下载模板，将数据填写之后再上传上来</Typography>
          <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1.5, width: '100%' }}>
            <Button
              variant="outlined"
              disabled={download.busy}
              startIcon={download.busy && <Spinner placement="inline" />}
              onClick={() => download.run(formula)}
            >
              下载模板
            </Button>
            <Button variant="contained" onClick={() => setUploading(true)}>
              上传
            </Button>
          </Box>
          <Button color="inherit" onClick={onClose}>
            完成
          </Button>
          {uploading && <PayrollDataUploadDialog formula={formula} onClose={() => setUploading(false)} onSuccess={onClose} />}
        </Box>
      ) : (
        <Box role="status" aria-live="polite" sx={column}>
          <Box aria-hidden sx={{ display: 'grid', placeItems: 'center', '& > *': { gridArea: '1 / 1' } }}>
            <Spinner size={72} thickness={2} />
            <SparkIcon color="primary" fontSize="large" />
          </Box>
          {heading}
          <LinearProgress aria-hidden sx={{ width: '100%' }} />
          <Typography variant="caption" color="textSecondary">
            理解规则 · 生成字段 · 创建公式
          </Typography>
        </Box>
      )}
    </Dialog>
  );
}
