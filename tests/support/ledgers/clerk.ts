import { type Person, steadily } from '../taughtPages';

/** Functions of the page that find what a person sees, whatever library has drawn it. */
const eyes = `
  const textOf = one => one.textContent.replace(/[\\s*]/g, '');
  const isReachable = one => {
    const { x, y, width, height } = one.getBoundingClientRect();
    const hit = width && document.elementFromPoint(x + width / 2, y + height / 2);
    return hit && (one.contains(hit) || hit.contains(one));
  };
  const all = text => [...document.querySelectorAll('body *')].filter(one =>
    textOf(one) === text && ![...one.children].some(child => textOf(child) === text) && isReachable(one));
  const heightOf = one => { const { y, height } = one.getBoundingClientRect(); return y + height / 2; };`;

/** Works in the ledger as a person does, who goes by what is written on the screen. */
export function clerkAt({ click, press, type, key, until, choose: nameStep, answer }: Person) {
  const clerk = {
    /** Clicks what bears this text, in the line of another text if given. */
    press: (text: string, line = '') =>
      click(`(() => {${eyes}
        const line = ${JSON.stringify(line)} && all(${JSON.stringify(line)})[0];
        return all(${JSON.stringify(text)}).findLast(one => line === '' || (line && Math.abs(heightOf(one) - heightOf(line)) < 12));
      })()`),
    /** Clicks the switch in the line of a text. */
    flip: (line: string) =>
      click(`(() => {${eyes}
        const line = all(${JSON.stringify(line)})[0];
        return line && [...document.querySelectorAll('[class*=switch]')].find(one => isReachable(one) && Math.abs(heightOf(one) - heightOf(line)) < 12);
      })()`),
    /** Clicks right of a caption, where its field is. */
    async enter(caption: string, distance = 30) {
      const place = `(() => {${eyes}
        const label = all(${JSON.stringify(caption)}).findLast(one => !one.closest('tr'));
        return label ? { x: Math.round(label.getBoundingClientRect().right) + ${distance}, y: heightOf(label) } : 0;
      })()`;
      // A dialog that is opening still moves, and a list that is closing still covers what is below it.
      await press(steadily(place));
    },
    async fill(caption: string, text: string) {
      await clerk.enter(caption);
      type(text);
    },
    async choose(caption: string, ...options: string[]) {
      await clerk.enter(caption);
      // The orders behind the list may show the same text.
      for (const option of options)
        await click(`(() => {${eyes} return all(${JSON.stringify(option)}).findLast(one => !one.closest('tr')); })()`);
    },
    /** Waits until a text is shown. */
    read: (text: string) => until(`(() => {${eyes} return all(${JSON.stringify(text)}).length })()`),
    /** Waits until a text is no longer shown. */
    miss: (text: string) => until(`(() => {${eyes} return !all(${JSON.stringify(text)}).length })()`),
    key,
    type,
    nameStep,
    answer,
  };
  return clerk;
}
export type Clerk = ReturnType<typeof clerkAt>;
