// The DevTools protocol's own types, as the installed browser driver carries them.
export type { Protocol } from '../../../node_modules/playwright-core/types/protocol';
