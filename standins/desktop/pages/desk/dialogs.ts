/*
 * Shows the first of the application's open dialogs and sends the user's answers back. An answer
 * doesn't close anything here: the element goes when a later desk message no longer starts with
 * that dialog. A file dialog is filled in rounds, each asking for a folder's listing and redrawing
 * its rows when the reply comes in through list. Message boxes and file dialogs share the same
 * frame, which also handles Escape.
 */
import type { DrawnDialog, FolderListing } from '../../desk/deskMessages';
import { make } from './dom';
import type { Link } from './link';

const day = new Intl.DateTimeFormat('zh-CN', { dateStyle: 'medium', timeStyle: 'short' });

/** The application's dialogs, one at a time, in the order in which they opened. */
export function createDialogs(link: Link) {
  // Only file dialogs have a list method, so a listing that arrives after one has gone is ignored.
  let shown: { id: number; element: HTMLElement; list?: (listing: FolderListing) => void } | undefined;

  return {
    /** Returns true if the last dialog has just closed. */
    show([dialog]: DrawnDialog[]): boolean {
      // An unchanged dialog keeps its element, so typed text and chosen rows survive the desktop's
      // updates. With no dialog before or now, both ids are undefined and the result is false as
      // well.
      if (shown?.id === dialog?.id) return false;
      shown?.element.remove();
      shown = undefined;
      if (!dialog) return true;
      shown = { id: dialog.id, ...(dialog.kind === 'message' ? messageBox(dialog, link) : fileDialog(dialog, link)) };
      document.body.append(shown.element);
      // The name field gets its own query because a combined selector returns the first match in
      // the document, which in a save dialog would be the address field.
      (shown.element.querySelector<HTMLElement>('.name') ?? shown.element.querySelector<HTMLElement>('.default, input'))?.focus();
      return false;
    },
    list: (listing: FolderListing) => shown?.list?.(listing),
  };
}

/**
 * Content that is false or undefined is left out by make, so callers can pass conditions for
 * optional parts.
 */
function box(title: string, ...content: (Node | false | undefined)[]) {
  const element = make('div', { className: 'shade' }, make('dialog', { open: true }, make('h1', {}, title), ...content));
  // A dialog opened by its attribute isn't modal, so the browser doesn't close it on Escape. The
  // key clicks the cancel button instead, and does nothing if there is none.
  element.onkeydown = ({ key }) => {
    if (key === 'Escape') element.querySelector<HTMLElement>('.cancel')?.click();
  };
  return element;
}

function messageBox({ id, title, message, detail, buttons, defaultButton, cancelButton, checkbox }: DrawnDialog, link: Link) {
  const check = make('input', { type: 'checkbox' });
  // Returns a click handler, so the checkbox is read when the button is clicked, not when the box
  // is drawn. Without a checkbox in the dialog, false is sent.
  const answer = (button: number) => () => link.send({ do: 'answer', dialog: id, button, checked: check.checked });
  const choices = buttons.map((text, at) => {
    const button = make('button', { onclick: answer(at) }, text);
    button.classList.toggle('default', at === defaultButton);
    button.classList.toggle('cancel', at === cancelButton);
    return button;
  });
  const element = box(
    title,
    make('p', {}, message),
    detail !== '' && make('pre', {}, detail),
    checkbox !== undefined && make('label', {}, check, checkbox),
    make('footer', {}, ...choices),
  );
  return { element };
}

function fileDialog(dialog: DrawnDialog, link: Link) {
  const { id, kind, extensions, files, folders, several } = dialog;
  // Paths chosen in the folder on screen; each new listing empties it.
  const chosen = new Set<string>();
  let folder = dialog.folder;
  const go = (path: string) => link.send({ do: 'list', path });
  const answer = (paths: string[]) => link.send({ do: 'answer', dialog: id, paths });

  // A typed path is only requested; the folder variable follows once the listing arrives.
  const address = make('input', { value: folder, onchange: () => go(address.value) });
  const name = make('input', { className: 'name', value: dialog.fileName, placeholder: '文件名' });
  const places = make('nav');
  const list = make('ul');
  const confirm = make(
    'button',
    {
      className: 'default',
      onclick: () => {
        // Dropping a trailing slash keeps the root folder right: "/" and "a.txt" give "/a.txt",
        // not "//a.txt". When opening with nothing chosen, the folder on screen is the answer,
        // which check allows only if folders may be chosen.
        if (kind === 'save') answer([`${folder.replace(/\/$/, '')}/${name.value}`]);
        else answer(chosen.size ? [...chosen] : [folder]);
      },
    },
    dialog.confirmLabel,
  );
  const newFolder = make(
    'button',
    {
      onclick: () => {
        const made = prompt('新文件夹的名称');
        if (made) link.send({ do: 'makeFolder', path: `${folder.replace(/\/$/, '')}/${made}` });
      },
    },
    '新建文件夹',
  );
  const check = () => {
    confirm.disabled = kind === 'save' ? !name.value.trim() : chosen.size === 0 && !folders;
  };
  name.oninput = check;

  const isOffered = (entry: FolderListing['entries'][number]) =>
    entry.folder ||
    (files && (extensions.length === 0 || extensions.some(ending => entry.name.toLowerCase().endsWith(`.${ending.toLowerCase()}`))));
  const show = (listing: FolderListing) => {
    // Set from the reply, not the request, so confirming or making a folder refers to the folder
    // whose rows are visible.
    folder = listing.path;
    address.value = folder;
    chosen.clear();
    // Must follow the clearing, as the confirm button depends on what is chosen.
    check();
    const { parent } = listing;
    places.replaceChildren(
      ...listing.places.map(place => make('button', { onclick: () => go(place.path) }, place.name)),
      ...(parent ? [make('button', { onclick: () => go(parent) }, '↑ 上一级')] : []),
    );
    // Folders are offered even if only files may be chosen, since they are the way to other
    // folders. Endings match in any case, so "jpg" accepts "PHOTO.JPG", and an empty list of
    // extensions accepts every file.
    const rows = listing.entries.filter(isOffered).map(entry => {
      const row = make(
        'li',
        {
          className: entry.folder ? 'folder' : 'file',
          onclick: () => {
            if (kind === 'save' && !entry.folder) name.value = entry.name;
            // An entry of a kind that can't be chosen stops here; a folder can still be entered by
            // double-click.
            if (!(entry.folder ? folders : files)) return;
            if (!several) {
              chosen.clear();
              for (const other of list.children) other.classList.remove('chosen');
            }
            // Set.delete returns true if the path was chosen, so a second click takes it back.
            // With a single choice the set has just been emptied, so the row stays chosen.
            if (chosen.delete(entry.path)) row.classList.remove('chosen');
            else {
              chosen.add(entry.path);
              row.classList.add('chosen');
            }
            check();
          },
          ondblclick: () => {
            // Where several may be chosen, the two clicks before this event have toggled the row
            // twice, so the answer names the entry itself.
            if (entry.folder) go(entry.path);
            else if (kind === 'open') answer([entry.path]);
          },
        },
        make('span', {}, entry.name),
        make('time', {}, day.format(entry.changed)),
      );
      return row;
    });
    // An error takes the place of the rows, while the places stay usable for going elsewhere.
    list.replaceChildren(...(listing.error ? [make('li', {}, listing.error)] : rows));
  };
  // The dialog opens with an empty list. The reply comes as a later message, when createDialogs
  // has already stored this dialog's list method.
  go(folder);
  const element = box(
    dialog.title,
    dialog.message !== '' && make('p', {}, dialog.message),
    address,
    make('main', {}, places, list),
    kind === 'save' && name,
    make(
      'footer',
      {},
      dialog.createFolder && newFolder,
      make('button', { className: 'cancel', onclick: () => answer([]) }, '取消'),
      confirm,
    ),
  );
  element.querySelector('dialog')!.classList.add('files');
  return { element, list: show };
}
