/*
 * Loads and shows how customers use shared applications: totals for a range of days and a paged,
 * searchable table of installations. One hook makes one request for both, so the tiles and the
 * table are fed by the same ledger and must be given the same `usage`. Without an application id
 * it covers all applications; the detail page passes one and shows a skeleton until the first
 * read. The range belongs to the caller and enters the ledger as part of its filters.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import type { DeveloperSaasApplication, DeveloperSaasInstallation } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import {
  BackIcon,
  BeijingDateTimePicker,
  Box,
  Button,
  type Column,
  codeTable,
  copyText,
  DataTable,
  failingWith,
  fontSizes,
  formatLocalDateTime,
  NoticeAlert,
  oneLine,
  PageHeader,
  SearchField,
  Skeleton,
  StatCard,
  ToneChip,
  toast,
  useLedger,
} from '../../kit';
import { type DateRange, orDefaultRange, rangeToQuery } from './dateRange';

/**
 * `active` and `retired` share a label on purpose of display only; the codes stay distinct. The
 * last argument is the label that DeploymentStatusCell compares with to recognize a deployment in
 * progress.
 */
const deploymentStates = codeTable(
  {
    removed: ['已移除'],
    active: ['部署成功'],
    retired: ['部署成功'],
    failed: ['部署失败'],
    pending: ['待部署'],
  },
  '部署中',
);
/**
 * An undefined count becomes "0", and 1234567 becomes "1,234,567". The default covers undefined
 * only, not null.
 */
const grouped = (count = 0) => count.toLocaleString('zh-CN');
const caption = { fontSize: fontSizes.caption, color: 'text.secondary' } as const;

type Usage = ReturnType<typeof useCustomerUsage>;

/** The customers of one shared application, or of all, with the totals for a range of days. */
export function useCustomerUsage(appId: string | undefined, range: DateRange) {
  const failure = appId
    ? { totals: '应用统计加载失败', customers: '客户明细加载失败' }
    : { totals: '开发者数据加载失败，请稍后重试', customers: '客户使用明细加载失败，请稍后重试' };
  // Set after the first successful response and kept for the life of the component. It is a ref
  // because it only chooses an error text and need not cause a render.
  const hasLoaded = useRef(false);
  // For one application, a failure before any success means the whole page failed to open.
  // Otherwise page 2, or page 1 with a search text, blames the customer list, while page 1 without
  // a search blames the totals.
  function failureText({ page, enterpriseSearch }: { page: number; enterpriseSearch: string }) {
    if (appId && !hasLoaded.current) return '应用详情加载失败';
    return page > 1 || enterpriseSearch ? failure.customers : failure.totals;
  }
  return useLedger(
    'customer-usage',
    async ({ start, end, ...query }) => {
      // The days are split off and converted by rangeToQuery; the remaining filters and paging go
      // to the server as they are. The failure text is worked out when the request starts, not
      // when it fails.
      const { enterprises, enterprisePagination, totals } = await enterpriseApi
        .getDeveloperSaasAnalytics({
          ...query,
          ...rangeToQuery({ start, end }),
        })
        .catch(failingWith(failureText(query)));
      hasLoaded.current = true;
      return { items: enterprises, total: enterprisePagination.total, extra: totals };
    },
    { appId, ...range, enterpriseSearch: '' },
    {
      pageSize: 10,
      idOf: ({ installationId }) => installationId,
      failure: 'notice',
    },
  );
}

/**
 * The picker's value passes through orDefaultRange first, so the caller receives that result and
 * not the raw selection.
 */
export function RangeField({ range, onChange }: { range: DateRange; onChange(range: DateRange): void }) {
  return (
    <BeijingDateTimePicker
      mode="date-range"
      ariaLabel="统计时间"
      value={range}
      onChange={next => onChange(orDefaultRange(next))}
      style={{ width: 250 }}
    />
  );
}

/** `showsFailure`: show a failed load here, because no table on screen does. */
export function UsageSummaryTiles({ usage, showsFailure, children }: { usage: Usage; showsFailure?: boolean; children: ReactNode }) {
  // Nothing stands in for the tiles until there are totals. Totals already held stay visible at
  // half opacity during a reload.
  return (
    <Box sx={{ mb: 2 }}>
      <PageHeader level="section" title="使用概况" actions={children} />
      {showsFailure && usage.error && (
        <NoticeAlert severity="error" sx={{ mb: 1.5 }}>
          {usage.error}
        </NoticeAlert>
      )}
      {usage.extra && (
        <Box aria-busy={usage.loading} sx={{ display: 'flex', gap: 1.5, opacity: usage.loading ? 0.5 : 1 }}>
          <StatCard label="使用客户" value={grouped(usage.extra.installedEnterprises)} />
          <StatCard label="消耗算力" value={grouped(usage.extra.chargedCredits)} />
        </Box>
      )}
    </Box>
  );
}

export function UsageSummarySkeleton() {
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1.5 }}>
      <Skeleton variant="rounded" height={72} />
      <Skeleton variant="rounded" height={72} />
    </Box>
  );
}

/**
 * The chip shows the installation's present state and the line below it the latest attempt, and
 * the two may differ: an `active` installation whose newest entry is `failed` shows success above
 * and the failed version below, with a button to copy its error.
 */
function DeploymentStatusCell({ installation: { deploymentStatus, deploymentHistory } }: { installation: DeveloperSaasInstallation }) {
  // Relies on the history being ordered newest first; an empty history leaves out the second line.
  const [newest] = deploymentHistory;
  // Judged by label, because progress has no code of its own in the table: all five listed codes
  // have other labels.
  const running = deploymentStates.label(deploymentStatus) === '部署中';
  return (
    <>
      <ToneChip table={deploymentStates} code={deploymentStatus} tone={running ? 'warning' : undefined} />
      {newest && (
        <Box sx={{ ...caption, display: 'flex', alignItems: 'center', gap: 0.5, mt: 0.25, whiteSpace: 'nowrap' }}>
          {newest.displayVersion} · {deploymentStates.label(newest.status)}
          {newest.status === 'failed' && newest.errorMessage && (
            <Button
              size="small"
              variant="text"
              onClick={() => copyText(newest.errorMessage, '错误信息已复制')}
              sx={{ height: 20, minHeight: 0, px: 0.5 }}
            >
              复制错误
            </Button>
          )}
        </Box>
      )}
    </>
  );
}

/** With `onOpenApplication` the rows cover all applications, and each row names its application. */
export function CustomerTable({
  title,
  usage,
  onOpenApplication,
}: {
  title: string;
  usage: Usage;
  onOpenApplication?(appId: string): void;
}) {
  const customer = ({ enterpriseName, appName, displayVersion, installedAt }: DeveloperSaasInstallation) => {
    // The application's name is needed only where rows of different applications are mixed.
    const what = onOpenApplication ? `${appName} · ${displayVersion}` : displayVersion;
    return (
      <>
        <Box title={enterpriseName} sx={{ ...oneLine, fontWeight: 500 }}>
          {enterpriseName}
        </Box>
        <Box title={what} sx={{ ...oneLine, ...caption }}>
          {what} · 添加于 {formatLocalDateTime(installedAt)}
        </Box>
      </>
    );
  };
  const columns: Column<DeveloperSaasInstallation>[] = [
    { title: '客户', width: 340, cell: customer },
    { title: '部署状态', width: 200, cell: installation => <DeploymentStatusCell installation={installation} /> },
    { title: '消耗算力', width: 100, align: 'right', cell: ({ chargedCredits }) => grouped(chargedCredits) },
  ];
  // The array is built anew on each render, so this push cannot add the column twice.
  if (onOpenApplication)
    columns.push({
      title: '操作',
      width: 104,
      // A removed installation gets a dash instead of a link to its application.
      cell: ({ deploymentStatus, appId }) =>
        deploymentStatus === 'removed' ? (
          '—'
        ) : (
          <Button
            size="small"
            variant="text"
            sx={{ fontSize: fontSizes.caption, fontWeight: 500 }}
            onClick={() => onOpenApplication(appId)}
          >
            查看应用
          </Button>
        ),
    });
  // The text is stored in the ledger's filters, from where it reaches both the request and the
  // choice of failure text.
  const search = (
    <SearchField
      value={usage.filters.enterpriseSearch}
      onSearch={enterpriseSearch => usage.filter({ enterpriseSearch })}
      placeholder="搜索客户名称"
      buttonText="搜索"
    />
  );
  return (
    <>
      <PageHeader level="section" title={title} actions={search} />
      <DataTable
        label={title}
        ledger={usage}
        rowKey="installationId"
        columns={columns}
        empty={narrowed => ({ title: narrowed ? '没有匹配的客户' : '还没有客户安装' })}
      />
    </>
  );
}

interface AppUsageDetailProps {
  application: DeveloperSaasApplication;
  range: DateRange;
  onRange(range: DateRange): void;
  onClose(): void;
}

export function AppUsageDetail({ application, range, onRange, onClose }: AppUsageDetailProps) {
  const usage = useCustomerUsage(application.id, range);
  // Only an error before the first successful read counts as an opening error and raises a toast;
  // after that this is undefined.
  const openingError = usage.read ? undefined : usage.error;
  useEffect(() => {
    if (openingError) toast.error(openingError);
  }, [openingError]);
  const back = (
    <Button variant="outlined" color="inherit" startIcon={<BackIcon />} onClick={onClose}>
      返回
    </Button>
  );
  // The skeleton is for the first load only. Later loads, such as after a change of range, keep
  // the tiles and table mounted, and so does a failed first load, which leaves the range field
  // usable.
  return (
    <>
      <PageHeader heading="h2" title={application.name} description={application.description} actions={back} />
      {usage.loading && !usage.read ? (
        <Box role="status" aria-label="正在加载应用详情" sx={{ display: 'grid', gap: 1.5 }}>
          <UsageSummarySkeleton />
          <Skeleton width={160} height={32} />
          {[1, 2, 3, 4].map(row => (
            <Skeleton key={row} variant="rounded" height={48} />
          ))}
        </Box>
      ) : (
        <>
          <UsageSummaryTiles usage={usage}>
            <RangeField range={range} onChange={onRange} />
          </UsageSummaryTiles>
          <CustomerTable title="安装客户" usage={usage} />
        </>
      )}
    </>
  );
}
