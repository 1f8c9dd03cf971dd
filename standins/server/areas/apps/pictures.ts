/*
 * Draws sample pictures as SVG from a text and a number. The three drawing functions take the same
 * two parameters, even where the text isn't drawn, so that a caller can pick one from the exported
 * map by its kind. The number selects the colour and, for a screen, the chart, so the same input
 * gives the same picture.
 */
import { html } from '../../kit';

const colours = ['#2F8F6B', '#D9622B', '#3B6FD4', '#8A55C9', '#C8456B', '#1F8A9E', '#B08414'];
/**
 * Wraps around the seven colours: a look of 9 gives index 2. The look must be a whole number from
 * 0 up, or the index finds no colour.
 */
const colourOf = (look: number) => colours[look % colours.length];

const svg = (width: number, height: number, content: unknown) =>
  html`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}" font-family="sans-serif">${content}</svg>`;
const box = (x: number, y: number, width: number, height: number, fill: string, opacity = 1) =>
  html`<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="10" fill="${fill}" opacity="${opacity}"/>`;

function icon(text: string, look: number) {
  return svg(
    512,
    512,
    html`<rect width="512" height="512" fill="${colourOf(look)}"/><text x="256" y="350" font-size="260" font-weight="700" fill="#fff" text-anchor="middle">${text.slice(0, 1)}</text>`,
  );
}

/** A made-up screen with a side bar, three figures and a chart. */
function screen(text: string, look: number) {
  const colour = colourOf(look);
  const count = (length: number) => Array.from({ length }, (_, index) => index);
  const bars = count(12).map(index => {
    // Heights run from 60 to 299. With look 0, the first bar is 60 + 222 = 282 high.
    const height = 60 + (((index + 2) * (look + 3) * 37) % 240);
    // SVG counts y downwards, so subtracting the height from 650 stands each bar on the same
    // baseline.
    return box(310 + index * 76, 650 - height, 44, height, colour, 0.75);
  });
  // Later shapes cover earlier ones, so the white panel must come before the bars.
  return svg(1280, 720, [
    html`<rect width="1280" height="720" fill="#F3F5F8"/><rect width="230" height="720" fill="#fff"/><rect width="1280" height="76" fill="${colour}"/><text x="32" y="50" font-size="30" font-weight="700" fill="#fff">${text}</text>`,
    count(5).map(index => box(28, 116 + index * 60, 174, 30, index === look % 5 ? colour : '#E3E7ED')),
    count(3).map(index => [box(270 + index * 332, 110, 306, 150, '#fff'), box(296 + index * 332, 190, 110 + index * 40, 36, colour, 0.5)]),
    box(270, 290, 970, 394, '#fff'),
    bars,
  ]);
}

function banner(_text: string, look: number) {
  return svg(
    1600,
    300,
    html`<rect width="1600" height="300" fill="${colourOf(look)}"/><g fill="#fff" opacity=".14"><circle cx="1380" cy="60" r="220"/><circle cx="1120" cy="300" r="150"/></g>`,
  );
}

/** Pictures for the marketplace's samples, by their kind. */
export const pictures = new Map(Object.entries({ icon, screen, banner }));
