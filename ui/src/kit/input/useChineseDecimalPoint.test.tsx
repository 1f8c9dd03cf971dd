/*
 * Enters 1, a Chinese full stop and 5 into a controlled number input, once as plain text and once
 * through a composition, and expects 1.5 rather than 15.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { cdp } from 'vitest/browser';
import { page, render } from '../../testing/render';

const send = (method: string, values: object) => (cdp() as { send(method: string, values: object): Promise<unknown> }).send(method, values);

function Quantity() {
  const [text, setText] = useState('');
  return <input type="number" value={text} onChange={event => setText(event.target.value)} />;
}

test.each(['typed', 'composed'])('a Chinese full stop that is %s in a number input is a decimal point', async how => {
  render(<Quantity />);
  await page.getByRole('spinbutton').click();
  await send('Input.insertText', { text: '1' });
  // Opens a composition that the next inserted text commits, so the full stop arrives through
  // `compositionend`.
  if (how === 'composed') await send('Input.imeSetComposition', { text: '。', selectionStart: 1, selectionEnd: 1 });
  for (const text of ['。', '5']) await send('Input.insertText', { text });
  await expect.element(page.getByRole('spinbutton')).toHaveValue(1.5);
});
