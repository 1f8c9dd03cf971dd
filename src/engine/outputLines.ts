/** No event is this long; a longer line would exceed what one string can hold. */
const maxLineLength = 64 * 1024 * 1024;

/** Splits output that arrives in pieces into its lines. A line that is too long is cut. */
export function createOutputLines(onLine: (line: string) => void, maxLength = maxLineLength) {
  // Joined only once per line: a single event may arrive in hundreds of pieces.
  let pieces: string[] = [];
  let length = 0;

  function keep(piece: string) {
    const kept = piece.slice(0, maxLength - length);
    if (!kept) return;
    pieces.push(kept);
    length += kept.length;
  }

  return (text: string) => {
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      keep(text.slice(start, end));
      const line = pieces.length === 1 ? pieces[0] : pieces.join('');
      [pieces, length] = [[], 0];
      start = end + 1;
      onLine(line);
    }
    keep(text.slice(start));
  };
}
