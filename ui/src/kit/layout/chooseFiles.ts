/** Opens the system's file chooser; returns an empty list if it is dismissed. */
export function chooseFiles({ accept, multiple = false }: { accept?: string; multiple?: boolean } = {}): Promise<File[]> {
  const input = document.createElement('input');
  input.type = 'file';
  input.multiple = multiple;
  if (accept) input.accept = accept;
  // Hidden from sight, tab order and assistive technology while it is in the document.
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
    // Without this the promise would stay pending, and the input in the page, after a dismissed
    // chooser.
    input.addEventListener('cancel', () => end([]));
    input.click();
  });
}

export const chooseImageFiles = (multiple = false) => chooseFiles({ accept: 'image/*', multiple });

/** The files that a paste or a drop carries. */
export function filesFromTransfer(transfer: DataTransfer | null | undefined): File[] {
  if (!transfer) return [];
  // `files` comes first; `items` is read just if that is empty, and may also hold text, which is
  // left out.
  if (transfer.files?.length) return [...transfer.files];
  return [...(transfer.items ?? [])]
    .filter(item => item.kind === 'file')
    .map(item => item.getAsFile())
    .filter(file => file !== null);
}
