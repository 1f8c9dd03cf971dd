export * from './attendance';
export * from './employees';
export * from './pay';
export * from './recruitment';
export * from './workspace';
