/*
 * Defines the calls by which a link window's page steers its navigation, and delivers its state
 * both on request and as an event.
 */
import { invoke, listen } from '../bridge/contract';

export interface LinkWindowState {
  title: string;
  url: string;
  loading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
}

const options = { from: ['link'] } as const;

/**
 * `getState` and `onState` share a channel name and carry the same complete state.
 */
export const linkWindowBridge = {
  getState: invoke('external-link-window:state', options).returns<LinkWindowState>(),
  goBack: invoke('external-link-window:back', options).returns<void>(),
  goForward: invoke('external-link-window:forward', options).returns<void>(),
  reload: invoke('external-link-window:reload', options).returns<void>(),
  openSystemBrowser: invoke('external-link-window:open-system-browser', options).returns<void>(),
  onState: listen<LinkWindowState>('external-link-window:state'),
};
