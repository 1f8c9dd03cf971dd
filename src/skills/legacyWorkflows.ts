/*
 * Adapts stored skills before they run: refuses a newer major version, moves trailing dialog steps
 * into their loop, and turns page loads after interactions into waits. The two normalizers work
 * independently, return a new spec when they rewrite, and hand back the given one if its steps are
 * not an array.
 */
import type { BrowserSkillSpec, BrowserSkillStep, StepAction } from '../../common/skill/spec';

const supportedMajor = 2;
/** The interactions that the older compilers knew. */
const interactions = new Set<StepAction>(['click', 'input', 'select', 'check', 'upload', 'download']);

/** Refuses a skill that was written for a newer runner. */
export function assertSupportedWorkflowSchema(spec: BrowserSkillSpec | undefined): void {
  // A missing, empty or zero version counts as 1.0.
  const version = String(spec?.meta?.schemaVersion || '1.0').trim();
  if (Number.parseInt(version.split('.')[0], 10) > supportedMajor)
    throw new Error(`技能版本 ${version} 高于当前执行器支持的版本，请升级客户端后再试跑`);
}

/**
 * The body array is copied as well, because the loop normalizer pushes ids onto it and must not
 * change the stored skill.
 */
const copySteps = (steps: BrowserSkillStep[]): BrowserSkillStep[] =>
  steps.map(step => (step && typeof step === 'object' ? { ...step, ...(Array.isArray(step.body) && { body: [...step.body] }) } : step));
const inDialog = (step?: BrowserSkillStep) => step?.locator?.scope === 'dialog';

/** Takes the confirmation dialogs after a list loop into the loop, where older compilers left them outside. */
export function normalizeLegacyLoopDialogChains<Spec extends BrowserSkillSpec>(spec: Spec): Spec {
  if (!Array.isArray(spec?.steps)) return spec;
  const steps = copySteps(spec.steps);
  const bridges = new Set<string>();
  for (const loop of steps) {
    if (loop?.action !== 'forEach' || !loop.body?.length) continue;
    const body = new Set(loop.body.map(String));
    // The search for dialogs starts after the last listed step that belongs to the body, wherever
    // the loop itself stands.
    const last = steps.findLastIndex(step => body.has(String(step?.id)));
    if (last < 0) continue;
    for (let cursor = last + 1; cursor < steps.length; cursor++) {
      const step = steps[cursor];
      // A hover that may fail and stands directly before a dialog step doesn't end the chain; it
      // is left out of the result.
      if (step?.action === 'hover' && step.failurePolicy === 'continue' && inDialog(steps[cursor + 1])) {
        bridges.add(String(step.id));
        continue;
      }
      if (!inDialog(step)) break;
      // Guards against a repeated id being added to the body twice.
      if (body.has(String(step.id))) continue;
      body.add(String(step.id));
      // The step also stays in the top-level list; only its id is added here.
      loop.body.push(step.id);
      loop.legacyDialogChainRecovered = true;
    }
  }
  return { ...spec, steps: steps.filter(step => !bridges.has(String(step?.id))) };
}

/** Older compilers load the recorded address after an interaction; this turns such steps into a wait for the navigation. */
export function normalizeLegacyInteractionNavigations<Spec extends BrowserSkillSpec>(spec: Spec): Spec {
  if (!Array.isArray(spec?.steps)) return spec;
  const { recordingCompiled, recordedViewportWidth, recordedZoomFactor } = spec.meta ?? {};
  // One sign of a recording is enough. A missing width or zoom becomes NaN, which fails the
  // comparison.
  if (recordingCompiled !== true && !(Number(recordedViewportWidth) > 0) && !(Number(recordedZoomFactor) > 0)) return spec;
  const causesNavigation = (step?: BrowserSkillStep) =>
    !!step && (interactions.has(step.action) || (step.action === 'key' && String(step.key).toLowerCase() === 'enter'));
  // Only the step directly before counts. Steps already marked are left alone, so a second pass
  // changes nothing. A missing or zero timeout becomes 15000, and 500 becomes 1000.
  const steps = spec.steps.map((step, index) =>
    index > 0 && step?.action === 'navigate' && step.navigationEffect !== true && causesNavigation(spec.steps[index - 1])
      ? {
          ...step,
          navigationEffect: true,
          navigationTimeoutMs: Math.max(1000, Number(step.navigationTimeoutMs) || 15_000),
          legacyNavigationEffectRecovered: true,
        }
      : step,
  );
  return { ...spec, steps };
}
