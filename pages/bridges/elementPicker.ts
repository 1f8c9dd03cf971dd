// Runs in every frame of the page in the element picker, before the page's own scripts. The page sees nothing of it.
import { createBridgeApi } from '../../common/bridge/contract';
import { elementPickerPage, pickerContextFromArguments } from '../../common/browser/elementPicker';
import { mainProcess } from '../mainProcess';
import { startPicker } from '../picker';

declare const process: { argv: string[] };

startPicker(createBridgeApi(elementPickerPage, mainProcess), pickerContextFromArguments(process.argv));
