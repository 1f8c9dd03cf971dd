/*
 * Draws paging controls in one of two forms, chosen by whether `totalPages` exceeds 1. It holds no
 * state: `onChange` gets the wanted page, and the display moves on when the caller passes a new
 * `page`.
 */
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import { ChevronLeftIcon, ChevronRightIcon } from '../icons';
import { fontSizes, Pagination, uiColors } from '../layout';

interface PrevNextPagerProps {
  /**
   * Counted from 1. In the numbered form a page beyond the end is shown as the last one: page 5 of
   * 3 marks 3.
   */
  page: number;
  /**
   * Enables the next button; ignored once the pages are numbered.
   */
  hasMore?: boolean;
  totalPages?: number;
  disabled?: boolean;
  onChange(page: number): void;
  align?: 'left' | 'center' | 'right';
}

const places = { left: 'flex-start', center: 'center', right: 'flex-end' };

/** Page numbers if the page count is known, else only previous and next. */
export function PrevNextPager({ page, hasMore = false, totalPages = 0, disabled = false, onChange, align = 'right' }: PrevNextPagerProps) {
  const numbered = totalPages > 1;
  // Page 3 without `hasMore` still shows the pager, so the user can go back; page 1 without
  // `hasMore` shows nothing.
  if (!numbered && page <= 1 && !hasMore) return null;
  return (
    <Box
      component={numbered ? 'div' : 'nav'}
      aria-label={numbered ? undefined : '分页'}
      sx={{
        display: 'flex',
        alignItems: 'center',
        justifyContent: places[align],
        gap: 0.5,
        py: 1,
        fontSize: fontSizes.caption,
        color: uiColors.muted,
      }}
    >
      {numbered ? (
        <Pagination
          aria-label="分页"
          siblingCount={1}
          count={totalPages}
          page={Math.min(page, totalPages)}
          disabled={disabled}
          onChange={(_event, next) => onChange(next)}
        />
      ) : (
        <>
          <IconButton size="small" aria-label="上一页" disabled={disabled || page <= 1} onClick={() => onChange(page - 1)}>
            <ChevronLeftIcon fontSize="small" />
          </IconButton>
          第 {page} 页
          <IconButton size="small" aria-label="下一页" disabled={disabled || !hasMore} onClick={() => onChange(page + 1)}>
            <ChevronRightIcon fontSize="small" />
          </IconButton>
        </>
      )}
    </Box>
  );
}
