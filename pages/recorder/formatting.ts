import { focusedElement } from './fields';
import type { Notice } from './notice';

const notRecorded = '选中文字后设置的格式不会录制，执行时文字没有这个格式';
/** Editors draw a changed format a little later. */
const drawnWithinMs = 100;

/** What gives the text of an editor its look. */
const formatOf = (editor: Element) =>
  Array.from(editor.querySelectorAll('*'), element => `${element.tagName} ${element.getAttribute('style')}`).join();

/** Tells the user that the format of selected text isn't recorded: a run sets the text only. */
export function createFormatting(notice: Notice) {
  let selected: { editor: Element; text: string | null; format: string } | undefined;

  function beforePress() {
    const editor = focusedElement();
    const isSelected = editor?.ownerDocument.getSelection()?.isCollapsed === false;
    selected =
      editor && isSelected && (editor as HTMLElement).isContentEditable
        ? { editor, text: editor.textContent, format: formatOf(editor) }
        : undefined;
  }
  /** The button may have been pressed when the mouse button went down. */
  function onClick() {
    if (!selected) return;
    const { editor, text, format } = selected;
    setTimeout(() => {
      if (editor.textContent === text && formatOf(editor) !== format) notice.show(notRecorded);
    }, drawnWithinMs);
  }

  return {
    beforePress,
    onClick,
    /** Call before the page gets a key, or a click that was held back. */
    beforeAction() {
      beforePress();
      onClick();
    },
  };
}
