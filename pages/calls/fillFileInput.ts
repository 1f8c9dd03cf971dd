import type { FileForPage } from '../../common/skill/fileTransfer';

/** Puts a file into the page's file field that fits the hint, as if the user had chosen it. */
export default function fillFileInput({ base64, name, type, hint }: FileForPage): { message: string } | { error: string } {
  const inputs = [...document.querySelectorAll<HTMLInputElement>('input[type="file" i]')];
  if (inputs.length === 0) return { error: '页面没有找到文件上传框，请先让页面进入上传状态' };
  const wanted = hint.trim().toLowerCase();
  const find = (wordsOf: (input: HTMLInputElement) => (string | null | undefined)[]) =>
    wanted ? inputs.find(input => wordsOf(input).join(' ').toLowerCase().includes(wanted)) : undefined;
  const target =
    find(input => [input.accept, input.name, input.id, input.closest('label')?.textContent]) ??
    find(input => [input.parentElement?.textContent]) ?? // the parent's text may describe several fields
    inputs.find(input => input.offsetParent) ??
    inputs[0];
  try {
    const bytes = Uint8Array.from(atob(base64), character => character.charCodeAt(0));
    const files = new DataTransfer();
    files.items.add(new File([bytes], name, { type }));
    target.files = files.files;
    for (const event of ['input', 'change']) target.dispatchEvent(new Event(event, { bubbles: true }));
    return { message: `已把文件「${name}」填入网页上传框` };
  } catch (error) {
    return { error: (error as Error).message };
  }
}
