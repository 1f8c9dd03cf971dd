/*
 * Renders a prompt's Markdown in a titled panel and copies the Markdown source, not the rendered
 * text. One trimmed string decides everything: whether the panel appears, whether it has a copy
 * button, and whether the body shows the prompt or the fallback.
 */
import { Box, Button, CheckIcon, fontSizes, panelRadius, uiColors, useCopyMark } from '../../../kit';
import { CopyTextIcon } from '../icons';
import { MarkdownMessage } from './MarkdownMessage';

interface PromptBlockProps {
  content?: string | null;
  title?: string;
  compact?: boolean;
  /** Fills the parent's height; the text scrolls. */
  fillHeight?: boolean;
  /** Without it, an empty prompt draws nothing. */
  emptyText?: string;
}

/** A prompt under a title, with a button that copies it. */
export function PromptBlock({ content, title = '用户提示词', compact = false, fillHeight = false, emptyText }: PromptBlockProps) {
  // The hook has to stay above the early return, or the order of hooks would change when an empty
  // prompt gets its text.
  const { copied, copy } = useCopyMark();
  const text = content?.trim() ?? '';
  if (!text && !emptyText) return null;
  // With fillHeight, minHeight 0 lets the text box shrink below its content, so it scrolls while
  // the title row stays in view.
  return (
    <Box
      sx={{
        display: 'flex',
        flexDirection: 'column',
        p: compact ? 1 : 1.5,
        borderRadius: panelRadius,
        backgroundColor: uiColors.canvas,
        ...(fillHeight && { height: '100%', minHeight: 0 }),
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', minHeight: 32 }}>
        <Box sx={{ fontSize: fontSizes.caption, fontWeight: 600, color: uiColors.muted }}>{title}</Box>
        {text && (
          <Button startIcon={copied ? <CheckIcon /> : <CopyTextIcon />} onClick={() => void copy('prompt', text, '提示词已复制')}>
            {copied ? '已复制' : '复制'}
          </Button>
        )}
      </Box>
      <Box sx={{ fontSize: fontSizes.caption, color: 'text.disabled', ...(fillHeight && { flex: 1, minHeight: 0, overflowY: 'auto' }) }}>
        {text ? <MarkdownMessage content={text} fontSize={compact ? 11.5 : 12.5} /> : emptyText}
      </Box>
    </Box>
  );
}
