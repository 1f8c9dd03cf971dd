/*
 * Lists return requests in a filtered, paged table and lets a reviewer approve or reject the
 * pending ones. The ledger hook owns the filters and loads rows through loadRequests, while the
 * page adds an action column bound to its own review call and to the request whose proof is shown.
 * Picking a request's proof opens a dialog with the remark and photos, and that dialog in turn
 * keeps the index of the photo being previewed.
 */
import { useState } from 'react';
import type { AssetReturnRequest, AssetType } from '../../../../common/api/assets';
import { trimmed, unlessAll } from '../../../../common/api/contract';
import { assetApi } from '../../api';
import {
  Box,
  Button,
  ButtonBase,
  ChoiceFilter,
  type Column,
  codeTable,
  DataTable,
  FilterBar,
  fontSizes,
  ModulePage,
  OverlayFrame,
  RowActions,
  SearchField,
  ToneChip,
  Typography,
  thumbnailUrl,
  toBeijingValue,
  uiColors,
  useLedger,
  useSave,
} from '../../kit';
import { AssetCoverThumb, AssetImageViewer, fillStyle, thumbStyle } from './AssetImages';
import { typeFilters } from './AssetLedgerPage';
import { assetTypes, categoryOf } from './assetForm';

type Status = AssetReturnRequest['status'];
const requestStatuses = codeTable({ pending: ['待审批'], approved: ['已通过'], rejected: ['已驳回', 'neutral'] });
/**
 * The 'all' entry is put in front by hand, since it is a filter choice and not a status a request
 * can have.
 */
const statusFilters = [{ value: 'all', label: '全部状态' }, ...requestStatuses.options];

interface Filters {
  keyword: string;
  assetType: AssetType | 'all';
  status: Status | 'all';
}
const noFilters: Filters = { keyword: '', assetType: 'all', status: 'all' };

/**
 * Filter values are turned into query values here: the keyword goes through trimmed, and the two
 * choices through unlessAll, so that 'all' is not sent as a type or status. A reply without items
 * or total becomes an empty list and 0, which spares the table from handling missing values.
 */
async function loadRequests({ keyword, assetType, status, page, pageSize }: Filters & { page: number; pageSize: number }) {
  const { items, total } = await assetApi.listAssetReturnRequests({
    keyword: trimmed(keyword),
    assetType: unlessAll(assetType) as AssetType | undefined,
    status: unlessAll(status) as Status | undefined,
    page,
    pageSize,
  });
  return { items: items ?? [], total: total ?? 0 };
}

const Small = ({ children }: { children: string }) => <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{children}</Box>;

/** Date and time on two lines, to save width in a table of nine columns. */
function timeOf(instant?: string) {
  // The slices depend on the position of the characters: ten for the date, one separator, then
  // five for hours and minutes. "2026-03-05 14:30" gives "2026-03-05" above "14:30". A request not
  // yet reviewed has no review time and shows a dash.
  const text = instant && toBeijingValue(instant, 'datetime');
  if (!text) return '—';
  return (
    <Box sx={{ whiteSpace: 'nowrap' }}>
      {text.slice(0, 10)}
      <Small>{text.slice(11, 16)}</Small>
    </Box>
  );
}

/**
 * These eight columns need nothing but the row, so they are built once outside the component. The
 * ninth, with the buttons, depends on page state and is appended at render.
 */
const columns: Column<AssetReturnRequest>[] = [
  {
    title: '资产信息',
    width: 220,
    // assetImages are pictures of the asset and supply the cover; the row's images field is a
    // different list, the proof photos sent with the return.
    cell: ({ assetName, assetCode, assetType, assetImages }) => (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.25 }}>
        <AssetCoverThumb asset={{ name: assetName, assetType, images: assetImages }} size={40} />
        <Box sx={{ minWidth: 0, maxWidth: 180 }}>
          <Box sx={{ fontWeight: 600 }}>{assetName}</Box>
          <Small>{assetCode ? `编码 ${assetCode}` : '未填编码'}</Small>
        </Box>
      </Box>
    ),
  },
  { title: '资产类型', cell: ({ assetType }) => <ToneChip table={assetTypes} code={assetType} /> },
  { title: '资产类别', cell: categoryOf },
  {
    title: '申请人',
    cell: ({ applicantName, images }) => (
      <>
        {applicantName || '—'}
        <Small>{images?.length ? `已上传 ${images.length} 张凭证` : '未上传凭证'}</Small>
      </>
    ),
  },
  { title: '申请时间', cell: ({ createdAt }) => timeOf(createdAt) },
  {
    title: '审批人信息',
    cell: ({ reviewerName, reviewRemark }) => (
      <Box sx={{ maxWidth: 104 }}>
        {reviewerName || '—'}
        {reviewRemark && <Small>{reviewRemark}</Small>}
      </Box>
    ),
  },
  { title: '审批时间', cell: ({ reviewedAt }) => timeOf(reviewedAt) },
  { title: '状态', cell: ({ status }) => <ToneChip table={requestStatuses} code={status} /> },
];

/** Members' return requests, to be approved or rejected. */
export function AssetRequestsPage() {
  const ledger = useLedger('asset-requests', loadRequests, noFilters, { failureText: '资产申请加载失败' });
  const { filters } = ledger;
  // Holds the whole request, not its id, so the dialog can draw from it without another load.
  // Undefined means the dialog is closed.
  const [shown, show] = useState<AssetReturnRequest>();
  // One save serves both decisions, told apart by the approved flag, which also picks the success
  // message. It names 'assets' next to 'asset-requests' because an approval puts the asset back
  // into stock. idOf ties a running call to its request, which lets the table mark the right row
  // through busyIds.
  const review = useSave(
    ['asset-requests', 'assets'],
    ({ id, approved }: { id: string; approved: boolean }, call) => assetApi.reviewAssetReturnRequest(id, approved, call.requestKey),
    {
      idOf: ({ id }) => id,
      success: (_, { approved }) => (approved ? '审批通过，资产已入库' : '已驳回归还申请'),
      failure: '审批失败',
    },
  );

  const actions: Column<AssetReturnRequest> = {
    title: '操作',
    key: 'action',
    fixed: 'right',
    // While a review runs, busy disables the decision buttons in every row, but only the row whose
    // id is in busyIds changes its label to the progress text.
    cell: request => {
      const pending = request.status === 'pending';
      // A decided request without photos has nothing to offer, so it gets a dash. One approved
      // with two photos still gets the proof button, and a pending one gets the decision buttons
      // with or without photos.
      if (!pending && !request.images?.length) return '—';
      return (
        <RowActions>
          {request.images?.length > 0 && (
            <Button color="inherit" onClick={() => show(request)}>
              查看凭证
            </Button>
          )}
          {pending && (
            <>
              <Button color="error" disabled={review.busy} onClick={() => review.run({ id: request.id, approved: false })}>
                驳回
              </Button>
              <Button disabled={review.busy} onClick={() => review.run({ id: request.id, approved: true })}>
                {review.busyIds.has(request.id) ? '处理中…' : '通过'}
              </Button>
            </>
          )}
        </RowActions>
      );
    },
  };

  return (
    <ModulePage title="资产申请" description="审批团队成员提交的归还申请；审批通过后，对应资产自动回到空闲库存。">
      <FilterBar data-asset-request-filter-bar="" role="search" aria-label="筛选资产申请">
        <SearchField
          value={filters.keyword}
          onSearch={keyword => ledger.search({ keyword })}
          placeholder="搜索资产名称、编码或申请人"
          label="搜索资产申请"
          buttonText="搜索"
        />
        <ChoiceFilter
          label="资产类型"
          value={filters.assetType}
          options={typeFilters}
          onChange={assetType => ledger.filter({ assetType })}
        />
        <ChoiceFilter label="审批状态" value={filters.status} options={statusFilters} onChange={status => ledger.filter({ status })} />
      </FilterBar>
      <DataTable
        label="资产申请列表"
        align="left"
        dense
        ledger={ledger}
        columns={[...columns, actions]}
        whileLoading="replace"
        pagerLook={{ 'data-asset-request-pagination': '' }}
        empty={narrowed =>
          narrowed
            ? { title: '没有找到匹配的资产申请', description: '可以调整关键词、资产类型或审批状态后重新查找。' }
            : { title: '暂无资产申请', description: '团队成员提交归还申请后，会在这里等待审批。' }
        }
      />
      {shown && <AssetReturnProofDialog request={shown} onClose={() => show(undefined)} />}
    </ModulePage>
  );
}

/** The remark and photos of a return request. */
function AssetReturnProofDialog({ request, onClose }: { request: AssetReturnRequest; onClose(): void }) {
  // Null stands for no preview, since 0 is a valid index and means the first photo. Test against
  // null, not for truthiness.
  const [previewed, preview] = useState<number | null>(null);
  // Images are read without a guard below. That holds because the page opens this dialog only from
  // a button drawn when the request has at least one image; another caller must keep to the same
  // condition.
  const { remark, images } = request;
  const applicant = request.applicantName || '申请人';
  return (
    <OverlayFrame
      title="归还凭证"
      subtitle={`${applicant}提交的归还信息`}
      closeLabel="关闭归还凭证"
      onClose={onClose}
      footer={close => (
        <Button variant="outlined" color="inherit" onClick={close}>
          关闭
        </Button>
      )}
    >
      <Box data-asset-return-proof-remark="" sx={{ mb: 2.5, px: 2, py: 1.5, borderRadius: '8px', backgroundColor: uiColors.canvas }}>
        <Box sx={{ mb: 0.5, fontSize: fontSizes.caption, fontWeight: 600, color: uiColors.muted }}>归还备注</Box>
        <Box sx={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>{remark || '申请人未填写归还备注'}</Box>
      </Box>
      <Typography component="h3" variant="body1" sx={{ mb: 1, fontWeight: 600 }}>
        归还凭证
        <Typography component="span" variant="caption" color="textSecondary" sx={{ ml: 1 }}>
          共 {images.length} 张，点击图片预览
        </Typography>
      </Typography>
      <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(140px, 1fr))', gap: 1.5 }}>
        {images.map(({ fileUrl, fileName }, index) => {
          // Numbers shown to people start at 1, so index 0 is read out as photo 1. The index is
          // also part of the key, which keeps two entries with the same URL distinct.
          const name = `归还凭证第 ${index + 1} 张`;
          return (
            <ButtonBase key={`${index}:${fileUrl}`} aria-label={`预览${name}`} onClick={() => preview(index)} sx={proofStyle}>
              <Box component="img" src={thumbnailUrl(fileUrl, 320)} alt={fileName || name} sx={fillStyle} />
              <span>点击预览</span>
            </ButtonBase>
          );
        })}
      </Box>
      <AssetImageViewer images={images} initialIndex={previewed} title={`${applicant}提交的归还凭证`} onClose={() => preview(null)} />
    </OverlayFrame>
  );
}

/**
 * The spread comes first so that the width and height here override those of the thumbnail. The
 * overlay selector leaves out the ripple because ButtonBase draws it in a span of its own, which
 * would otherwise be styled as a dark cover too. Focus reveals the overlay as hovering does, so
 * keyboard users see the hint.
 */
const proofStyle = {
  ...thumbStyle,
  position: 'relative',
  width: '100%',
  height: 'auto',
  aspectRatio: '1',
  '& > span:not(.MuiTouchRipple-root)': {
    position: 'absolute',
    inset: 0,
    display: 'grid',
    placeItems: 'center',
    color: uiColors.surface,
    backgroundColor: 'rgba(31, 41, 55, 0.45)',
    opacity: 0,
    transition: 'opacity 160ms',
  },
  '&:hover > span:not(.MuiTouchRipple-root), &:focus-visible > span:not(.MuiTouchRipple-root)': { opacity: 1 },
} as const;
