export * from './format';
export * from './nodeCatalog';
export * from './pageBridge';
