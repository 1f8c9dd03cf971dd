/*
 * Holds the wallet page's header and summary grid, and a skeleton built from both. Because the
 * loaded page uses the same two, the title and the figures keep their places when the data
 * arrives.
 */
import { Box, PageHeader, Skeleton } from '../../kit';
import { CenterLayout, CenterNavSkeleton, centerCard } from '../../shared/center/CenterLayout';

export const WalletPageHeader = () => <PageHeader title="我的钱包" description="查看账户余额、收支与提现进度，并管理提现银行卡" />;

/** Three figures side by side, and one button. */
export const summaryCard = {
  ...centerCard,
  display: 'grid',
  gridTemplateColumns: { xs: '1fr', sm: 'repeat(3, 1fr) auto' },
  alignItems: 'center',
  gap: 2,
  mb: 1,
} as const;

/**
 * Shares of the width, one for each column of the entries table. They add up to 6.2, so the first
 * column gets 1.6 / 6.2, about 26% of the space left after the gaps.
 */
const columnWidths = [1.6, 0.8, 0.8, 1.1, 1.1, 0.8];
/**
 * With six columns this gives 4 × 6 = 24 placeholder cells.
 */
const placeholderRows = 4;

/**
 * The status role and label announce the loading, which the grey shapes alone cannot do.
 */
export function WalletPageSkeleton() {
  return (
    <CenterLayout
      role="status"
      aria-label="正在加载我的钱包"
      data-wallet-page-skeleton=""
      header={<WalletPageHeader />}
      nav={<CenterNavSkeleton entries={3} />}
    >
      <Box sx={summaryCard}>
        {[0, 1, 2].map(figure => (
          <Skeleton key={figure} variant="rounded" width="70%" height={64} />
        ))}
        <Skeleton variant="rounded" width={88} height={32} />
      </Box>
      <Box sx={{ display: 'flex', justifyContent: 'space-between', mb: 1.5 }}>
        <Skeleton width={96} />
        <Skeleton variant="rounded" width={64} height={28} />
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: columnWidths.map(width => `${width}fr`).join(' '), gap: 2 }}>
        {[...Array(placeholderRows * columnWidths.length).keys()].map(cell => (
          <Skeleton key={cell} height={28} />
        ))}
      </Box>
    </CenterLayout>
  );
}
