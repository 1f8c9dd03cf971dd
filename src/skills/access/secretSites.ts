import { originOf } from '../../../common/originOf';
import { describeAction } from '../../../common/skill/actions';
import { enteredSites, holdsPassword } from '../../../common/skill/computerAccess';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../common/skill/spec';
import { normalizeAddress } from '../../browser';
import type { RefuseSite } from '../transport';
import type { Concealer } from '../variables';
import type { TrustedAccess } from './trusted';

// Which sites get to know a run's passwords. What counts is the site that really gets one, not the address that the skill's author has written.

interface Run {
  conceal: Concealer;
  skill: BrowserSkillSpec;
  services: { trustedAccess: Pick<TrustedAccess, 'refuse'> };
}

/** Looking through the rows of a long sheet takes too long for every address. */
const entered = new WeakMap<BrowserSkillSpec, ReadonlySet<string>>();
function isEntered(skill: BrowserSkillSpec, site: string): boolean {
  const sites = entered.get(skill) ?? enteredSites(skill);
  entered.set(skill, sites);
  return sites.has(site);
}

/** A shorter secret can be a part of any selector. */
const shortestInLocator = 4;

/**
 * For an operation that tells the page a secret: what decides whether the page's site may get it. `refuseSite` decides about what else the site
 * gets by it.
 */
export function guardSecrets(run: Run, operation: object, refuseSite?: RefuseSite): RefuseSite | undefined {
  const { value, optionText, key } = operation as Record<string, unknown>;
  const holdsSecret = run.conceal.finds([value, optionText, key]) || run.conceal.finds(operation, shortestInLocator);
  if (!holdsSecret) return refuseSite;
  return text => run.services.trustedAccess.refuse(run.skill, { kind: 'secret', text }) ?? refuseSite?.(text);
}

/**
 * Why a step may not open its address; nothing if it may. `written` is the step before it was filled in. An address can hold a password in pieces or
 * in another form, so a run that knows one opens only the sites that its user has confirmed or entered. Where a click leads is up to the site.
 */
export function refuseAddress(
  { action, url, navigationEffect }: BrowserSkillStep,
  written: BrowserSkillStep,
  run: Run,
): string | undefined {
  const isEffect = action === 'navigate' && navigationEffect === true; // no other kind leaves its address alone then
  if (describeAction(action)?.does !== 'leaves' || !url || isEffect) return undefined;
  const text = originOf(normalizeAddress(String(url))); // a variable can hold a list
  if (!text?.startsWith('http')) return undefined; // the home page or an empty one
  const { trustedAccess } = run.services;
  if (url !== written.url && run.conceal.finds(url)) return trustedAccess.refuse(run.skill, { kind: 'secret', text });
  if (!holdsPassword(run.skill) || isEntered(run.skill, text)) return undefined;
  return trustedAccess.refuse(run.skill, { kind: 'site', text });
}
