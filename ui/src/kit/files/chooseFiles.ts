/** Opens the system's file chooser; returns an empty list if it is dismissed. */
export function chooseFiles({ accept, multiple = false }: { accept?: string; multiple?: boolean } = {}): Promise<File[]> {
  const input = document.createElement('input');
  input.type = 'file';
  input.multiple = multiple;
  if (accept) input.accept = accept;
  input.tabIndex = -1;
  input.setAttribute('aria-hidden', 'true');
  Object.assign(input.style, { position: 'fixed', left: '-9999px' });
  document.body.append(input);
  return new Promise(resolve => {
    const end = (files: File[]) => {
      input.remove();
      resolve(files);
    };
    input.addEventListener('change', () => end([...(input.files ?? [])]));
    input.addEventListener('cancel', () => end([]));
    input.click();
  });
}

export const chooseImageFiles = (multiple = false) => chooseFiles({ accept: 'image/*', multiple });

/** The files that a paste or a drop carries. */
export function filesFromTransfer(transfer: DataTransfer | null | undefined): File[] {
  if (!transfer) return [];
  const listed = [...(transfer.files ?? [])];
  const files = listed.length ? listed : itemFiles(transfer);
  return files.length && isTextOfCells(transfer, files) ? [] : files;
}

const itemFiles = ({ items }: DataTransfer): File[] =>
  [...(items ?? [])]
    .filter(item => item.kind === 'file')
    .map(item => item.getAsFile())
    .filter(file => file !== null);

/** Spreadsheet programs copy cells as text and as a picture. A field into which they are pasted gets the text. */
const isTextOfCells = (transfer: DataTransfer, files: File[]): boolean =>
  !!document.activeElement?.matches(':read-write') &&
  files.every(file => file.type.startsWith('image/')) &&
  transfer.getData('text/plain') !== '' &&
  /<(table|tr|td)\b/i.test(transfer.getData('text/html'));
