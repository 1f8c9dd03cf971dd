/*
 * Prints a small page to PDF and expects its lines back in order.
 */
import { expect } from 'vitest';
import { test } from '../../tests/support/page';
import { pdfText } from './pdfText';

test('the lines of a printed page are extracted', async ({ page }) => {
  await page.setContent('<h1>青岚采购合同</h1><p>甲方（采购方）：杭州青岚茶业有限公司</p><p>合同金额：128,000 元 (含税)</p>');
  expect(pdfText(await page.pdf())).toBe('青岚采购合同\n甲方（采购方）：杭州青岚茶业有限公司\n合同金额：128,000 元 (含税)');
  // No complete object is found here, so the text is empty.
  expect(pdfText(Buffer.from('%PDF-1.7 broken'))).toBe('');
});
