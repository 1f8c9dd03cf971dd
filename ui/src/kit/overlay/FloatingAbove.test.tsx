/*
 * Checks in a real browser that a floating piece follows its anchor through hiding and a window
 * resize. `Part` supplies an anchor fixed to the bottom edge, so each expected position follows
 * from the window height.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { page, render } from '../../testing/render';
import { Box } from '..';
import { FloatingAbove } from './FloatingAbove';
import { OverlayHome } from './OverlayHome';

function Part() {
  // State rather than a ref, because the piece can be rendered only after a second render, once
  // the anchor element exists.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  return (
    <Box ref={setAnchor} sx={{ position: 'fixed', left: 40, bottom: 0, width: 200, height: 50 }}>
      {anchor && <FloatingAbove anchor={anchor}>照着做</FloatingAbove>}
    </Box>
  );
}

test('a piece above an element is hidden with its part of the page, and in place again if the window was resized meanwhile', async () => {
  await page.viewport(1280, 800);
  const { box } = render(
    <OverlayHome>
      <Part />
    </OverlayHome>,
  );
  const piece = page.getByText('照着做');
  const place = () => {
    const { left, bottom } = piece.element().getBoundingClientRect();
    return [Math.round(left), Math.round(bottom)];
  };
  // The anchor is 50 high at the bottom of an 800 window, so its top, and the piece's bottom, is
  // at 750.
  await expect.poll(place).toEqual([40, 750]);
  box.hidden = true;
  await expect.element(piece).not.toBeVisible();
  await page.viewport(1400, 900);
  // An element that isn't displayed has an all-zero rectangle.
  await expect.poll(place).toEqual([0, 0]);
  box.hidden = false;
  await expect.poll(place).toEqual([40, 850]);
});
