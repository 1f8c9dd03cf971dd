/*
 * Gives the page's scripts a `link` object, through which they reach the main process.
 */
import { contextBridge } from 'electron';
import { createBridgeApi } from '../../common/bridge/contract';
import { linkWindowBridge } from '../../common/browser/linkWindow';
import { mainProcess } from '../mainProcess';

contextBridge.exposeInMainWorld('link', createBridgeApi(linkWindowBridge, mainProcess));
