// What the three lists of the section have in common.
import type { ReactNode } from 'react';
import { codeTable, EmptyBlock, type EmptyBlockProps, type Ledger, ListPanel, LoadFailure, LoadingBlock, PrevNextPager } from '../../kit';

/** The query name of tasks and runs; the task drawer invalidates it too. */
export const scheduledData = 'scheduled-tasks';
const scheduledTaskPageSize = 10;

export const scheduledRunStatusStyles = codeTable({
  running: ['执行中'],
  success: ['成功'],
  failed: ['失败'],
  skipped: ['已跳过'],
});

/** A list is polled while one of its rows is running. */
export const listOptions = <Row,>(statusOf: (row: Row) => string | undefined, failureText = '加载失败') => ({
  pageSize: scheduledTaskPageSize,
  failureText,
  reloadEvery: (rows: Row[]) => rows.some(row => statusOf(row) === 'running') && 4000,
});

export function PagedList<Row>({ ledger, empty, children }: { ledger: Ledger<Row>; empty: EmptyBlockProps; children: ReactNode }) {
  if (ledger.loading)
    return (
      <ListPanel>
        <EmptyBlock icon={<LoadingBlock height={24} />} text="加载中…" />
      </ListPanel>
    );
  if (ledger.rows.length === 0)
    return <ListPanel>{ledger.error ? <LoadFailure onReload={ledger.reload} /> : <EmptyBlock {...empty} />}</ListPanel>;
  return (
    <>
      {children}
      <PrevNextPager
        page={ledger.page}
        totalPages={Math.max(1, Math.ceil(ledger.total / ledger.pageSize))}
        onChange={page => ledger.goTo(page)}
      />
    </>
  );
}
