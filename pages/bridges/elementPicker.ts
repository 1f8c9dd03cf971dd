// Runs in every frame of the element picker's page, before the page's own scripts. It exposes nothing to the page.
import { createBridgeApi } from '../../common/bridge/contract';
import { elementPickerPage, pickerContextFromArguments } from '../../common/browser/elementPicker';
import { mainProcess } from '../mainProcess';
import { startPicker } from '../picker';

declare const process: { argv: string[] };

startPicker(createBridgeApi(elementPickerPage, mainProcess), pickerContextFromArguments(process.argv));
