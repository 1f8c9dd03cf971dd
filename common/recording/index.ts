export * from './format';
export * from './nodeCatalog';
export * from './pageBridge';
export * from './searchedText';
