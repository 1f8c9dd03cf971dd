import { StringDecoder } from 'node:string_decoder';
import { withoutToken } from './canvasLog';

/**
 * Decodes a process's output and masks the token, even when a chunk boundary splits it or a character. A chunk ending that may be the start
 * of the token is held back until the next chunk.
 */
export function createOutputReader(token: string, onText: (text: string) => void) {
  const decoder = new StringDecoder('utf8');
  let held = '';
  const take = (text: string, isLast: boolean) => {
    const all = withoutToken(held + text, token);
    const length = isLast ? 0 : beginningAtEnd(all, token);
    held = all.slice(all.length - length);
    const ready = all.slice(0, all.length - length).trim();
    if (ready) onText(ready);
  };
  return { read: (chunk: Buffer) => take(decoder.write(chunk), false), end: () => take(decoder.end(), true) };
}

function beginningAtEnd(text: string, token: string) {
  let length = Math.min(text.length, Math.max(0, token.length - 1));
  while (length > 0 && !token.startsWith(text.slice(-length))) length--;
  return length;
}
