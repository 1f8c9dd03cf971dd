import type { LoadingBaseline } from '../../../common/locator';
import type { LoadingState } from '../../../common/skill/pageOperations';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { perRun } from '../perRun';
import type { SkillRun } from '../skillRun';

type PageState = LoadingBaseline | LoadingState;

/** The page before the run's last action, from which its effects are told. */
const stateOf = perRun(() => ({ address: '', loading: undefined as PageState | undefined }));

export function noteAction(run: SkillRun, step: BrowserSkillStep, { address, loading }: { address: string; loading?: LoadingState }) {
  const state = stateOf(run);
  state.address = address;
  if (loading) state.loading = mergeLoadingBaselines(loading, step.loadingBaseline);
}

export function forgetLastAction(run: SkillRun) {
  Object.assign(stateOf(run), { address: '', loading: undefined });
}

/** The page's address before the last action; empty if there was none. */
export const addressBeforeAction = (run: SkillRun) => stateOf(run).address;

/** The loading indicators that don't count for a step: those from before the last action, or those of the recording. */
export const loadingBaseline = (run: SkillRun, step?: BrowserSkillStep) => stateOf(run).loading ?? step?.loadingBaseline;

/**
 * The loading indicators just before an action. The recorded state adds those that were permanently visible during recording, so that a
 * slower request still counts as new.
 */
function mergeLoadingBaselines(now: unknown, recorded: unknown): PageState {
  const [live, old] = [now, recorded].map(state => (state && typeof state === 'object' ? (state as Partial<LoadingState>) : {}));
  const loaders = new Map<string, LoadingState['loaders'][number]>();
  for (const loader of [live, old].flatMap(state => (Array.isArray(state.loaders) ? state.loaders : []))) {
    if (!loader || typeof loader !== 'object') continue;
    const { x, y, width, height } = loader.rect ?? {};
    const key = [loader.signature, ...[x, y, width, height].map(length => Math.round(Number(length) || 0))].join('|');
    if (!loaders.has(key)) loaders.set(key, loader);
  }
  return { ...old, ...live, loaders: [...loaders.values()].slice(0, 48) } as PageState;
}
