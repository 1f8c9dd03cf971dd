/*
 * Checks which schema versions are refused, how dialog steps join a loop's body, and when a
 * recorded page load becomes a wait. The normalizer tests build small step lists with a local
 * helper and compare the resulting ids, bodies or timeouts.
 */
import { expect, test } from 'vitest';
import type { BrowserSkillSpec, BrowserSkillStep } from '../../common/skill/spec';
import { assertSupportedWorkflowSchema, normalizeLegacyInteractionNavigations, normalizeLegacyLoopDialogChains } from './legacyWorkflows';

test.each([
  ['3.0', false],
  [3, false],
  ['2.9', true],
  ['2beta', true],
  [undefined, true],
  ['v9', true],
])('a skill of version %s runs: %s', (schemaVersion, runs) => {
  // 'v9' passes because it parses to NaN, which is not greater than 2; '2beta' parses to 2.
  const check = () => assertSupportedWorkflowSchema({ steps: [], meta: { schemaVersion } });
  if (runs) expect(check).not.toThrow();
  else expect(check).toThrow(`技能版本 ${schemaVersion} 高于当前执行器支持的版本，请升级客户端后再试跑`);
});

const step = (id: string, action: BrowserSkillStep['action'], more: Partial<BrowserSkillStep> = {}): BrowserSkillStep => ({
  id,
  action,
  ...more,
});
const dialog = { locator: { scope: 'dialog' as const } };

test('dialogs after a loop run once for each item, and the stored skill stays as it was', () => {
  // The hover h leads to d1, so it is dropped without ending the chain. The plain click end does
  // end it, which leaves d3 outside the loop.
  const stored: BrowserSkillSpec = {
    steps: [
      step('loop', 'forEach', { body: ['row'] }),
      step('row', 'click'),
      step('h', 'hover', { failurePolicy: 'continue' }),
      step('d1', 'click', dialog),
      step('d2', 'click', dialog),
      step('end', 'click'),
      step('d3', 'click', dialog),
    ],
  };
  // A deep copy, since a change to the nested body would show up in a shallow one too.
  const before = structuredClone(stored);
  const run = normalizeLegacyLoopDialogChains(stored);
  expect(run.steps.map(({ id }) => id)).toEqual(['loop', 'row', 'd1', 'd2', 'end', 'd3']);
  expect(run.steps[0]).toMatchObject({ body: ['row', 'd1', 'd2'], legacyDialogChainRecovered: true });
  expect(stored).toEqual(before);
});

test('a page change after an interaction is awaited only in recorded skills', () => {
  const steps = [
    step('n0', 'navigate'),
    step('c', 'click'),
    step('n1', 'navigate', { navigationTimeoutMs: 500 }),
    step('n2', 'navigate'),
    step('k', 'key', { key: 'Enter' }),
    step('n3', 'navigate'),
  ];
  const run = normalizeLegacyInteractionNavigations({ steps, meta: { recordedZoomFactor: 1 } });
  // n0 has no step before it and n2 follows a navigation, so both stay. n1 is raised from 500 to
  // the minimum, and n3 gets the default.
  expect(run.steps.map(one => one.navigationTimeoutMs)).toEqual([undefined, undefined, 1000, undefined, undefined, 15_000]);
  const written = { steps };
  expect(normalizeLegacyInteractionNavigations(written)).toBe(written);
});
