/*
 * Joins the groups' tables into one; a group's key becomes a level of the page's API, as in
 * `qiwu.skills.list`.
 */
import { browserBridge } from './browser';
import { codeBridge } from './code';
import type { BridgeApi } from './contract';
import { skillsBridge } from './skills';
import { topLevelBridge } from './topLevel';

/** Everything that the application's own pages reach under `window.qiwu`. */
export const qiwuBridge = { ...topLevelBridge, skills: skillsBridge, code: codeBridge, browser: browserBridge };
/**
 * Derived, so it follows changes to the tables.
 */
export type Qiwu = BridgeApi<typeof qiwuBridge>;

export * from './browser';
export * from './code';
export * from './skills';
export * from './topLevel';
