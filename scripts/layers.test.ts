/*
 * Pins the import rules between folders with examples of allowed and forbidden pairs, and the
 * circle search with a small graph. The rule functions look only at path text, so the paths in the
 * tables needn't exist. Importing the checker doesn't scan the source tree, since that happens
 * only when it is run as a script.
 */
import { expect, test } from 'vitest';
import { burdensFirstScreen, findCircle, mayImport, mayImportModule } from './layers.mjs';

test.each([
  ['applications/hr/pay/PayPage.tsx', 'applications/hr/menus', true],
  ['applications/hr/pay/PayPage.tsx', 'shared/media', true],
  ['applications/hr/pay/PayPage.tsx', 'applications/finance/books', false],
  ['sections/apps/Page.tsx', 'applications/hr/HrApp', false],
  ['sections/chat/Page.tsx', 'app/AppRoot', false],
  ['shared/thread/List.tsx', 'sections/chat/store', false],
  ['kit/table/DataTable.tsx', 'host/root', false],
  ['sections/chat/Page.tsx', 'testing/render', false],
  ['app/EditorWindow.tsx', 'sections/browser/editor', true],
])('%s importing %s: %s', (from, to, allowed) => {
  expect(mayImport(from, to)).toBe(allowed);
});

// The chat section and `app/EditorWindow.tsx` are the two exceptions here: the first may be part
// of the start-up bundle, and the second isn't counted as first screen.
test.each([
  ['app/AppRoot.tsx', 'sections/browser/editor/drafts', true],
  ['app/shell/AppShell.tsx', 'applications/hr/HrApp', true],
  ['app/sectionPages.ts', 'sections/chat/wubao.section', false],
  ['app/EditorWindow.tsx', 'sections/browser/editor', false],
])('%s importing %s adds to the start-up bundle: %s', (from, to, burdens) => {
  expect(burdensFirstScreen(from, to)).toBe(burdens);
});

test('a circle of files is found behind files that have none', () => {
  const imports = { a: ['b', 'c'], b: ['d'], c: ['e'], d: [], e: ['f'], f: ['c'] };
  // The search goes from a through b and d, which lead nowhere, then through c, e and f back to c.
  // Only the part from c on is returned, without a; once f imports nothing, the result is empty.
  expect(findCircle(new Map(Object.entries(imports)))).toEqual(['c', 'e', 'f']);
  expect(findCircle(new Map(Object.entries({ ...imports, f: [] })))).toEqual([]);
});

test.each([
  ['shell/updates/index.ts', 'device', false],
  ['shell/handlers.ts', 'skills/runner', false],
  ['browser/index.ts', 'device', false],
  ['device/index.ts', 'shell', true],
])('in the main process, %s importing %s: %s', (from, to, allowed) => {
  expect(mayImportModule(from, to)).toBe(allowed);
});
