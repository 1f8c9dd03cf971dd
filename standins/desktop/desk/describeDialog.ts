/*
 * Turns the options of a waiting dialog into one flat record with every default filled in, so that
 * whoever draws it needs no rules of its own. The same record serves message boxes and both file
 * dialogs; fields that don't apply get an empty or default value.
 */
import { basename, dirname, isAbsolute } from 'node:path';
import type { App, MessageBoxOptions, OpenDialogOptions, SaveDialogOptions } from 'electron';
import type { OpenDialog } from '../system/dialogs';
import type { DrawnDialog } from './deskMessages';

/** A waiting dialog as plain data, for the page that draws it and for tests. */
export function describeDialog({ id, kind, options }: OpenDialog, app: Pick<App, 'getName' | 'getPath'>): DrawnDialog {
  const message = kind === 'message' ? (options as MessageBoxOptions) : undefined;
  // A cast for reading only: a message box lacks these fields, so they come out undefined and take
  // the fallbacks.
  const file = options as OpenDialogOptions & SaveDialogOptions;
  const properties: string[] = file.properties ?? [];
  // When saving, `/home/a/b.txt` gives the folder `/home/a` and the file name `b.txt`. A bare
  // `b.txt` keeps its name but starts in the home folder, as does an empty path.
  const start = file.defaultPath ?? '';
  const folders = properties.includes('openDirectory');
  return {
    id,
    kind,
    title: options.title ?? (kind === 'open' ? '打开' : kind === 'save' ? '保存' : app.getName()),
    message: message?.message ?? file.message ?? '',
    detail: message?.detail ?? '',
    buttons: message?.buttons?.length ? message.buttons : ['确定'],
    defaultButton: message?.defaultId ?? 0,
    cancelButton: message?.cancelId,
    checkbox: message?.checkboxLabel,
    folder: isAbsolute(start) ? (kind === 'save' ? dirname(start) : start) : app.getPath('home'),
    fileName: kind === 'save' ? basename(start) : '',
    extensions: (message ? [] : (file.filters ?? [])).flatMap(({ extensions }) => extensions).filter(name => name !== '*'),
    files: kind === 'save' || properties.length === 0 || properties.includes('openFile') || !folders,
    folders,
    several: properties.includes('multiSelections'),
    createFolder: kind === 'save' || properties.includes('createDirectory'),
    confirmLabel: (!message && file.buttonLabel) || (kind === 'save' ? '保存' : folders ? '选择' : '打开'),
  };
}
