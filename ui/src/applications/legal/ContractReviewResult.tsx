/*
 * Shows a review from the moment it starts: the file with the chosen role and focus on top, then
 * either the progress or the finished report. The progress view follows the growing reasoning
 * text, while the report splits the final text into sections and lays them out by their tone.
 * Everything comes in through props from ContractReviewPage; the copy mark is the only state used
 * here.
 */
import { useEffect, useMemo, useRef } from 'react';
import type { LegalAttachment } from '../../../../common/api/legal';
import {
  Box,
  Button,
  cleanTokens,
  FileIcon,
  fontSizes,
  Link,
  oneLine,
  outsideLink,
  semanticTones,
  Typography,
  uiColors,
  useCopyMark,
} from '../../kit';
import { MarkdownMessage } from '../../shared/thread';
import { ReviewMark } from './ContractReviewIntake';
import { type ContractReviewSection, splitReviewSections } from './contractReview';
import { LegalErrorAlert } from './LegalPage';

const frame = { border: `1px solid ${uiColors.border}`, borderRadius: '8px', backgroundColor: uiColors.surface };

/**
 * File name and note are each cut to one line, so their titles hold the full text. The minimum
 * width of 0 lets the middle column shrink below its content; otherwise a long name would push the
 * link out.
 */
export function ReviewedFile({ file, note }: { file?: LegalAttachment; note: string }) {
  return (
    <Box sx={{ ...frame, display: 'flex', alignItems: 'center', gap: 1.25, px: 1.5, py: 1, mb: 2 }}>
      <FileIcon sx={{ color: uiColors.subtle }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box title={file?.name} sx={{ ...oneLine, fontWeight: 600 }}>
          {file?.name}
        </Box>
        <Box title={note} sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>
          {note}
        </Box>
      </Box>
      <Link {...outsideLink(file?.url)} sx={{ flexShrink: 0, fontSize: fontSizes.caption }}>
        查看原文件
      </Link>
    </Box>
  );
}

/** The running review, with the AI's reasoning. */
export function ContractReviewProgress({
  stage,
  reasoning,
  error,
  reasoningShown,
  onReasoningToggle,
}: {
  stage: string;
  /**
   * The whole text so far, not the latest piece. While it is empty, the reasoning box is left out.
   */
  reasoning: string;
  error: string;
  reasoningShown: boolean;
  /**
   * The browser opens and closes a details element by itself, so its new state is reported here.
   * The page keeps it, and the user's choice therefore outlasts this view, for example when a
   * failed review is started again.
   */
  onReasoningToggle(shown: boolean): void;
}) {
  // Null until the first reasoning arrives, because the box is not drawn before.
  const text = useRef<HTMLDivElement>(null);
  // Keeps the end of the streamed text scrolled into view.
  useEffect(() => {
    // Waits for the next frame, and a newer piece cancels a scroll that is still pending. The
    // browser limits the target to the end: with 500px of text in a box 180px high, asking for 500
    // scrolls to 320. The name hides the module's style object of the same name inside this
    // effect.
    const frame = requestAnimationFrame(() => text.current?.scrollTo({ top: text.current.scrollHeight }));
    return () => cancelAnimationFrame(frame);
  }, [reasoning]);
  // The shifts of the moving bar are percentages of its own width, which is 32% of the track. It
  // starts one width to the left, out of sight, and ends at 3.2 × 32% = 102.4% of the track, just
  // past the right edge, so the jump back is not seen.
  return (
    <Box role="status" sx={{ maxWidth: 640, mx: 'auto', py: 6, textAlign: 'center' }}>
      <ReviewMark moving />
      <Typography component="h3" variant="h3">
        {stage || 'AI 正在审核合同'}
      </Typography>
      <Typography color="textSecondary">正在核对权利义务、风险条款与可执行的修改建议</Typography>
      <Box
        aria-hidden
        sx={{
          position: 'relative',
          height: 3,
          my: 3,
          overflow: 'hidden',
          borderRadius: '2px',
          backgroundColor: uiColors.border,
          '&::after': {
            content: '""',
            position: 'absolute',
            inset: 0,
            width: '32%',
            backgroundColor: 'primary.main',
            '@keyframes review-bar': { from: { transform: 'translateX(-100%)' }, to: { transform: 'translateX(320%)' } },
            animation: 'review-bar 1.8s linear infinite',
          },
        }}
      />
      {reasoning && (
        <Box
          component="details"
          open={reasoningShown}
          onToggle={event => onReasoningToggle((event.currentTarget as unknown as HTMLDetailsElement).open)}
          sx={{ ...frame, px: 1.5, py: 1, textAlign: 'left', fontSize: fontSizes.caption, color: uiColors.muted }}
        >
          <Box component="summary" sx={{ cursor: 'pointer', fontWeight: 600 }}>
            查看思考过程
          </Box>
          <Box ref={text} sx={{ mt: 1, maxHeight: 180, overflowY: 'auto', whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
            {reasoning}
          </Box>
        </Box>
      )}
      <Box sx={{ mt: 2, textAlign: 'left' }}>
        <LegalErrorAlert error={error} />
      </Box>
    </Box>
  );
}

/**
 * A colour here decides two things: the colour of the title and the width of the section. Tones
 * listed take one of three columns on a wide screen, while all others span the full row. Adding a
 * tone therefore changes the layout too.
 */
const titleColors: Partial<Record<ContractReviewSection['tone'], string>> = {
  high: semanticTones.error.main,
  medium: semanticTones.warning.main,
  low: semanticTones.success.main,
};

export function ContractReviewReport({ result, error, onErrorClear }: { result: string; error: string; onErrorClear(): void }) {
  // Copying renders the report again to show the mark, and the text need not be split again for
  // that.
  const sections = useMemo(() => splitReviewSections(result), [result]);
  // A single key tells which button was used last: 'all' for the whole text or the index as a
  // string, such as '1' for the second section. A section is copied as its title, an empty line
  // and its content; the whole is copied just as the AI returned it.
  const { copied, copy } = useCopyMark();
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 2, mb: 1.5 }}>
        <Box>
          <Typography component="h3" variant="h6">
            合同审查结果
          </Typography>
          <Typography variant="caption" color="textSecondary">
            已按风险等级和执行动作整理，可直接复制使用
          </Typography>
        </Box>
        <Button variant="outlined" onClick={() => void copy('all', result, '审查结果已复制')}>
          {copied === 'all' ? '已复制' : '复制全部'}
        </Button>
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'repeat(3, minmax(0, 1fr))' }, gap: 1.5 }}>
        {sections.map(({ title, content, tone }, index) => (
          <Box
            key={index}
            component="section"
            aria-label={title}
            sx={{
              ...frame,
              p: 2,
              minWidth: 0,
              gridColumn: titleColors[tone] ? undefined : '1 / -1',
              ...(tone === 'summary' && { backgroundColor: cleanTokens.color.brandSoft }),
            }}
          >
            <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 1, mb: 0.5 }}>
              <Typography component="h4" sx={{ fontWeight: 600, color: titleColors[tone] }}>
                {title}
              </Typography>
              <Button
                variant="text"
                color="inherit"
                aria-label={`复制：${title}`}
                onClick={() => void copy(String(index), `${title}\n\n${content}`, '该部分已复制')}
                sx={{ minWidth: 0 }}
              >
                {copied === String(index) ? '已复制' : '复制'}
              </Button>
            </Box>
            <MarkdownMessage content={content} fontSize={13} />
          </Box>
        ))}
      </Box>
      <Box sx={{ mt: 2 }}>
        <LegalErrorAlert error={error} onClear={onErrorClear} />
      </Box>
      <Box sx={{ textAlign: 'center', fontSize: fontSizes.caption, color: uiColors.subtle }}>
        AI 结果仅供法务工作参考，重大交易请由执业律师复核。
      </Box>
    </>
  );
}
