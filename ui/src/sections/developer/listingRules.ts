import type { DeveloperMarketplaceCategory, DeveloperSaasApplication, ListingMaterials } from '../../../../common/api/developer';

export const maxImages = 6;
const maxDescriptionLength = 120;

export interface MarketplaceSubmissionForm extends ListingMaterials {
  categoryKey: string;
}

/** An application's marketplace status as its card shows it, and the available next steps. */
export function listingStateOf(application: DeveloperSaasApplication) {
  const { latestVersion, latestPublishedRelease, marketplaceListingStatus: listing, marketplaceSubmissionStatus: submission } = application;
  const ready = application.sharingStatus === 'ready';
  const listed = listing === 'listed';
  const newerReleaseWaiting = !!latestPublishedRelease && latestPublishedRelease.sourceReleaseId !== latestVersion?.sourceReleaseId;
  const rejectedLatest =
    submission === 'rejected' && application.marketplaceSubmissionVersionId === latestVersion?.id && !newerReleaseWaiting;
  const hasUnlistedVersion = newerReleaseWaiting || application.marketplaceListingVersionId !== latestVersion?.id;
  const texts: [boolean, string][] = [
    [!ready, '可添加为第三方 AI 应用'],
    [listed && submission === 'pending', '应用广场已上架 · 新版审核中'],
    [listed && submission === 'rejected', ''],
    [submission === 'pending', '公开上架审核中'],
    [submission === 'rejected', '公开上架未通过'],
    [listed, '已上架'],
    [listing === 'suspended' || listing === 'delisted', '应用广场已下架'],
  ];
  const needsAttention = ready && (submission === 'rejected' || listing === 'suspended');
  return {
    text: texts.find(([holds]) => holds)?.[1] ?? '尚未提交公开上架',
    color: needsAttention ? 'warning.main' : !ready || listed ? 'success.main' : 'text.secondary',
    newerReleaseWaiting,
    rejectedLatest,
    maySubmit: !!latestVersion && submission !== 'pending' && !rejectedLatest && hasUnlistedVersion,
  };
}

export function reviewWarnings(application: DeveloperSaasApplication): string[] {
  const warnings: string[] = [];
  if (application.marketplaceSubmissionStatus === 'rejected') {
    const version = application.marketplaceSubmissionVersionDisplay || '该版本';
    const note = application.marketplaceSubmissionReviewNote || '平台未填写审核说明';
    warnings.push(`${version}审核未通过：${note}。该版本不能再次提交，请发布新版本后重新提审。`);
  }
  if (application.marketplaceListingStatus === 'suspended' && application.marketplaceReviewNote)
    warnings.push(application.marketplaceReviewNote);
  return warnings;
}

/** Where a formal release would have its introduction page; empty for an address that customers must not be sent to. */
export function introductionPageUrl(deploymentUrl = ''): string {
  if (!URL.canParse(deploymentUrl)) return '';
  const { protocol, username, password, hostname, origin, pathname } = new URL(deploymentUrl);
  if (protocol !== 'https:' || username || password || hostname.includes('.preview.')) return '';
  return `${origin}${pathname.replace(/\/+$/, '')}/introduction.html`;
}

/** The form starts from what was last submitted, else from what is listed. */
export function toListingForm(application: DeveloperSaasApplication, enabled: DeveloperMarketplaceCategory[]): MarketplaceSubmissionForm {
  const materials = application.marketplaceSubmissionApplication ?? application.marketplaceListingApplication;
  const wanted = application.marketplaceSubmissionCategoryKey || application.marketplaceCategoryKey || 'third-party';
  return {
    categoryKey: (enabled.find(({ key }) => key === wanted) ?? enabled[0])?.key ?? '',
    description: materials?.description ?? application.description ?? '',
    iconUrl: materials?.iconUrl ?? application.iconUrl ?? '',
    introduction: materials?.introduction ?? '',
    introductionImages: materials?.introductionImages ?? [],
  };
}

export const listingProblems = (form: MarketplaceSubmissionForm) => [
  !form.description.trim() && (['description', '请填写应用描述'] as const),
  form.description.length > maxDescriptionLength && (['description', '应用描述最多 120 个字符，请精简后提交'] as const),
  !form.iconUrl && (['iconUrl', '请上传 512×512 的应用头像'] as const),
  !form.categoryKey && (['categoryKey', '请选择应用分类'] as const),
  form.introductionImages.length === 0 && (['introductionImages', '请至少添加一张介绍图片'] as const),
];
