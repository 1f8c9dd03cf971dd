import { type ClipboardEvent, useCallback, useEffect, useRef, useState } from 'react';
import { useLatest } from '../data/useLatest';
import { askText } from '../overlay/questions';
import { cleanHtml, toLinkAddress } from './cleanHtml';

/**
 * Drives an editable element: keeps its content and selection, runs formatting commands and reports cleaned HTML.
 * `block` is the tag of the paragraph that holds the caret.
 */
export function useRichEditor(value: string, onChange: (html: string) => void, disabled: boolean) {
  const editor = useRef<HTMLDivElement>(null);
  const selection = useRef<Range>(undefined);
  const shown = useRef<string>(undefined);
  const latest = useLatest({ onChange });
  const [empty, setEmpty] = useState(!value);
  const [block, setBlock] = useState('');

  // The editor keeps its own content while typing; only a value from elsewhere replaces it.
  useEffect(() => {
    if (!editor.current || value === shown.current) return;
    editor.current.innerHTML = cleanHtml(value ?? '');
    // An empty paragraph can hold the caret only with a line break in it.
    editor.current.querySelector(':scope > p:only-child:empty')?.append(document.createElement('br'));
    selection.current = undefined;
    shown.current = value;
    setEmpty(!editor.current.textContent?.trim());
  }, [value]);

  const report = useCallback(() => {
    if (!editor.current) return;
    const html = cleanHtml(editor.current.innerHTML);
    setEmpty(!editor.current.textContent?.trim() && !editor.current.querySelector('li'));
    if (html === shown.current) return;
    shown.current = html;
    latest.current.onChange(html);
  }, [latest]);

  const remember = useCallback(() => {
    const current = getSelection();
    if (!current?.rangeCount || !editor.current?.contains(current.getRangeAt(0).commonAncestorContainer)) return;
    selection.current = current.getRangeAt(0).cloneRange();
    setBlock(document.queryCommandValue('formatBlock'));
  }, []);

  /** Restores the focus and the saved selection, or puts the caret at the end if there is none. */
  function restore(): Range {
    const range = selection.current ?? endOf(editor.current!);
    editor.current!.focus();
    select(range);
    return range;
  }

  /** A dialog that closes returns the focus, but the browser puts the caret at the start. After a click it moves on to that place. */
  function onFocus() {
    if (selection.current) select(selection.current);
    remember();
  }

  function run(command: string, argument?: string) {
    if (disabled) return;
    restore();
    const column = caretColumn();
    document.execCommand(command, false, argument);
    // The browser moves the caret to the start of a paragraph that becomes a list item.
    if (command.endsWith('List'))
      for (let left = column - caretColumn(); left > 0; left--) getSelection()!.modify('move', 'forward', 'character');
    remember();
    report();
  }

  async function link() {
    let address: string | undefined;
    const typed = await askText({ title: '插入链接', message: '', label: '请输入链接地址', confirmText: '插入' }, async text => {
      address = toLinkAddress(text);
      if (!address) throw new Error('请输入网页或邮箱地址');
    });
    if (!typed || !address) return;
    // Wait until the dialog has closed and returned the focus.
    const target = address;
    setTimeout(() => {
      if (restore().collapsed) run('insertHTML', `<a href="${target.replaceAll('"', '%22')}">${escapeHtml(typed)}</a>`);
      else run('createLink', target);
    });
  }

  function paste(event: ClipboardEvent) {
    const html = event.clipboardData.getData('text/html');
    if (!html) return;
    event.preventDefault();
    document.execCommand('insertHTML', false, cleanHtml(html));
  }

  function onInput() {
    remember();
    report();
  }

  const editorProps = { ref: editor, onInput, onPaste: paste, onMouseUp: remember, onKeyUp: remember, onFocus };
  return { editorProps, empty, block, run, link };
}

function select(range: Range) {
  const current = getSelection();
  current?.removeAllRanges();
  current?.addRange(range);
}

/** The number of characters between the start of the paragraph and the caret; 0 if text is selected. */
function caretColumn(): number {
  const current = getSelection();
  if (!current?.rangeCount || !current.isCollapsed) return 0;
  const caret = current.getRangeAt(0).cloneRange();
  current.modify('extend', 'backward', 'paragraphboundary');
  const column = [...current.toString()].length;
  select(caret);
  return column;
}

/** The caret position behind the last character, inside the last paragraph. */
function endOf(editor: HTMLElement): Range {
  let last: Element = editor;
  while (last.lastElementChild?.matches('p, div, h1, h2, h3, blockquote, ul, ol, li') && last.lastElementChild === last.lastChild)
    last = last.lastElementChild;
  const range = document.createRange();
  range.selectNodeContents(last);
  range.collapse(false);
  return range;
}

const escapeHtml = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
