import { originOf } from '../../common/originOf';
import { describeAction } from '../../common/skill/actions';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import { normalizeAddress } from '../browser';
import type { TrustedAccess } from './trustedAccess';
import type { Concealer } from './variables';

// Which sites get to know a run's passwords. What counts is the site that really gets one, not the address that the skill's author has written.

interface Run {
  conceal: Concealer;
  skill: BrowserSkillSpec;
  services: { trustedAccess: Pick<TrustedAccess, 'permit'> };
}

/** Why a site may not get a secret, or nothing if it may. */
function refuseSite({ services, skill }: Run, origin: string): string | undefined {
  try {
    services.trustedAccess.permit(skill, { kind: 'secret', text: origin });
  } catch (error) {
    return (error as Error).message;
  }
}

/** A shorter secret can be a part of any selector. */
const shortestInLocator = 4;

/** For an operation that tells the page a secret: what decides whether the page's site may get it. */
export function guardSecrets(run: Run, operation: object): ((origin: string) => string | undefined) | undefined {
  const { value, optionText, key } = operation as Record<string, unknown>;
  const holdsSecret = run.conceal.finds([value, optionText, key]) || run.conceal.finds(operation, shortestInLocator);
  return holdsSecret ? origin => refuseSite(run, origin) : undefined;
}

/** Why a step may not open its address, which tells a secret to the site; nothing if it may. `written` is the step before it was filled in. */
export function refuseAddress({ action, url }: BrowserSkillStep, written: BrowserSkillStep, run: Run): string | undefined {
  if (describeAction(action)?.does !== 'leaves' || url === written.url || !run.conceal.finds(url)) return undefined;
  return refuseSite(run, originOf(normalizeAddress(url)) ?? '');
}
