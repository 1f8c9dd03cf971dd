/*
 * Chooses the poster for a kind of promotion and turns it, with its code, into a downloaded
 * picture. Uploaded posters come first, and two posters drawn here as SVG are the last resort. The
 * posters and the canvas share one size, so the coordinates of the code square fit both.
 */
import type { AmbassadorRecord } from '../../api/ambassador';
import { loadImage } from '../../kit';

export const posterSize = { width: 941, height: 1672 };
/** The square of the code on the poster; this top edge centres it at 75 % of the height, as in the preview. */
export const codeSquare = { left: 281, top: 1065, size: 378 };

function drawnPoster(colors: [string, string], headline: string, line: string, call: string): string {
  // The white panel leaves 30 units around the code square: 281 - 30 = 251, 1065 - 30 = 1035 and
  // 378 + 60 = 438.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="941" height="1672" font-family="sans-serif" text-anchor="middle" fill="white">
<linearGradient id="sky" x2="0" y2="1"><stop stop-color="${colors[0]}"/><stop offset="1" stop-color="${colors[1]}"/></linearGradient>
<rect width="941" height="1672" fill="url(#sky)"/><circle cx="820" cy="150" r="300" opacity=".1"/><circle cx="60" cy="900" r="220" opacity=".08"/>
<text x="470" y="380" font-size="140" font-weight="700">栖梧AI</text><text x="470" y="600" font-size="72" font-weight="700">${headline}</text>
<text x="470" y="710" font-size="42">${line}</text><rect x="251" y="1035" width="438" height="438" rx="32"/>
<text x="470" y="1565" font-size="44">${call}</text></svg>`;
  // Without the encoding, the first # of a colour would end the data URL as a fragment.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

export const defaultPosters = {
  general: drawnPoster(['#FF8A3D', '#D9480F'], '让 AI 替你把事办好', '对话、办公、编程，一个助手就够了', '扫码立即体验'),
  agentInvite: drawnPoster(['#1F2937', '#5B3415'], '诚邀代理伙伴', '把 AI 带给更多团队，共享推广收益', '扫码申请加入'),
};

const assetKeys = new Map([
  ['service-provider', 'serviceProvider'],
  ['enterprise_annual', 'team'],
]);

export function resolvePosterUrl(
  record: Pick<AmbassadorRecord, 'promotionAssets' | 'generalPosterUrl'> | undefined,
  kind?: string,
): string {
  const asset = (key: string) => record?.promotionAssets?.[key]?.posterUrl?.trim();
  if (kind === 'agent-invite') return asset('agentInvite') || defaultPosters.agentInvite;
  // A kind that isn't in the map is tried as an asset key itself.
  const key = kind ? (assetKeys.get(kind) ?? kind) : 'general';
  // This needs || rather than ??, because a blank URL is trimmed to '' and must fall through as
  // well.
  return asset(key) || asset('general') || record?.generalPosterUrl?.trim() || defaultPosters.general;
}

/** Puts the code on the poster and starts the download of the picture. */
export async function composePosterImage(posterUrl: string, codeImageUrl: string, fileName: string, top: number): Promise<void> {
  // Both pictures must have loaded before drawing starts, so a failure of either rejects without a
  // download.
  const [poster, code] = await Promise.all([loadImage(posterUrl, '海报素材加载失败'), loadImage(codeImageUrl, '海报素材加载失败')]);
  const canvas = Object.assign(document.createElement('canvas'), posterSize);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('当前设备无法生成海报');
  const { left, size } = codeSquare;
  // The poster is stretched to the canvas, whatever its own proportions.
  context.drawImage(poster, 0, 0, canvas.width, canvas.height);
  context.fillStyle = 'white';
  // The white ground goes under the code, so transparent parts of its image don't show the poster.
  context.fillRect(left, top, size, size);
  context.drawImage(code, left, top, size, size);
  downloadDataUrl(canvas.toDataURL('image/png'), fileName);
}

export function downloadDataUrl(url: string, fileName: string): void {
  const link = Object.assign(document.createElement('a'), { href: url, download: fileName });
  document.body.append(link);
  link.click();
  link.remove();
}
