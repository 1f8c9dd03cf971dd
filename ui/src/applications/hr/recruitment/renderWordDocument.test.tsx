/*
 * Checks that withoutRequests removes from a document's style sheet whatever would make the
 * browser fetch something, and leaves harmless content in place.
 */
import { expect, test } from 'vitest';
import { withoutRequests } from './renderWordDocument';

test.each([
  ['an address', ':host { background: url(http://a.example/x) }'],
  ['an escaped address', String.raw`:host { background: u\72l(http://a.example/x) }`],
  ['an escaped address in a property', String.raw`:host { --x: u\72l(http://a.example/x); background: var(--x) }`],
  ['one behind a semicolon', String.raw`:host { --x: ";" u\72l(http://a.example/x); content: var(--x) }`],
  ['one whose letters are escaped as they are', String.raw`:host { --é: u\rl(http://a.example/x); background: var(--é) }`],
  ['one made of two escapes', String.raw`:host { --x: ur\6\63 (http://a.example/x); background: var(--x) }`],
  ['an initial value', String.raw`@property --x { syntax: "*"; inherits: false; initial-value: u\72l(http://a.example/x); }`],
  ['an import', '@import "http://a.example/x";'],
  ['an image set', ':host { background: image-set("http://a.example/x" 1x) }'],
])('a document’s style sheet loads nothing: %s', (_case, css) => {
  // Besides the plain spellings, the pattern looks for leftover escapes, since a browser reads
  // u\72l( as url( too.
  expect(withoutRequests(css)).not.toMatch(/url\(|@import|image-set|\\(72|r|6c)/);
});

test('list marks and embedded pictures stay', () => {
  // String.raw keeps the backslash for the CSS. A data: address carries its own bytes and causes
  // no request, so it has to survive unchanged.
  const css = withoutRequests(String.raw`p::before { content: "•\9"; } b { background: url("data:image/png;base64,AA"); }`);
  expect(css).toContain('content: "•');
  expect(css).toContain('url("data:image/png;base64,AA")');
});
