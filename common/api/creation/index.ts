export * from './image';
export * from './status';
export * from './video';
