/*
 * Opens each registered sample at two window widths and fails on serious accessibility violations,
 * sideways overflow or console errors.
 */
import axe from 'axe-core';
import { afterAll, expect, test, vi } from 'vitest';
import { page, render, until } from '../../testing/render';
import { SamplePage, samples } from './SamplePage';

/** The theme's colours are fixed, so contrast is not checked. */
const rules = { 'color-contrast': { enabled: false } };

// The tests leave the window 700 wide, so its size is set again for whatever runs next.
afterAll(() => page.viewport(414, 896));

test.each(Object.keys(samples))('the sample “%s” opens wide and narrow without errors, and passes the accessibility check', async name => {
  const errors = vi.spyOn(console, 'error');
  for (const width of [1280, 700]) {
    await page.viewport(width, 800);
    const shown = render(<SamplePage name={name} />);
    await until(() => shown.box.querySelector('h1, h2, table, form, button'));
    // Waits for loading to end so that the finished page is checked; bars inside
    // `data-keeps-loading` are exempt because they never go away.
    await until(() => !shown.box.querySelector('[role=progressbar]:not([data-keeps-loading] *)'));
    const { violations } = await axe.run(document.body, { rules, resultTypes: ['violations'] });
    const serious = violations.filter(({ impact }) => impact === 'serious' || impact === 'critical');
    // Comparing texts with an empty list makes a failure name the width, the rule and the element.
    expect(serious.map(({ id, nodes }) => `${width} ${id}: ${nodes[0].html.slice(0, 300)}`)).toEqual([]);
    expect(document.documentElement.scrollWidth, 'nothing sticks out of the window').toBeLessThanOrEqual(width);
    // Removed before the next width, since axe examines the whole body.
    shown.unmount();
  }
  expect(errors.mock.calls).toEqual([]);
});
