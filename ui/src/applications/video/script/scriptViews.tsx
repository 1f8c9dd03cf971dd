/*
 * Draws a script as cards and, separately, the reasoning that runs before it. The script is parsed
 * anew on each render, so a growing text starts as one plain card and splits into overview and
 * shots once both headings have come. The reasoning block keeps only its scroll behaviour to
 * itself; whether it is folded comes in with the message and is changed through the callback.
 */
import { Fragment, useLayoutEffect, useRef } from 'react';
import { Box, brandColor, designTokens, ExpandMoreIcon, oneLine, Spinner, uiColors } from '../../../kit';
import { asButton, column, note, panel, row } from '../../../shared/media/creation';
import { MarkdownMessage } from '../../../shared/thread';
import type { ArrivingReply } from './scriptReply';
import { parseVideoStoryboard } from './storyboard';

const overviewTone = { borderColor: designTokens.brand[200], backgroundColor: designTokens.brand[50] };

/** A script as cards; while there is none yet, the status. */
export function VideoStoryboardView({ content, status }: { content: string; status: string }) {
  if (!content)
    return (
      <Box sx={{ ...row, color: uiColors.muted }}>
        <Spinner placement="inline" />
        {status}
      </Box>
    );
  return (
    <Box sx={{ ...column, gap: 1 }}>
      {parseVideoStoryboard(content).map(({ kind, title, content: text, showStoryboardTitle }, index) => (
        <Fragment key={index}>
          {showStoryboardTitle && <Box sx={{ mt: 0.5, fontWeight: 600 }}>视频分镜</Box>}
          <Box sx={{ ...panel, px: 1.5, py: 1, ...(kind === 'overview' && overviewTone) }}>
            {title && (
              <Box sx={{ ...row, mb: 0.5, fontWeight: 600 }}>
                <Box sx={{ width: 3, height: 14, backgroundColor: kind === 'overview' ? brandColor.main : designTokens.brand[200] }} />
                {title}
              </Box>
            )}
            <MarkdownMessage content={text} />
          </Box>
        </Fragment>
      ))}
    </Box>
  );
}

/**
 * Pixels from the end within which the box still counts as being at the end, so that a small
 * offset doesn't stop the following.
 */
const followingDistance = 12;

/** The running reasoning. Its box follows the text unless the member has scrolled away from the end. */
export function VideoThinkingBlock({ message, onToggle }: { message: ArrivingReply; onToggle(): void }) {
  const { reasoning, reasoningCollapsed, reasoningSummary, statusText } = message;
  const box = useRef<HTMLDivElement>(null);
  // A ref, because scrolling should not cause a render; the effect below reads it when new text
  // comes.
  const follows = useRef(true);
  // Runs before the browser paints, so the new text isn't seen at the old position first. Folding
  // is among the dependencies because the box is created anew when unfolded and would otherwise
  // start at its top.
  useLayoutEffect(() => {
    if (follows.current) box.current?.scrollTo({ top: box.current.scrollHeight });
  }, [reasoning, reasoningCollapsed]);
  return (
    <Box sx={{ ...panel, px: 1.5, py: 1 }}>
      <Box
        {...(reasoning && { ...asButton(onToggle), 'aria-expanded': !reasoningCollapsed })}
        sx={{ ...row, color: uiColors.muted, cursor: reasoning ? 'pointer' : undefined }}
      >
        <Spinner placement="inline" aria-hidden />
        <Box sx={{ ...oneLine, flex: 1 }}>{reasoningSummary || statusText || '正在思考'}</Box>
        {reasoning && <ExpandMoreIcon fontSize="small" sx={{ rotate: reasoningCollapsed ? 'none' : '180deg' }} />}
      </Box>
      {reasoning && !reasoningCollapsed && (
        <Box
          ref={box}
          onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
            // With a height of 400, a visible part of 120 and a scroll position of 270, the gap is
            // 10 and the box goes on following; at position 200 the gap is 80 and it stays put
            // until the member scrolls back down.
            follows.current = scrollHeight - scrollTop - clientHeight <= followingDistance;
          }}
          sx={{ ...note, mt: 0.75, maxHeight: 120, overflowY: 'auto', whiteSpace: 'pre-wrap' }}
        >
          {reasoning}
        </Box>
      )}
    </Box>
  );
}
