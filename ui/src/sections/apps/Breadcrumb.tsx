/*
 * Shows where the user is: a link for each parent page in the order given, a slash after each,
 * then the current page as plain text. Labels serve as React keys, so two parents must not share
 * one.
 */
import { Fragment } from 'react';
import { Box, Link, oneLine, uiColors } from '../../kit';

/** The parent pages, each a link. */
export function Breadcrumb({ above, current }: { above: { label: string; onClick(): void }[]; current: string }) {
  return (
    <Box component="nav" aria-label="应用位置" sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0, color: uiColors.subtle }}>
      {above.map(({ label, onClick }) => (
        <Fragment key={label}>
          <Link component="button" color="inherit" underline="hover" onClick={onClick} sx={{ flexShrink: 0, font: 'inherit' }}>
            {label}
          </Link>
          <span aria-hidden>/</span>
        </Fragment>
      ))}
      <Box component="span" aria-current="page" sx={{ ...oneLine, fontWeight: 600, color: uiColors.textStrong }}>
        {current}
      </Box>
    </Box>
  );
}
