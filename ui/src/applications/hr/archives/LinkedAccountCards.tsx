/*
 * Shows the linked accounts of an employee as cards in one list, for the editor as well as for the
 * detail view. The place picks the names of the data attributes, the primary user id decides which
 * card is highlighted, and the caller may add its own controls to each card.
 */
import type { ReactNode } from 'react';
import type { HrLinkedAccount } from '../../../../../common/api/hr';
import { Box, brandColor, cleanTokens, MemberAvatar, panelRadius, ToneChip, Typography, uiColors, WechatBindingBadge } from '../../../kit';

/**
 * The same markup appears in two places, so each has its own attribute names. They are spread as
 * computed keys below because they are known only at run time.
 */
const markers = {
  editor: { list: 'data-linked-account-grid', card: 'data-linked-account-card', primary: 'data-employee-primary-account' },
  detail: {
    list: 'data-linked-account-detail-grid',
    card: 'data-linked-account-detail-card',
    primary: 'data-employee-primary-account-detail',
  },
};

/** An employee's accounts as a row of cards that scrolls sideways. */
export function LinkedAccountCards({
  place,
  accounts,
  primaryUserId,
  actions,
}: {
  place: keyof typeof markers;
  accounts: HrLinkedAccount[];
  primaryUserId?: string;
  /**
   * Called once for each account and placed at the end of its card; without it the cards are for
   * reading only.
   */
  actions?(account: HrLinkedAccount): ReactNode;
}) {
  const marker = markers[place];
  // The list takes the keyboard focus only with two or more accounts, so that the arrow keys can
  // scroll it. A single card needs no extra tab stop.
  return (
    <Box
      component="ul"
      {...{ [marker.list]: '' }}
      aria-label="关联账号列表，可横向滚动"
      tabIndex={accounts.length > 1 ? 0 : undefined}
      sx={{ display: 'flex', gap: 1.5, m: 0, p: 0, pb: 0.5, overflowX: 'auto', scrollSnapType: 'x proximity' }}
    >
      {accounts.map(account => {
        // Without a primaryUserId no card matches, so none gets the brand colours or the chip.
        const isPrimary = account.userId === primaryUserId;
        // Cards never shrink, so that further ones overflow into the scroll area. In a window 390
        // pixels wide a card takes 310; from 500 pixels on it stays at 420.
        return (
          <Box
            component="li"
            key={account.userId}
            {...{ [marker.card]: account.userId }}
            sx={{
              display: 'flex',
              alignItems: 'center',
              gap: 1.25,
              flexShrink: 0,
              width: 'min(420px, 100vw - 80px)',
              height: 78,
              px: 1.5,
              scrollSnapAlign: 'start',
              borderRadius: panelRadius,
              border: `1px solid ${isPrimary ? brandColor.main : uiColors.border}`,
              backgroundColor: isPrimary ? cleanTokens.color.brandSoft : uiColors.surface,
            }}
          >
            <MemberAvatar name={account.displayName} url={account.avatarUrl} size={40} />
            <Box sx={{ flex: 1, minWidth: 0 }}>
              <Typography noWrap sx={{ fontWeight: 600 }}>
                {account.displayName}
              </Typography>
              <Typography noWrap variant="caption" component="div" color="textSecondary">
                {account.loginPhone || account.userId}
              </Typography>
            </Box>
            <WechatBindingBadge bound={account.miniProgramBound} />
            {isPrimary && <ToneChip {...{ [marker.primary]: account.userId }} label="主账号" tone="attention" />}
            {actions?.(account)}
          </Box>
        );
      })}
    </Box>
  );
}
