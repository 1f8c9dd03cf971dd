// The records shared by the shell, the kit and several areas. Types that only one area needs are imported from its folder.
export type * from './apps';
export type * from './archive';
export type * from './assets';
export type * from './auth';
export type * from './browser';
export type * from './code';
export type * from './collaboration';
export type * from './contract';
export type * from './finance';
export type * from './hr/employees';
export type * from './legal';
export type * from './onboarding';
export type * from './tasks';
export type * from './team';
export type * from './uploads';
export type * from './wallet';
