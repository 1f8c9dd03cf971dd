/*
 * Renders a full-width button with a title, a muted hint and a chevron. The click handler and the
 * optional diagnostic attribute are not read here but spread onto the button together.
 */
import { Box, ButtonBase, ChevronRightIcon, fontSizes, uiColors } from '../../kit';

interface AboutRowProps {
  title: string;
  hint: string;
  /**
   * Set it on the bottom row of a list, which then has no dividing line beneath it.
   */
  last?: boolean;
  onClick(): void;
  'data-diagnostic-action'?: string;
}

/** One entry of the list on the About page. */
export function AboutRow({ title, hint, last = false, ...button }: AboutRowProps) {
  return (
    <ButtonBase
      {...button}
      sx={{
        display: 'flex',
        justifyContent: 'space-between',
        width: '100%',
        px: 2,
        py: 1.25,
        textAlign: 'left',
        borderBottom: last ? 0 : `1px solid ${uiColors.border}`,
        '&:hover': { backgroundColor: uiColors.canvas },
      }}
    >
      <Box>
        <Box sx={{ fontWeight: 500, color: uiColors.textStrong }}>{title}</Box>
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{hint}</Box>
      </Box>
      <ChevronRightIcon aria-hidden sx={{ color: uiColors.subtle }} />
    </ButtonBase>
  );
}
