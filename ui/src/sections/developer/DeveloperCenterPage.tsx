/*
 * Builds the developer centre: navigation on one side and, beside it, shared applications,
 * customer usage, verification or the detail of one application. DeveloperCenterContent owns the
 * view, both date ranges and the loaded data, and hands them down, so they survive a change of
 * view. Navigation values such as "applications:listed" carry a view and a status filter in one
 * string. Without the sharing capability, a notice that leads back takes the place of the whole
 * page.
 */
import { useState } from 'react';
import type { DeveloperSaasApplication, SharedApplicationFilter } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import {
  ApplicationsIcon,
  BackIcon,
  Box,
  Button,
  type CenterNavEntry,
  ConfirmDialog,
  MembersIcon,
  Skeleton,
  sentenceOf,
  ToneChip,
  toast,
  useLedger,
  useRecord,
} from '../../kit';
import { CenterPage } from '../../shared/center/CenterPage';
import { DeveloperCapabilityCatalog } from './CapabilityCatalog';
import { AppUsageDetail, CustomerTable, RangeField, UsageSummarySkeleton, UsageSummaryTiles, useCustomerUsage } from './CustomerUsage';
import { defaultRange } from './dateRange';
import { AllIcon, CapabilityIcon, DelistedIcon, ListedIcon, RejectedIcon, ReviewingIcon, VerificationIcon } from './icons';
import { type SharedApplications, SharedApplicationsView } from './SharedApplicationsView';
import { VerificationView, verificationStates } from './VerificationView';

interface DeveloperCenterProps {
  /** The page is remounted when it changes. */
  guideStorageScope?: string;
  onReturnToApplications(): void;
  onOpenCodeDevelopment(): void;
  onRequestAiMarketplace(application: DeveloperSaasApplication): void;
}

/**
 * The first entry of each row is both the filter sent to the list and the key of its count. Until
 * the counts have arrived a label shows 0, as in "审核中 0".
 */
const filters: [SharedApplicationFilter, string, CenterNavEntry['icon']][] = [
  ['all', '全部', AllIcon],
  ['reviewing', '审核中', ReviewingIcon],
  ['listed', '已上架', ListedIcon],
  ['rejected', '未通过', RejectedIcon],
  ['delisted', '已下架', DelistedIcon],
];

/**
 * The failure is recognised by its exact text. If the server's wording changes, the page shows an
 * ordinary loading failure instead of the notice.
 */
const isSharingCapabilityError = (message?: string) => message === '当前企业未开通应用分享能力';

/** Where a team offers its code applications to other teams and follows their use. */
export default function DeveloperCenterPage({ saasSharingEnabled, ...props }: DeveloperCenterProps & { saasSharingEnabled: boolean }) {
  // Returning here keeps the content unmounted, so none of its requests are sent for a team
  // without the capability.
  if (!saasSharingEnabled) return <SharingCapabilityNotice onLeave={props.onReturnToApplications} />;
  // A new key discards all state below it, including the open detail, the chosen view and both
  // ranges.
  return <DeveloperCenterContent key={props.guideStorageScope} {...props} />;
}

function DeveloperCenterContent({ onReturnToApplications, ...callbacks }: DeveloperCenterProps) {
  const [view, setView] = useState('applications');
  const [range, setRange] = useState(defaultRange);
  // Separate from the overview's range, so changing the period inside a detail leaves the tiles
  // and the customer table as they were.
  const [detailRange, setDetailRange] = useState(defaultRange);
  const [detail, setDetail] = useState<DeveloperSaasApplication>();
  const [catalogOpen, setCatalogOpen] = useState(false);
  // Loaded at this level because the navigation badge needs it in every view. VerificationView
  // receives the same record and does not load it again.
  const identity = useRecord('developer-identity', 'own', () => enterpriseApi.getDeveloperIdentity(), {
    failureText: '开发者认证状态加载失败',
  });
  const usage = useCustomerUsage(undefined, range);
  const applications = useSharedApplications();

  // The customer table hands over just an id, so the application is fetched first. The answer is
  // searched for the exact id, and an application that is missing or not yet shared ends in a
  // toast, leaving the current view in place.
  async function openAppUsageDetailById(appId: string) {
    try {
      const answer = await enterpriseApi.listDeveloperSaasApplications({ appId, page: 1, pageSize: 10, status: 'all' });
      const application = answer.applications.find(({ id }) => id === appId);
      if (!application) throw new Error('对应的第三方 AI 应用不存在');
      if (application.sharingStatus !== 'ready') throw new Error('请先将应用添加为第三方 AI 应用');
      setDetail(application);
    } catch (error) {
      toast.error(sentenceOf(error, '应用详情加载失败'));
    }
  }
  function navigate(value: string) {
    // "applications:listed" gives the view "applications" and the status "listed". "enterprises"
    // has no second part, so the list keeps its last filter for the way back.
    const [next, status] = value.split(':');
    // An open detail takes precedence over every view in content(), so without this line the
    // navigation would appear to do nothing.
    setDetail(undefined);
    setView(next);
    if (status) applications.filter({ status: status as SharedApplicationFilter });
  }

  // The server can deny the capability even when the property grants it. A denial from either
  // request is enough to replace the page.
  if ([applications.error, usage.error].some(isSharingCapabilityError)) return <SharingCapabilityNotice onLeave={onReturnToApplications} />;
  const children = filters.map(([filter, label, icon]) => ({
    icon,
    value: `applications:${filter}`,
    label: `${label} ${applications.extra?.[filter] ?? 0}`,
  }));
  // No verification and an identity still loading both give "none". The badge therefore waits for
  // identity.value, or it would ask for verification before the answer is known.
  const identityStatus = identity.value?.verification?.status ?? 'none';
  // Once approved, the status needs no more attention.
  const quiet = identityStatus === 'approved' ? { backgroundColor: 'transparent', borderColor: 'currentColor' } : undefined;
  const badge = identity.value && <ToneChip table={verificationStates} code={identityStatus} sx={quiet} />;
  const items: CenterNavEntry[] = [
    { value: 'applications', label: '我开放的应用', icon: ApplicationsIcon, children },
    { value: 'enterprises', label: '客户使用明细', icon: MembersIcon },
    { value: 'verification', label: '开发者认证', icon: VerificationIcon, badge },
  ];

  // The order of the cases matters: a detail covers everything, and verification comes before the
  // loading check because it does not depend on the applications or the usage.
  function content() {
    if (detail)
      return (
        <AppUsageDetail
          key={detail.id}
          application={detail}
          range={detailRange}
          onRange={setDetailRange}
          onClose={() => setDetail(undefined)}
        />
      );
    if (view === 'verification') return <VerificationView identity={identity} />;
    // The skeleton stands in for a first load. Data that has been read once stays on screen while
    // it loads again.
    if ([applications, usage].some(({ read, loading }) => loading && !read)) return <DeveloperCenterSkeleton />;
    // Tiles and customer table read the same usage, so one range governs both. In the customer
    // view the tiles leave the failure message out.
    return (
      <>
        <UsageSummaryTiles usage={usage} showsFailure={view !== 'enterprises'}>
          <RangeField range={range} onChange={setRange} />
        </UsageSummaryTiles>
        {view === 'enterprises' ? (
          <CustomerTable title="客户使用明细" usage={usage} onOpenApplication={openAppUsageDetailById} />
        ) : (
          <SharedApplicationsView applications={applications} onOpenDetail={setDetail} {...callbacks} />
        )}
      </>
    );
  }

  // For the applications view, the navigation value is put together again from the ledger's own
  // filter, so the highlighted entry follows the list that is shown.
  return (
    <CenterPage
      title="开发者中心"
      description="把已发布的应用开放给其他团队，跟进审核与使用情况"
      actions={
        <>
          <Button variant="text" color="inherit" startIcon={<BackIcon />} onClick={onReturnToApplications}>
            返回 AI 应用
          </Button>
          <Button variant="outlined" startIcon={<CapabilityIcon />} onClick={() => setCatalogOpen(true)}>
            团队能力
          </Button>
        </>
      }
      nav={{
        label: '开发者中心分类',
        items,
        value: view === 'applications' ? `applications:${applications.filters.status}` : view,
        onChange: navigate,
      }}
    >
      {content()}
      {catalogOpen && <DeveloperCapabilityCatalog onClose={() => setCatalogOpen(false)} />}
    </CenterPage>
  );
}

/**
 * Sharing and submitting pass this same ledger name to useSave. Keep the names equal, since they
 * tie those saves to this list.
 */
function useSharedApplications(): SharedApplications {
  return useLedger(
    'shared-applications',
    async query => {
      // The scope stands after the spread, so a query cannot replace it. The counts travel as
      // extra and feed the navigation labels as well as the check for a team that has shared
      // nothing.
      const { applications, pagination, statusCounts } = await enterpriseApi.listDeveloperSaasApplications({ ...query, scope: 'saas' });
      return { items: applications, total: pagination.total, extra: statusCounts };
    },
    { status: 'all' as SharedApplicationFilter },
    { pageSize: 10, failure: 'notice', failureText: '第三方 AI 应用加载失败，请稍后重试' },
  );
}

function DeveloperCenterSkeleton() {
  return (
    <Box role="status" aria-label="正在加载开发者中心" sx={{ display: 'grid', gap: 2 }}>
      <UsageSummarySkeleton />
      <Skeleton width={160} height={32} />
      {[1, 2, 3].map(card => (
        <Skeleton key={card} variant="rounded" height={104} />
      ))}
    </Box>
  );
}

/**
 * Confirming and closing both leave, because no usable page lies behind the notice.
 */
function SharingCapabilityNotice({ onLeave }: { onLeave(): void }) {
  return (
    <ConfirmDialog
      open
      hideCancel
      appearance="notice"
      title="尚未开通应用上架能力"
      message="当前企业尚未开通将应用上架到应用市场及向其他企业分享的能力。如需使用，请联系平台管理员开通。开通后，应用仍需通过平台审核才能上架。"
      confirmText="返回 AI 应用"
      onConfirm={onLeave}
      onClose={onLeave}
    />
  );
}
