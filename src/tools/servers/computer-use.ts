import { serveTools } from '../../toolServer';
import { confirmAction } from '../computerUse/confirmation';
import { createDesktop } from '../computerUse/desktop';
import { createComputerUseServer } from '../computerUse/server';

const {
  QIWU_CONFIRM_URL: confirmUrl = '',
  QIWU_COMPUTER_USE_READONLY: readOnly,
  QIWU_COMPUTER_USE_BRIDGE_URL: url = '',
  QIWU_COMPUTER_USE_BRIDGE_TOKEN: token = '',
} = process.env;

void serveTools(
  createComputerUseServer({
    desktop: createDesktop({ url, token }),
    confirm: (action, detail, signal) => confirmAction(confirmUrl, action, detail, signal),
    readOnly: readOnly === '1',
  }),
);
