import type { Rectangle } from 'electron';

// Messages between the main process and the page that draws the desktop.

interface DrawnSurface {
  page: number;
  bounds: Rectangle;
  radius: number;
}
export interface DrawnWindow {
  id: number;
  title: string;
  /** With the title bar, where it has one. */
  bounds: Rectangle;
  /** Height of the title bar. */
  bar: number;
  background: string;
  rounded: boolean;
  focused: boolean;
  visible: boolean;
  minimized: boolean;
  maximized: boolean;
  fullscreen: boolean;
  inTaskbar: boolean;
  can: { move: boolean; resize: boolean; minimize: boolean; maximize: boolean; close: boolean };
  least: [width: number, height: number];
  /** From the lowest to the topmost. */
  surfaces: DrawnSurface[];
}
interface DrawnTray {
  icon: string;
  toolTip: string;
  bounds: Rectangle;
  /** The labels of its open menu. */
  menu?: string[];
  balloon?: { title: string; content: string };
}
export interface DrawnDialog {
  id: number;
  kind: 'open' | 'save' | 'message';
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultButton: number;
  cancelButton?: number;
  checkbox?: string;
  /** For file dialogs: the starting folder, the filters and what can be chosen. */
  folder: string;
  fileName: string;
  extensions: string[];
  files: boolean;
  folders: boolean;
  several: boolean;
  createFolder: boolean;
  confirmLabel: string;
}
export interface Desk {
  size: { width: number; height: number };
  trayHeight: number;
  /** From the lowest to the topmost. */
  windows: DrawnWindow[];
  trays: DrawnTray[];
  notifications: { title: string; body: string }[];
  dialogs: DrawnDialog[];
}
export interface FolderListing {
  path: string;
  parent?: string;
  places: { name: string; path: string }[];
  entries: { name: string; path: string; folder: boolean; size: number; changed: number }[];
  error?: string;
}

export type ToViewer =
  | { do: 'desk'; desk: Desk }
  | { do: 'cursor'; page: number; cursor: string }
  /** The press was on a drag region, so it moves the window. */
  | { do: 'drag'; window: number }
  | { do: 'choose'; page: number; at: Rectangle; options: { text: string; disabled: boolean }[]; selected: number }
  | { do: 'clipboard'; text: string }
  /** Opens an address in the user's own browser, or a file or folder through a link to this desktop. */
  | { do: 'open'; target: string; link?: string }
  | { do: 'folder'; listing: FolderListing };

export interface MouseMessage {
  do: 'mouse';
  window: number;
  page: number;
  kind: 'press' | 'release' | 'move' | 'wheel';
  x: number;
  y: number;
  button: 'left' | 'middle' | 'right' | 'none';
  buttons: number;
  clicks: number;
  deltaX: number;
  deltaY: number;
  modifiers: number;
}
export interface KeyMessage {
  do: 'key';
  type: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  keyCode: number;
  location: number;
  repeat: boolean;
  modifiers: ('shift' | 'control' | 'alt' | 'meta')[];
}
export type FromViewer =
  | MouseMessage
  | KeyMessage
  /** The space available for the desktop. */
  | { do: 'room'; width: number; height: number }
  /** The picture of this page has been drawn. */
  | { do: 'drawn'; page: number }
  | { do: 'compose'; text: string }
  | { do: 'write'; text: string }
  /** The clipboard content of the user's own computer; a picture is PNG in base64. */
  | { do: 'paste'; text: string; picture?: string }
  /** Files that were uploaded before (`files/<name>`). */
  | { do: 'drop'; page: number; x: number; y: number; files: string[] }
  | { do: 'window'; window: number; action: 'focus' | 'minimize' | 'maximize' | 'close' }
  | { do: 'place'; window: number; bounds: Rectangle }
  | { do: 'tray'; tray: number; kind: 'click' | 'right-click' | 'double-click' }
  | { do: 'trayMenu'; tray: number; label?: string }
  | { do: 'balloon'; tray: number }
  | { do: 'notification'; at: number; open: boolean }
  | { do: 'answer'; dialog: number; paths?: string[]; button?: number; checked?: boolean }
  /** The chosen option's offset from the current one; without `steps` the list just closes. */
  | { do: 'choice'; page: number; steps?: number }
  | { do: 'list'; path: string }
  | { do: 'makeFolder'; path: string };
