/**
 * Guesses whether the page is dark by going from explicit signs to measured ones: class names,
 * theme attributes, the declared colour scheme, then background colours and at last the text
 * colour. The first sign of darkness ends the search. The colour helpers read the `rgb()` text of
 * computed styles and treat any other form as unknown.
 */
const darkClasses = ['dark', 'dark-mode', 'theme-dark', 'night', 'night-mode'];
const darkMarks = ['data-theme', 'data-color-mode', 'data-bs-theme', 'data-mui-color-scheme'];

/** Whether the page shows light text on a dark background. */
export function isPageDark(): boolean {
  // A missing `body` or a failing style lookup lands in the `catch` and counts as not dark.
  try {
    const { documentElement: root, body } = document;
    const both = [root, body];
    if (both.some(element => darkClasses.some(name => element.classList.contains(name)))) return true;
    if (both.some(element => darkMarks.some(name => element.getAttribute(name)?.toLowerCase() === 'dark'))) return true;
    const asked = document.querySelector('meta[name="color-scheme"]')?.getAttribute('content')?.toLowerCase() ?? '';
    if (isDarkScheme(asked) || isDarkScheme(getComputedStyle(root).colorScheme)) return true;

    const ground = getComputedStyle(body).backgroundColor;
    // A transparent body lets the root's background show through, so the root is asked only in
    // that case.
    if (isDarkColour(ground) || (isTransparent(ground) && isDarkColour(getComputedStyle(root).backgroundColor))) return true;
    for (const selector of ['#app', '#root', '#__next']) {
      const app = document.querySelector(selector);
      if (!app) continue;
      const { width, height } = app.getBoundingClientRect();
      // A small app container says little about the page. In a 1000 by 800 window it has to cover
      // at least 400,000 square pixels.
      const isLarge = width * height >= (innerWidth * innerHeight) / 2;
      if (isLarge && isDarkColour(getComputedStyle(app).backgroundColor)) return true;
    }
    // Unknown text colour becomes 0 and so counts as not light.
    return (luminance(getComputedStyle(body).color) ?? 0) > 200;
  } catch (error) {
    console.warn('Error determining if page is dark:', error);
    return false;
  }
}

/**
 * Exact matches only: `light dark` means that the page supports both, which does not prove that it
 * is dark now.
 */
const isDarkScheme = (scheme: string) => scheme === 'dark' || scheme === 'only dark';
const isTransparent = (colour: string) => colour === 'transparent' || colour.startsWith('rgba(0, 0, 0, 0)');

function luminance(colour: string): number | undefined {
  const found = /^rgba?\((\d+), (\d+), (\d+)/.exec(colour);
  if (!found || isTransparent(colour)) return;
  // Weighted for the eye: `rgb(0, 0, 255)` gives 0.114 * 255 = 29.07, which `isDarkColour` takes
  // as dark.
  return 0.299 * Number(found[1]) + 0.587 * Number(found[2]) + 0.114 * Number(found[3]);
}

function isDarkColour(colour: string): boolean {
  const value = luminance(colour);
  return value !== undefined && value < 128;
}
