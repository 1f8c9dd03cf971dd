/** A short mark of a text that doesn't reveal it: equal texts have the same, different ones practically never. */
export function digestOf(text: string): string {
  let [one, other] = [0xdeadbeef, 0x41c6ce57];
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    one = Math.imul(one ^ code, 0x9e3779b1);
    other = Math.imul(other ^ code, 0x5f356495);
  }
  one = Math.imul(one ^ (one >>> 15), 0x85ebca77) ^ Math.imul(other ^ (other >>> 13), 0xc2b2ae3d);
  other = Math.imul(other ^ (other >>> 15), 0x85ebca77) ^ Math.imul(one ^ (one >>> 13), 0xc2b2ae3d);
  return [one, other].map(part => (part >>> 0).toString(36)).join('');
}
