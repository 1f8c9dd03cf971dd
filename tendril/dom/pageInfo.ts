/**
 * Measures the page and the scroll position, and turns them into the text around the element list.
 * `getPageInfo` reads the live window once, and `describePage` works only from the values it is
 * given. The `pixels_` fields are distances outside the viewport, the `pages_` fields are the same
 * in viewport heights, and `current_page_position` is a fraction of the scrollable height that is
 * shown as a percentage.
 */
interface PageInfo {
  viewport_width: number;
  viewport_height: number;
  page_width: number;
  page_height: number;
  scroll_x: number;
  scroll_y: number;
  pixels_above: number;
  pixels_below: number;
  pixels_left: number;
  pixels_right: number;
  pages_above: number;
  pages_below: number;
  total_pages: number;
  current_page_position: number;
}

export function getPageInfo(): PageInfo {
  const { documentElement: root, body } = document;
  const viewport_width = window.innerWidth;
  const viewport_height = window.innerHeight;
  // Depending on the page's styles, either the root or the body reports the full content size, so
  // the larger one is taken.
  const page_width = Math.max(root.scrollWidth, body.scrollWidth);
  const page_height = Math.max(root.scrollHeight, body.scrollHeight);
  const scroll_x = window.scrollX || window.pageXOffset || root.scrollLeft || 0;
  const scroll_y = window.scrollY || window.pageYOffset || root.scrollTop || 0;
  // With a page of 3000px, a viewport of 800 and a scroll of 600, 1600px or 2.0 pages are below,
  // and the position is 600 / 2200, about 27%. The clamp keeps overscrolling from giving a
  // negative rest.
  const pixels_below = Math.max(0, page_height - (viewport_height + scroll_y));
  // A viewport without height would otherwise give Infinity or NaN.
  const inPages = (pixels: number) => (viewport_height ? pixels / viewport_height : 0);
  return {
    viewport_width,
    viewport_height,
    page_width,
    page_height,
    scroll_x,
    scroll_y,
    pixels_above: scroll_y,
    pixels_below,
    pixels_left: scroll_x,
    pixels_right: Math.max(0, page_width - (viewport_width + scroll_x)),
    pages_above: inPages(scroll_y),
    pages_below: inPages(pixels_below),
    total_pages: inPages(page_height),
    current_page_position: scroll_y / Math.max(1, page_height - viewport_height),
  };
}

/** The header and footer of the element list: the page's address, its size, and what is outside the list. */
export function describePage(url: string, title: string, info: PageInfo, expansion: number): { header: string; footer: string } {
  const isWhole = expansion === -1;
  const pages = (count: number) => count.toFixed(1);
  const more = (pixels: number, count: number, side: string) =>
    `... ${pixels} pixels ${side} (${pages(count)} pages) - scroll to see more ...`;
  const header = [
    `Current Page: [${title}](${url})`,
    `Page info: ${info.viewport_width}x${info.viewport_height}px viewport, ${info.page_width}x${info.page_height}px total page size, ${pages(info.pages_above)} pages above, ${pages(info.pages_below)} pages below, ${pages(info.total_pages)} total pages, at ${(info.current_page_position * 100).toFixed(0)}% of page`,
    '',
    `Interactive elements from top layer of the current page ${isWhole ? '(full page)' : 'inside the viewport'}:`,
    '',
    info.pixels_above > 4 && !isWhole ? more(info.pixels_above, info.pages_above, 'above') : '[Start of page]',
  ];
  // A rest of up to 4px counts as the end, as it does at the top. In full-page mode nothing is
  // left out of the list, so there is no hint to scroll.
  const hasMore = info.pixels_below > 4 && !isWhole;
  return { header: header.join('\n'), footer: hasMore ? more(info.pixels_below, info.pages_below, 'below') : '[End of page]' };
}
