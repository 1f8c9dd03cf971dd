import type { SkillRun } from './skillRun';

/** State that a module keeps for each run. Nothing outside the module can change it. */
export function perRun<State>(create: (run: SkillRun) => State): (run: SkillRun) => State {
  const states = new WeakMap<SkillRun, State>();
  return run => {
    const state = states.get(run) ?? create(run);
    states.set(run, state);
    return state;
  };
}
