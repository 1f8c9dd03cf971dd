export * from './build';
export * from './context';
export * from './controls';
export * from './dialect';
export * from './evidence';
export * from './matching';
export * from './paths';
export * from './secrets';
