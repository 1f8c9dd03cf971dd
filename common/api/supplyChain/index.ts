export type { ListQuery } from './base';
export * from './frame';
export * from './masterData';
export * from './procurement';
export * from './production';
export * from './sales';
export * from './stock';
