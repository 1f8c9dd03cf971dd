/*
 * Gives the page's scripts a `qiwuElementPickerHost` object, through which they reach the main
 * process.
 */
import { contextBridge } from 'electron';
import { createBridgeApi } from '../../common/bridge/contract';
import { elementPickerHost } from '../../common/browser/elementPicker';
import { mainProcess } from '../mainProcess';

contextBridge.exposeInMainWorld('qiwuElementPickerHost', createBridgeApi(elementPickerHost, mainProcess));
