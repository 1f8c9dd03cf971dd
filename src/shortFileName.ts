/** Systems allow 255 bytes; the rest is for a number, the ending and a temporary copy. A Chinese character takes three. */
const maxBytes = 225;

export function cutName(name: string, room = maxBytes): string {
  let [cut, bytes] = ['', 0];
  for (const sign of name) {
    bytes += Buffer.byteLength(sign);
    if (bytes > room) break;
    cut += sign;
  }
  return cut;
}

/** The ending with its dot. What follows the last dot can also be a part of the name, as in "5.1 假期名单" or "日报 2026.12.27". */
export const endingOf = (fileName: string) => /(?<=.)\.(?=\w*[a-z])\w{1,20}$/i.exec(fileName)?.[0] ?? '';

/** Cuts a name that no system would take, and keeps its ending. `before` is what will be put in front of it. */
export function shortened(fileName: string, before = ''): string {
  const ending = endingOf(fileName);
  return cutName(fileName.slice(0, fileName.length - ending.length), maxBytes - Buffer.byteLength(before)) + ending;
}
