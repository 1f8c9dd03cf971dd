export * from './admin';
export * from './assistant';
export type * from './records';
