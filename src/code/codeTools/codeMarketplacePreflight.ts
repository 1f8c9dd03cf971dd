import { listOf, recordOf } from '../../../common/looseValues';
import { hasPublishedIntroduction } from '../codeIntroduction';

type Fields = Record<string, unknown>;

interface MarketplaceMedia {
  /** The introduction page of the current formal release; empty when it has none. */
  introductionUrl: string;
  introductionPageDetected: boolean;
  introductionPageStatus: 'verified' | 'not_detected';
  introductionImages: unknown[];
  missing: string[];
}

/** The materials of the last submission, else of the current listing. */
export const savedMaterials = ({ marketplaceSubmissionApplication: submitted, marketplaceListingApplication: listed }: Fields) =>
  recordOf(submitted ?? listed);

export const missingMaterials = (introductionUrl: string, images: unknown[]) => [
  ...(introductionUrl ? [] : ['introductionPage']),
  ...(images.length ? [] : ['introductionImages']),
];

/** The expected address of the introduction page for the listing's release. */
function introductionOf(application: Fields, releases: unknown): string {
  const { latestPublishedRelease, latestVersion } = application;
  const releaseId = recordOf(latestPublishedRelease).sourceReleaseId || recordOf(latestVersion).sourceReleaseId;
  const release = releaseId && listOf(releases).find(entry => recordOf(entry).id === releaseId);
  const address = String(recordOf(release).deploymentUrl ?? '');
  if (!URL.canParse(address)) return '';
  const url = new URL(address);
  if (url.protocol !== 'https:' || url.hostname.includes('.preview.')) return '';
  url.pathname = `${url.pathname.replace(/\/$/, '')}/introduction.html`;
  [url.search, url.hash] = ['', ''];
  return url.href;
}

/** Which materials a marketplace listing has already. A link saved with an earlier submission never counts. */
export async function inspectMarketplaceMedia(
  application: unknown,
  releases: unknown,
  inspect: (address: string) => Promise<boolean> = address => hasPublishedIntroduction(address),
): Promise<MarketplaceMedia> {
  const fields = recordOf(application);
  const introductionImages = listOf(savedMaterials(fields).introductionImages);
  const candidate = introductionOf(fields, releases);
  const introductionUrl = candidate && (await inspect(candidate)) ? candidate : '';
  return {
    introductionUrl,
    introductionPageDetected: !!introductionUrl,
    introductionPageStatus: introductionUrl ? 'verified' : 'not_detected',
    introductionImages,
    missing: missingMaterials(introductionUrl, introductionImages),
  };
}
