import type { BrowserSkillStep } from '../../../common/skill/spec';
import type { SkillRun } from '../skillRun';
import { holdsSecret, subst } from '../variables';

const isWeb = (address: unknown): address is string => typeof address === 'string' && /^https?:/i.test(address);

/**
 * Where a step may type its value: for a secret, only on the site where it was recorded, so that a redirected or hijacked page can't collect
 * passwords. Undefined for any other value, and for a skill that doesn't tell where it belongs.
 */
export function sitesFor({ locator, ui }: BrowserSkillStep, run: SkillRun, value: unknown): string[] | undefined {
  if (!holdsSecret(value, run)) return undefined;
  const recorded = locator?.inFrame && isWeb(locator.frameUrl) ? locator.frameUrl : ui?.url;
  if (isWeb(recorded)) return [recorded];
  const { spec } = run.flow;
  const opened = spec.steps.flatMap(step => (step?.action === 'navigate' ? [subst(step.url, run.vars)] : []));
  const sites = [run.meta.siteOrigin, run.meta.startUrl, ...opened].filter(isWeb);
  return sites.length > 0 ? sites : undefined;
}

export function foreignSite({ site = '' }: { site?: string }, step: BrowserSkillStep, run: SkillRun, value: unknown): string {
  const hosts = (sitesFor(step, run, value) ?? []).map(address => URL.parse(address)?.host ?? address);
  return `当前网页是 ${URL.parse(site)?.host || site}，不是录制时的 ${[...new Set(hosts)].join('、')}，已停止，没有填写保密内容`;
}
