// The DevTools protocol's types, taken from the installed browser driver.
export type { Protocol } from '../../../node_modules/playwright-core/types/protocol';
