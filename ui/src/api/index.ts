export type * from '../../../common/api';
export { type Client, toQuery } from './client';
export * from './clients';
export * from './diagnostics';
export * from './finance';
export * from './request';
export * from './streams';
export * from './uploads';
