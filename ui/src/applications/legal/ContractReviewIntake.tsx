/*
 * Draws the form that gathers what a contract review needs, and keeps no state of its own. Edits
 * go up through onChange as partial changes; ContractReviewPage merges them and passes the new
 * choices back down. The party cards appear once a file is there, and they are locked while the
 * parties are being identified. ReviewMark is also used by the progress view.
 */
import type { ContractParty } from '../../../../common/api/legal';
import { Box, Button, Chip, fontSizes, SparkIcon, TextField, ToneChip, Typography, uiColors, workspaceTokens } from '../../kit';
import type { ReviewChoices } from './ContractReviewPage';
import { atLeastTwo, reviewFocuses } from './contractReview';
import { LegalFileField } from './LegalFileFields';
import { LegalErrorAlert } from './LegalPage';

/**
 * Extensions and MIME types stand side by side because browsers match either. It merely filters
 * the file picker, so ContractReviewPage checks the file name again in its onFile.
 */
const accept = '.docx,.pdf,application/pdf,application/vnd.openxmlformats-officedocument.wordprocessingml.document';

/** The input of a review: the contract, our role in it, and the topics to focus on. */
export function ContractReviewIntake({
  choices: { file, parties, ours, focuses, requirements },
  onChange,
  uploading,
  identifying,
  error,
  onErrorClear,
  onFile,
  onStart,
}: {
  choices: ReviewChoices;
  /**
   * Send only the keys that change. A key given as undefined counts as a change too: that is how
   * clearing the file also drops the pick of our side.
   */
  onChange(change: Partial<ReviewChoices>): void;
  uploading: boolean;
  identifying: boolean;
  error?: string;
  onErrorClear(): void;
  onFile(file: File): void;
  /**
   * The button stays disabled until there is a file and a picked side and nothing is being
   * uploaded or identified. The pick is compared with undefined because index 0, the first party,
   * is a valid choice. Blank party names do not disable it; the page's start refuses them with a
   * message.
   */
  onStart(): void;
}) {
  // Builds a new array instead of changing the one in the parent's state. With ['a', 'b'],
  // toggling 'a' gives ['b'], and toggling it again gives ['b', 'a']. The last focus can be
  // removed as well, so the list may be empty.
  const toggle = (focus: string) =>
    onChange({ focuses: focuses.includes(focus) ? focuses.filter(entry => entry !== focus) : [...focuses, focus] });
  // Clearing the file also resets the parties and our side, since both belong to that contract.
  // The focuses and the extra requirements stay for the next one.
  return (
    <Box sx={{ display: 'grid', gap: 2.5, maxWidth: 760, mx: 'auto', py: { xs: 1, sm: 3 } }}>
      <Box sx={{ textAlign: 'center' }}>
        <ReviewMark />
        <Typography component="h3" variant="h3">
          开始审查一份合同
        </Typography>
        <Typography color="textSecondary">上传后先识别合同双方，确认我方身份后再进行针对性风险审查。</Typography>
      </Box>
      <Box>
        <LegalFileField
          label="合同文件"
          fileName={file?.name}
          uploading={uploading}
          accept={accept}
          onFile={onFile}
          onClear={() => onChange({ file: undefined, parties: atLeastTwo([]), ours: undefined })}
        />
        <Box sx={{ mt: 0.5, fontSize: fontSizes.caption, color: uiColors.subtle }}>请勿上传图片、扫描二维码或与合同无关的资料</Box>
      </Box>
      {file && (
        <Box component="section" aria-label="确认合同双方">
          <Typography component="h4" sx={{ display: 'flex', alignItems: 'center', gap: 1, fontWeight: 600 }}>
            确认合同双方
            {identifying && <ToneChip label="识别中" tone="warning" busy />}
          </Typography>
          <Typography variant="caption" color="textSecondary">
            {identifying ? 'AI 正在识别签约主体…' : '识别结果可直接修改，请选择其中一方作为我方'}
          </Typography>
          <Box sx={{ display: 'grid', gridTemplateColumns: { xs: 'minmax(0, 1fr)', sm: 'repeat(2, minmax(0, 1fr))' }, gap: 1.5, mt: 1.25 }}>
            {parties.map((party, index) => (
              <PartyCard
                key={index}
                party={party}
                usualLabel={index === 0 ? '甲方' : '乙方'}
                isOurs={index === ours}
                disabled={identifying}
                onName={name => onChange({ parties: parties.map((other, at) => (at === index ? { ...other, name } : other)) })}
                onPick={() => onChange({ ours: index })}
              />
            ))}
          </Box>
        </Box>
      )}
      <Box role="group" aria-label="重点关注（可多选）">
        <Box sx={{ mb: 1, fontSize: fontSizes.caption, color: uiColors.muted }}>重点关注（可多选）</Box>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
          {reviewFocuses.map(focus => {
            const chosen = focuses.includes(focus);
            return (
              <Chip
                key={focus}
                label={focus}
                variant={chosen ? 'filled' : 'outlined'}
                color={chosen ? 'warning' : 'default'}
                aria-pressed={chosen}
                onClick={() => toggle(focus)}
                sx={{ height: 28 }}
              />
            );
          })}
        </Box>
      </Box>
      <TextField
        multiline
        minRows={3}
        maxRows={10}
        label="补充要求（可选）"
        placeholder="例如：重点检查验收标准和延期交付责任"
        value={requirements}
        onChange={event => onChange({ requirements: event.target.value })}
        slotProps={{ inputLabel: { shrink: true } }}
      />
      <Box>
        <LegalErrorAlert error={error} onClear={onErrorClear} />
        <Button
          fullWidth
          size="large"
          variant="contained"
          startIcon={<SparkIcon />}
          disabled={!file || uploading || identifying || ours === undefined}
          onClick={onStart}
        >
          开始 AI 审核
        </Button>
        <Box sx={{ mt: 1, textAlign: 'center', fontSize: fontSizes.caption, color: uiColors.subtle }}>
          AI 建议仅供法务工作参考，重大交易请由执业律师复核。
        </Box>
      </Box>
    </Box>
  );
}

/**
 * The keyframes name just the 50% step, so CSS takes the element's own position for start and end:
 * the mark rises 5px and sinks back within 2.4 seconds. It is hidden from screen readers because
 * it carries no information.
 */
export function ReviewMark({ moving = false }: { moving?: boolean }) {
  return (
    <Box
      aria-hidden
      sx={{
        display: 'grid',
        placeItems: 'center',
        width: 44,
        height: 44,
        mx: 'auto',
        mb: 1.5,
        borderRadius: '10px',
        color: 'primary.main',
        backgroundColor: workspaceTokens.navActiveBg,
        '@keyframes review-mark': { '50%': { transform: 'translateY(-5px)' } },
        ...(moving && { animation: 'review-mark 2.4s ease-in-out infinite' }),
      }}
    >
      <SparkIcon />
    </Box>
  );
}

/**
 * One party with its editable name and the button that makes it ours. The button needs a name that
 * is more than spaces. A name emptied after the pick leaves the party picked, and the page then
 * refuses to start.
 */
function PartyCard({
  party,
  usualLabel,
  isOurs,
  disabled,
  onName,
  onPick,
}: {
  party: ContractParty;
  /**
   * Used when the party has no label of its own. The first card gets 甲方, any later one 乙方.
   */
  usualLabel: string;
  isOurs: boolean;
  /**
   * True while the parties are being identified. The result replaces the whole list, so a name
   * typed meanwhile would be lost.
   */
  disabled: boolean;
  /**
   * Receives the text untrimmed. The form replaces the name alone, so the party keeps its label.
   */
  onName(name: string): void;
  onPick(): void;
}) {
  return (
    <Box
      sx={{
        display: 'grid',
        gap: 1.25,
        p: 1.5,
        pt: 2,
        borderRadius: '8px',
        border: '1px solid',
        borderColor: isOurs ? 'primary.main' : uiColors.border,
        backgroundColor: isOurs ? workspaceTokens.navActiveBg : uiColors.surface,
      }}
    >
      <TextField
        fullWidth
        label={party.label || usualLabel}
        placeholder="未识别到时请手动填写"
        value={party.name}
        disabled={disabled}
        onChange={event => onName(event.target.value)}
        slotProps={{ inputLabel: { shrink: true } }}
      />
      <Button
        fullWidth
        variant={isOurs ? 'contained' : 'outlined'}
        color={isOurs ? 'primary' : 'inherit'}
        disabled={disabled || !party.name.trim()}
        onClick={onPick}
      >
        {isOurs ? '已选择为我方' : '设为我方'}
      </Button>
    </Box>
  );
}
