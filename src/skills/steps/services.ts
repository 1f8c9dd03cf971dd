/** What single step actions need from outside the run. Each action adds what it uses. */
// biome-ignore lint/suspicious/noEmptyInterface: filled by the actions
export interface StepServices {}
