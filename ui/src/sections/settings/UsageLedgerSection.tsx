import { useState } from 'react';
import { listUserLedger, type UserLedgerEntry } from '../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  codeTable,
  currentBeijingValue,
  EmptyState,
  LoadFailure,
  PageHeader,
  RegionalLoading,
  Stack,
  toBeijingValue,
  useInfiniteList,
} from '../../kit';
import { captionLook, Rows, rowLook, Titled } from './settingsControls';

const entryTypes = codeTable({
  consume: ['算力消耗'],
  refund: ['算力退回'],
  grant: ['算力赠送'],
  recharge: ['算力充值'],
  adjust: ['算力调整'],
});
const grouped = (credits: number | string = 0) => Number(credits).toLocaleString('zh-CN');

/** The team's computing credits, month by month and day by day. */
export function UsageLedgerSection() {
  const [month, setMonth] = useState(() => currentBeijingValue('month'));
  const { items, extra, loading, error, hasMore, loadMore } = useInfiniteList({
    name: 'usage-ledger',
    resetKey: month,
    errorMessage: '加载失败',
    async fetchPage(page) {
      const { entries, daySummary = [], hasMore } = await listUserLedger({ page, pageSize: 30, month });
      return { items: entries, hasMore: !!hasMore, extra: daySummary };
    },
  });
  const dayOf = ({ createdAt }: UserLedgerEntry) => toBeijingValue(createdAt, 'date');
  const picker = (
    <BeijingDateTimePicker
      mode="month"
      size="small"
      ariaLabel="月份"
      value={month}
      onChange={next => setMonth(next || month)}
      style={{ width: 168 }}
    />
  );

  return (
    <Stack spacing={1.5}>
      <PageHeader heading="h2" title="算力明细" actions={picker} />
      {[...new Set(items.map(dayOf))].map(day => {
        const sums = extra?.find(summary => summary.day === day);
        return (
          <section key={day}>
            <Box sx={{ ...captionLook, display: 'flex', justifyContent: 'space-between', mb: 0.75 }}>
              <b>{day}</b>+{grouped(sums?.added)} / -{grouped(sums?.deducted)}
            </Box>
            <Rows>
              {items
                .filter(entry => dayOf(entry) === day)
                .map(entry => (
                  <Entry key={entry.id} entry={entry} />
                ))}
            </Rows>
          </section>
        );
      })}
      {items.length === 0 && loading && <RegionalLoading />}
      {items.length === 0 && !loading && error && (
        <Rows>
          <LoadFailure onReload={loadMore} />
        </Rows>
      )}
      {items.length === 0 && !loading && !hasMore && (
        <Rows>
          <EmptyState compact title="本月暂无算力记录" description="产生算力消耗后，会在这里展示明细。" />
        </Rows>
      )}
      {items.length > 0 && hasMore && (
        <Button variant="text" disabled={loading} onClick={loadMore}>
          {loading ? '加载中…' : '加载更多'}
        </Button>
      )}
      {items.length > 0 && !hasMore && <Box sx={{ ...captionLook, textAlign: 'center' }}>没有更多了</Box>}
    </Stack>
  );
}

function Entry({ entry }: { entry: UserLedgerEntry }) {
  const added = Number(entry.amount) >= 0;
  const operator = entry.operatorDisplayName || entry.operator?.displayName || (entry.operatorUserId ? '成员操作' : '栖梧AI');
  const time = <Box sx={captionLook}>{toBeijingValue(entry.createdAt, 'time')}</Box>;
  return (
    <Box sx={rowLook}>
      <Titled title={entry.applicationName || entry.displayTitle || entryTypes.label(entry.type)} chips={time}>
        <div>{entry.usageItem || entry.displayReason || entry.note || '算力变动'}</div>
        <div>执行人：{operator}</div>
      </Titled>
      <Box sx={{ fontWeight: 600, color: added ? 'success.main' : 'error.main' }}>
        {added && '+'}
        {grouped(entry.amount)}
      </Box>
    </Box>
  );
}
