/*
 * Simulates the file and keyboard input of a user, and catches downloads, by dispatching DOM
 * events or intercepting clicks in the tested page. The input helpers for files share
 * `transferOf`, because a `FileList` can't be constructed directly but a `DataTransfer` supplies
 * one.
 */
import { vi } from 'vitest';
import type { Locator } from 'vitest/browser';

type Target = Element | Locator;
const elementOf = (target: Target) => (target instanceof Element ? target : target.element());

function transferOf(files: File[]) {
  const transfer = new DataTransfer();
  for (const file of files) transfer.items.add(file);
  return transfer;
}

/** Sets the files that the page's next file chooser returns. */
export function choose(...files: File[]): void {
  // Call this before the page opens its chooser. The replaced `click` opens no native dialog and
  // removes itself at first use, so one call serves one chooser. The files are set before `change`
  // fires, since handlers read them from the input.
  const click = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    this.files = transferOf(files).files;
    click.mockRestore();
    this.dispatchEvent(new Event('change', { bubbles: true }));
  });
}

export function drop(target: Target, ...files: File[]): void {
  const dataTransfer = transferOf(files);
  for (const type of ['dragenter', 'dragover', 'drop'])
    elementOf(target).dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
}

/** Pastes files into the focused element. */
export function paste(...files: File[]): void {
  const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData: transferOf(files) });
  (document.activeElement ?? document.body).dispatchEvent(event);
}

const onePixel = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';

/** A PNG of one pixel. */
export const picture = (name = '图片.png') =>
  new File([Uint8Array.from(atob(onePixel), sign => sign.charCodeAt(0))], name, { type: 'image/png' });

/** The Enter that ends a composition of a Chinese input method. */
export function enterWhileComposing(target: Target): void {
  // Carries both signs of a composition, `isComposing` and key code 229, so page code that checks
  // either one recognises it.
  const key = { key: 'Enter', keyCode: 229, isComposing: true, bubbles: true, cancelable: true };
  elementOf(target).dispatchEvent(new KeyboardEvent('keydown', key));
}

/** Captures what the page would download. */
export async function savedFile(work: () => Promise<unknown>): Promise<{ name: string; content: Blob } | undefined> {
  let file: { name: string; content: Promise<Blob> } | undefined;
  const catchDownload = (event: MouseEvent) => {
    if (!(event.target instanceof HTMLAnchorElement) || !event.target.download) return;
    event.preventDefault();
    // The fetch starts within the click, because the page may revoke an object URL right after it.
    // If several downloads are started, the last one is returned.
    file = { name: event.target.download, content: fetch(event.target.href).then(answer => answer.blob()) };
  };
  window.addEventListener('click', catchDownload, true);
  await work();
  window.removeEventListener('click', catchDownload, true);
  return file && { name: file.name, content: await file.content };
}
