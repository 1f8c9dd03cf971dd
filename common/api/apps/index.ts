export * from './apiApplications';
export * from './audience';
export * from './catalog';
export * from './marketplace';
export * from './menu';
