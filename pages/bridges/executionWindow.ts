/*
 * Gives the page's scripts a `task` object, through which they reach the main process.
 */
import { contextBridge } from 'electron';
import { createBridgeApi } from '../../common/bridge/contract';
import { executionWindowBridge } from '../../common/browser/executionWindow';
import { mainProcess } from '../mainProcess';

contextBridge.exposeInMainWorld('task', createBridgeApi(executionWindowBridge, mainProcess));
