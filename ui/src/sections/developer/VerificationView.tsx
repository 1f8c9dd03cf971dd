/*
 * Shows a developer's verification and lets it be filled in while no review is running or passed.
 * The form starts from the loaded verification and keeps its own state from then on. Document
 * images are uploaded when chosen, and their URLs are put into the form, which is sent as a whole.
 * The status drives the rest: it picks the notice, locks the fields and, when it changes, rebuilds
 * the form.
 */
import { useState } from 'react';
import type { DeveloperIdentity, DeveloperVerification, DeveloperVerificationForm } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import {
  Box,
  Button,
  ButtonBase,
  chooseImageFiles,
  cleanTokens,
  codeTable,
  DeleteIcon,
  followEnter,
  fontSizes,
  IconButton,
  type Loaded,
  NoticeAlert,
  PageHeader,
  panelRadius,
  RecordBody,
  Spinner,
  Stack,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
  toast,
  UploadIcon,
  uiColors,
  uploadImageByCredential,
  useChanges,
  useSave,
  useUnsavedEdits,
} from '../../kit';
import { centerCard } from '../../shared/center/CenterLayout';
import { idNumberProblem, isComplete, toVerificationForm, type VerificationField, verificationFields } from './verificationForm';

/**
 * Shown inside the empty field and also part of its accessible name, as aria-label replaces the
 * visible content for screen readers.
 */
const photoHint = '四角完整、文字清晰，不超过 10MB';

/**
 * Also used by the page for the navigation badge, which passes "none" when there is no
 * verification.
 */
export const verificationStates = codeTable(
  { approved: ['已通过'], pending: ['审核中'], rejected: ['已拒绝'], none: ['需要认证'] },
  '需要认证',
);

/**
 * 10 × 1024 × 1024 gives 10,485,760 bytes. A file of exactly this size is still accepted, because
 * the check rejects larger ones.
 */
const maxImageBytes = 10 * 1024 * 1024;

/**
 * The status is the form's key. When it changes, say from pending to rejected, the form is mounted
 * anew with the stored data, while a reload with the same status leaves typed text alone.
 */
export function VerificationView({ identity }: { identity: Loaded & { value?: DeveloperIdentity } }) {
  return (
    <>
      <PageHeader level="section" title="开发者认证" description="应用上架前，平台需要核实开发者的身份。证件仅用于审核。" />
      <RecordBody record={identity}>
        {({ verification }) => <VerificationForm key={verification?.status} verification={verification} />}
      </RecordBody>
    </>
  );
}

function VerificationForm({ verification }: { verification?: DeveloperVerification }) {
  // The initialiser runs on mounting and not again, so later verification data reaches the form
  // through the key set by VerificationView.
  const [form, setForm] = useState(() => toVerificationForm(verification));
  // Merges into the latest state rather than the rendered one. An upload can end long after it
  // began, and text typed meanwhile would otherwise be lost.
  const set = (change: Partial<DeveloperVerificationForm>) => setForm(now => ({ ...now, ...change }));
  const { status, reviewNote } = verification ?? {};
  // Without a verification, or after a rejection, the form can be edited and sent.
  const readOnly = status === 'pending' || status === 'approved';
  // A locked form has nothing to lose, so it does not count as having unsaved edits.
  useUnsavedEdits(useChanges(form).changed && !readOnly);
  // The chosen type decides which fields appear. Switching changes the type alone, so values
  // entered for the other type remain in the form.
  const { texts, images, idField } = verificationFields[form.verificationType];

  // Names the record that the page loads, which ties this save to the status and the badge shown
  // there.
  const submit = useSave(
    'developer-identity',
    (form: DeveloperVerificationForm, call) => enterpriseApi.submitDeveloperVerification(form, call.requestKey),
    {
      success: '认证资料已提交，请等待平台审核',
      failure: '认证资料提交失败',
    },
  );
  // Each upload is identified by its field, so the spinner appears on the document concerned. Both
  // checks run before anything is sent.
  const upload = useSave(
    [],
    async ({ field, file }: { field: VerificationField; file: File }) => {
      if (!file.type.startsWith('image/')) throw new Error('请选择 JPG、PNG 等图片文件');
      if (file.size > maxImageBytes) throw new Error('单张证件图片不能超过 10MB');
      // Reached after a successful upload, so a failed replacement keeps the earlier picture.
      set({ [field]: await uploadImageByCredential(file, 'developer-verification') });
    },
    { idOf: ({ field }) => field, failure: '证件图片上传失败' },
  );
  async function pick(field: VerificationField) {
    const [file] = await chooseImageFiles();
    // Cancelling the file choice gives an empty list, and then nothing happens.
    if (file) await upload.run({ field, file });
  }
  // A problem with the ID number is shown as a toast and stops the submission before any request.
  function submitVerification() {
    const problem = idNumberProblem(form);
    if (problem) toast.error(problem);
    else void submit.run(form);
  }

  // Clicking the selected type again makes the exclusive toggle group report null, which the guard
  // ignores so that a type stays selected. Once locked, the form leaves out the ID number and any
  // document without a picture. The submit button waits for running uploads, as their URLs are not
  // in the form yet.
  return (
    <Stack spacing={2.5} sx={{ ...centerCard, maxWidth: 800, mt: 1 }}>
      {status === 'approved' && <NoticeAlert colorMode="semantic">开发者认证已通过，可以提交应用上架审核。</NoticeAlert>}
      {status === 'pending' && <NoticeAlert severity="info">平台正在审核你的认证资料，审核期间不能修改。</NoticeAlert>}
      {status === 'rejected' && (
        <NoticeAlert severity="error">认证未通过：{reviewNote || '平台未填写审核说明'}。请修改后重新提交。</NoticeAlert>
      )}
      <ToggleButtonGroup
        exclusive
        size="small"
        aria-label="认证类型"
        disabled={readOnly}
        value={form.verificationType}
        onChange={(_, verificationType) => verificationType && set({ verificationType })}
      >
        <ToggleButton value="personal">个人认证</ToggleButton>
        <ToggleButton value="enterprise">企业认证</ToggleButton>
      </ToggleButtonGroup>
      <Box ref={followEnter} sx={{ display: 'grid', gridTemplateColumns: { sm: '1fr 1fr' }, gap: 2 }}>
        {texts
          .filter(([field]) => !readOnly || field !== idField)
          .map(([field, label]) => (
            <TextField
              key={field}
              required
              label={label}
              autoComplete="off"
              disabled={readOnly}
              value={form[field]}
              onChange={event => set({ [field]: event.target.value })}
            />
          ))}
      </Box>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 2 }}>
        {images
          .filter(([field]) => !readOnly || form[field])
          .map(([field, label]) => (
            <DocumentImageField
              key={field}
              label={label}
              url={form[field]}
              uploading={upload.busyIds.has(field)}
              disabled={submit.busy}
              readOnly={readOnly}
              onPick={() => pick(field)}
              onRemove={() => set({ [field]: '' })}
            />
          ))}
      </Box>
      {!readOnly && (
        <Button
          variant="contained"
          disabled={!isComplete(form) || submit.busy || upload.busy}
          onClick={submitVerification}
          sx={{ alignSelf: 'flex-start' }}
        >
          {submit.busy ? '提交中…' : '提交认证'}
        </Button>
      )}
    </Stack>
  );
}

interface DocumentImageFieldProps {
  label: string;
  url: string;
  uploading: boolean;
  disabled: boolean;
  readOnly: boolean;
  onPick(): void;
  onRemove(): void;
}

/**
 * One document picture with its controls. It holds no state itself: the parent owns the URL, and
 * removing a picture sets that to an empty string, which brings back the upload prompt.
 */
function DocumentImageField({ label, url, uploading, disabled, readOnly, onPick, onRemove }: DocumentImageFieldProps) {
  // Covers the passing states, in which the buttons stay visible but disabled. readOnly is kept
  // apart because it removes the buttons below the picture altogether.
  const closed = disabled || uploading;
  // The spinner's layer is positioned against the button, so it covers the current picture or the
  // prompt while an upload runs.
  return (
    <Box sx={{ fontSize: fontSizes.caption }}>
      <Box sx={{ mb: 0.75 }}>
        {label}{' '}
        <Box component="span" aria-hidden sx={{ color: 'error.main' }}>
          *
        </Box>
      </Box>
      <ButtonBase
        aria-label={url ? `重新上传${label}` : `上传${label}：点击上传，${photoHint}`}
        disabled={closed || readOnly}
        onClick={onPick}
        sx={{
          display: 'flex',
          flexDirection: 'column',
          gap: 0.5,
          height: 144,
          aspectRatio: '1.58',
          overflow: 'hidden',
          font: 'inherit',
          color: uiColors.muted,
          border: `1px dashed ${cleanTokens.color.borderStrong}`,
          borderRadius: panelRadius,
          backgroundColor: uiColors.canvas,
        }}
      >
        {url ? (
          <Box component="img" src={url} alt={`${label}预览`} sx={{ width: '100%', height: '100%', objectFit: 'contain' }} />
        ) : (
          <>
            <UploadIcon />
            <b>点击上传</b>
            {photoHint}
          </>
        )}
        {uploading && (
          <Box
            component="span"
            sx={{ position: 'absolute', inset: 0, display: 'grid', placeItems: 'center', backgroundColor: 'rgb(255 255 255 / 70%)' }}
          >
            <Spinner placement="region" />
          </Box>
        )}
      </ButtonBase>
      {url && !readOnly && (
        <Box sx={{ display: 'flex', justifyContent: 'space-between', mt: 0.5 }}>
          <Button size="small" variant="text" disabled={closed} onClick={onPick}>
            重新上传
          </Button>
          <IconButton size="small" aria-label={`移除${label}`} disabled={closed} onClick={onRemove}>
            <DeleteIcon fontSize="small" />
          </IconButton>
        </Box>
      )}
    </Box>
  );
}
