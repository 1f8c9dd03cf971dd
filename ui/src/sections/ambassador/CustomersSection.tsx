/*
 * Shows the customers who registered in a chosen month, below the figures of that month and of all
 * time. The month is the one shared state: it is the id of the statistics record and the reset key
 * of the list, so a new choice loads both again. They are separate requests, so either can fail or
 * be slow while the other is shown.
 */
import { useState } from 'react';
import { type AmbassadorCustomer, type AmbassadorStatistics, ambassadorApi } from '../../api/ambassador';
import {
  BeijingDateTimePicker,
  Box,
  type Column,
  DataTable,
  formatBeijingDateTime,
  formatYuanFromCents,
  panelRadius,
  RecordBody,
  uiColors,
  useInfiniteList,
  useRecord,
} from '../../kit';
import { AmbassadorCard, AmbassadorStat, AmbassadorStatRow, EndlessRows, growingTable, type ScrollRoot } from './ambassadorLayout';
import { currentBeijingMonth, customerDisplayName } from './ambassadorTexts';

const columns: Column<AmbassadorCustomer>[] = [
  { title: '客户', cell: customer => customerDisplayName(customer.enterpriseName, customer.contactName, customer.subjectType) },
  { title: '注册时间', cell: customer => formatBeijingDateTime(customer.createdAt) },
  { title: '累计付费', align: 'right', cell: customer => formatYuanFromCents(customer.paidAmountCents) },
];

export function CustomersSection({ scrollRoot }: { scrollRoot: ScrollRoot }) {
  // The function is passed and not called, so React runs it for the first render only.
  const [month, setMonth] = useState(currentBeijingMonth);
  const statistics = useRecord('ambassador-statistics', month, () => ambassadorApi.getStatistics({ month }));
  const list = useInfiniteList({
    name: 'ambassador-customers',
    resetKey: month,
    errorMessage: '客户加载失败',
    // The month goes with each page, so that later pages continue the same selection as the first.
    fetchPage: page => ambassadorApi.listCustomers({ month, page }),
  });
  // A cleared picker gives an empty value, which falls back to the current month. The requests are
  // therefore not sent with a blank month.
  const picker = (
    <BeijingDateTimePicker
      mode="month"
      size="small"
      ariaLabel="注册月份"
      style={{ width: 168 }}
      value={month}
      onChange={next => setMonth(next || currentBeijingMonth())}
    />
  );
  return (
    <AmbassadorCard title="我的客户" subtitle="通过你的二维码注册的客户" control={picker}>
      <RecordBody record={statistics} minHeight={110}>
        {value => <Statistics {...value} />}
      </RecordBody>
      <EndlessRows list={list} emptyText="该月暂无注册客户" scrollRoot={scrollRoot}>
        <DataTable label="客户" rows={list.items} scroll={growingTable} columns={columns} empty={{ title: '该月暂无注册客户' }} />
      </EndlessRows>
    </AmbassadorCard>
  );
}

/**
 * From lg on, the three figures share the width equally and the totals get a fixed 240px. Below
 * that, the four cells form two rows of two.
 */
const statisticsLook = {
  display: 'grid',
  gridTemplateColumns: { xs: '1fr 1fr', lg: 'repeat(3, 1fr) 240px' },
  alignItems: 'center',
  gap: 2,
  p: 2,
  mb: 2,
  borderRadius: panelRadius,
  backgroundColor: uiColors.canvas,
} as const;

/**
 * Takes both sets of figures from one answer: the month as large numbers, the totals as compact
 * rows in the fourth cell.
 */
function Statistics({ month, total }: { month: AmbassadorStatistics; total: AmbassadorStatistics }) {
  return (
    <Box sx={statisticsLook}>
      <AmbassadorStat label="当月注册客户" value={month.registeredCount} />
      <AmbassadorStat label="其中付费客户" value={month.paidCustomerCount} />
      <AmbassadorStat label="付费金额" value={formatYuanFromCents(month.paidAmountCents)} accent />
      <div>
        <AmbassadorStatRow label="全部注册客户" value={total.registeredCount} />
        <AmbassadorStatRow label="全部付费客户" value={total.paidCustomerCount} />
        <AmbassadorStatRow label="全部付费金额" value={formatYuanFromCents(total.paidAmountCents)} />
      </div>
    </Box>
  );
}
