import { expect, test } from 'vitest';
import { mayImport } from './layers.mjs';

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
