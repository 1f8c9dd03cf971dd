import type { OpenDialogOptions } from 'electron';
import type { BrowserSkillStep } from '../../common/skill/spec';
import type { SkillRun } from './skillRun';
import { holdsSecret, subst } from './variables';

// What a step may do beyond the page that it works on: run a program, take or put files, and tell a site a secret. Each is asked about here with
// its final value, where it is done.

interface Destination {
  mode?: string;
  directory?: string;
  value?: unknown;
  parameter?: string;
}
interface DestinationTexts {
  /** The parameter that names the folder if the step names none. */
  parameter: string;
  /** The dialog's title. */
  title: string;
  cancelled: string;
}

/** The folder into which a step puts its files; empty if its own setting is. Throws if the user chooses none. */
export async function destinationFolder(run: SkillRun, destination: Destination, texts: DestinationTexts): Promise<string> {
  const { mode, directory, value, parameter = '' } = destination;
  const filled = (text: unknown) => String(subst(text, run.vars) ?? '').trim();
  if (mode !== 'fixed' && mode !== 'parameter' && mode !== 'prompt') return run.outputDirectory;
  const named = mode === 'fixed' ? filled(directory) : mode === 'parameter' ? filled(value || `{{${parameter || texts.parameter}}}`) : '';
  if (named) run.permit({ kind: 'save', text: named });
  if (named || mode === 'fixed') return named;
  const [chosen] = await choosePaths(run, { title: texts.title, properties: ['openDirectory', 'createDirectory'] });
  if (!chosen) throw new Error(texts.cancelled);
  return chosen;
}

/** Lets the user choose files or a folder for this run; an empty list if they cancel. */
export const choosePaths = (run: SkillRun, options: OpenDialogOptions) =>
  run.withRunAbort(run.services.steps.choosePaths(run.browser, options));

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
