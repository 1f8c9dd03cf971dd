/*
 * Offers page controls at three levels that count differently. `PagerBar` takes one-based pages
 * from its caller, `TablePagination` works with zero-based ones, and `Pagination` is one-based
 * again as MUI expects. Each level converts on the way down and back: page 3 becomes 2 and then 3,
 * and a click on page 4 comes back as 3 and reaches the caller's `onChange` as 4. The current page
 * belongs to the caller throughout.
 */
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import MenuItem from '@mui/material/MenuItem';
import MuiPagination, { type PaginationProps } from '@mui/material/Pagination';
import Select from '@mui/material/Select';
import { ChevronLeftIcon, ChevronRightIcon } from '../icons';
import { fontSizes, radii, uiColors } from './tokens';

const buttonNames = { first: '第一页', last: '最后一页', next: '下一页', previous: '上一页' };

export function Pagination({ count = 1, page = 1, sx, ...rest }: PaginationProps) {
  // At least one page is shown, even for a count of 0. The page is limited to that range for
  // display only: page 7 of 3 shows as 3, without a call to `onChange`.
  const pages = Math.max(1, count);
  return (
    <MuiPagination
      size="small"
      shape="rounded"
      variant="outlined"
      color="primary"
      getItemAriaLabel={(type, item, selected) =>
        type === 'page' ? `${selected ? '当前，' : ''}第 ${item} 页` : (buttonNames[type as keyof typeof buttonNames] ?? '')
      }
      {...rest}
      count={pages}
      page={Math.min(pages, Math.max(1, page))}
      sx={[
        {
          '& .MuiPagination-ul': { justifyContent: 'flex-end', flexWrap: 'wrap', gap: '4px' },
          '& .MuiPaginationItem-root': { width: 30, minWidth: 30, height: 30, m: 0, p: 0, borderRadius: `${radii.control}px` },
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    />
  );
}

export interface PagerLook {
  /** Accessible name. */
  label?: string;
  /** Adds buttons for the first and the last page. */
  ends?: boolean;
  /**
   * Passed on to the outer box of the footer, not to the page buttons.
   */
  [marker: `data-${string}`]: string | undefined;
}

type TablePaginationProps = PagerLook & {
  /** The total number of rows, or -1 if unknown. */
  count: number;
  /** Zero-based. */
  page: number;
  /**
   * A negative value puts all rows on one page.
   */
  rowsPerPage: number;
  onPageChange(event: unknown, page: number): void;
  /** Controls in front of the page buttons. */
  children?: React.ReactNode;
};

/** The footer of a table: page buttons only, or previous and next while the total is unknown. */
function TablePagination({ count, page, rowsPerPage, onPageChange, label = '分页', ends, children, ...markers }: TablePaginationProps) {
  // A started page counts in full: 45 rows at 20 each give 3 pages, and 0 rows still give 1. With
  // an unknown total this result is not used.
  const pages = rowsPerPage < 0 ? 1 : Math.max(1, Math.ceil(count / rowsPerPage));
  // While the total is unknown the next button is never disabled, so the caller has to cope with a
  // page beyond the last row. The previous button stops at page 0.
  return (
    <Box
      {...markers}
      sx={{
        display: 'flex',
        alignItems: 'center',
        justifyContent: 'flex-end',
        flexWrap: 'wrap',
        gap: 1.5,
        width: '100%',
        minHeight: 56,
        px: 1.5,
        py: 1,
        borderTop: `1px solid ${uiColors.border}`,
      }}
    >
      {children}
      {count < 0 ? (
        <Box component="nav" aria-label={label} sx={{ display: 'flex', gap: 0.5 }}>
          <IconButton size="small" aria-label={buttonNames.previous} disabled={page <= 0} onClick={event => onPageChange(event, page - 1)}>
            <ChevronLeftIcon fontSize="small" />
          </IconButton>
          <IconButton size="small" aria-label={buttonNames.next} onClick={event => onPageChange(event, page + 1)}>
            <ChevronRightIcon fontSize="small" />
          </IconButton>
        </Box>
      ) : (
        <Pagination
          aria-label={label}
          showFirstButton={ends}
          showLastButton={ends}
          count={pages}
          page={page + 1}
          onChange={(event, next) => onPageChange(event, next - 1)}
        />
      )}
    </Box>
  );
}

type PagerBarProps = PagerLook & {
  /** One-based. */
  page: number;
  pageSize: number;
  /**
   * A negative number means unknown and switches the bar to previous and next buttons.
   */
  total: number;
  onChange(page: number): void;
  /** A line at the left, such as the number of records. */
  caption?: string;
  /** Set both this and its handler to offer a choice of page size. */
  pageSizeOptions?: readonly number[];
  onPageSizeChange?(size: number): void;
};

export function PagerBar({ page, pageSize, total, onChange, caption, pageSizeOptions, onPageSizeChange, ...look }: PagerBarProps) {
  // Goes back to the first page because the old one may not exist at the new size: page 5 at 20
  // rows is beyond the end when 90 rows are split by 50. The caller gets two calls, first the size
  // and then the page.
  const changeSize = (size: number) => {
    onPageSizeChange?.(size);
    onChange(1);
  };
  // The current size is merged into the options, since the select needs an item for its value: 10,
  // 20 and 50 with a size of 30 give 10, 20, 30, 50. The set removes duplicates, which would also
  // clash as keys, and sorting its copy leaves the caller's array untouched.
  return (
    <TablePagination
      {...look}
      count={total}
      page={Math.max(1, page) - 1}
      rowsPerPage={pageSize}
      onPageChange={(_event, next) => onChange(next + 1)}
    >
      {caption && <Box sx={{ mr: 'auto', fontSize: fontSizes.caption, color: uiColors.muted }}>{caption}</Box>}
      {pageSizeOptions && onPageSizeChange && (
        <Select
          size="small"
          value={pageSize}
          onChange={event => changeSize(Number(event.target.value))}
          inputProps={{ 'aria-label': '每页条数' }}
          sx={{ height: 30, fontSize: fontSizes.caption }}
        >
          {[...new Set([...pageSizeOptions, pageSize])]
            .sort((a, b) => a - b)
            .map(size => (
              <MenuItem key={size} value={size}>
                {size} 条/页
              </MenuItem>
            ))}
        </Select>
      )}
    </TablePagination>
  );
}
