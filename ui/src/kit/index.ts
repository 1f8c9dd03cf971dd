// The kit's single entry point: screens import everything from here. Names exported explicitly below override MUI's.
export * from './ai';
export * from './controls';
export * from './data';
export { desktopBridge, isDesktop } from './desktopBridge';
export * from './files';
export * from './form';
export * from './format';
export * from './frame';
export * from './icons';
export * from './input';
export * from './layout';
export * from './overlay';
export * from './people';
export * from './storage';
export * from './table';
