const shortestPiece = 600;

/**
 * Cuts a growing text between top-level blocks. The pieces before the last never change again, so only the last one is parsed
 * again when more text arrives.
 */
export function splitStreamingText(text: string): string[] {
  const pieces: string[] = [];
  let [start, offset] = [0, 0];
  let fence = '';
  let afterBlank = false;
  for (const line of text.split('\n')) {
    // An indented line or a list item may continue the block above the blank line.
    const beginsBlock = afterBlank && !fence && /^[^\s\d*+-]/.test(line);
    if (beginsBlock && offset - start >= shortestPiece) {
      pieces.push(text.slice(start, offset));
      start = offset;
    }
    const mark = /^\s*(`{3,}|~{3,})/.exec(line)?.[1];
    if (mark && !fence) fence = mark;
    else if (mark?.startsWith(fence)) fence = '';
    afterBlank = line.trim() === '';
    offset += line.length + 1;
  }
  return [...pieces, text.slice(start)];
}
