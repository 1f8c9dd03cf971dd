import type { Page } from 'playwright';
import { expect } from 'vitest';

/** Switches the recorder's question about each click off. The browser drops what is pressed in a document that hasn't been drawn yet. */
export async function withoutQuestions(tab: Page) {
  const isOff = tab.getByText('节点标注：关');
  const press = async () => {
    if (!(await isOff.isVisible())) await tab.getByText('节点标注：开').click();
    return isOff.isVisible();
  };
  await expect.poll(press).toBe(true);
}
