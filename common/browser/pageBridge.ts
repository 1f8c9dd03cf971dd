import type { HideRegionSelection } from '../bridge/browser';
import { invoke, listen, pass, send } from '../bridge/contract';

const options = { from: ['page'] } as const;
const { from } = options;
const mainFrameOnly = { from: ['pageMainFrame'] } as const;

export interface BlockedFileChooser {
  url: string;
  element: { tag: string; type: string; text: string; ariaLabel: string; placeholder: string; cssSelector: string };
}

/** Messages from the script in every browsed page to the main process. Pages can reach it, so none of its input is trusted. */
export const pageBridge = {
  runtimeContext: invoke('browser:runtimeContext', pass<string>(), options).returns<unknown>(),
  runtimeAccess: invoke('browser:runtimeAccess', options).returns<unknown>(),
  agentLlmFetch: invoke('browser:agentLlmFetch', pass<unknown>(), mainFrameOnly).returns<unknown>(),
  agentProgress: send('browser:agentProgress', (event: unknown) => [event], mainFrameOnly.from),
  /** Empty when no element was clicked: the page called its file picker. */
  fileChooserBlocked: send('browser:fileChooserBlocked', (chooser: Partial<BlockedFileChooser>) => [chooser], from),
  /** Answered once the user has decided whether to leave the page. `isAskedFor`: they have just clicked in it. */
  waitToLeave: send('browser:waitToLeave', (isAskedFor: boolean) => [isAskedFor], from),
  /** The page itself is about to open an address, by a link or a script. */
  opensAddress: send('browser:opensAddress', (url: string) => [url], mainFrameOnly.from),
  pickQuery: invoke('browser:pickQuery', options).returns<PickToggle>(),
  pickUpdate: send('browser:pickUpdate', (selections: HideRegionSelection[]) => [{ selections }], from),
  pickDone: send('browser:pickStop', () => [], from),
  pickCancel: send('browser:pickCancel', () => [], from),
  onPickToggle: listen<PickToggle>('browser:pickToggle'),
};

export interface PickToggle {
  active: boolean;
  selections?: HideRegionSelection[];
}
