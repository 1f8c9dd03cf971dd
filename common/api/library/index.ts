export * from './directory';
export * from './knowledge';
export * from './memberProfile';
export type * from './records';
