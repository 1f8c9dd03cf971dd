export * from './KitProviders';
export * from './session';
export * from './WorkspaceWording';
