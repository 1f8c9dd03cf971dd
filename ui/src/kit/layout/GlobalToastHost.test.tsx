/*
 * Checks the toast queue and the toast's position in a real page, where layout, focus of the
 * pointer and animation frames matter. Each test waits for the page, then fakes only the timeout
 * functions, and sends toasts through the `toast` functions. From then on a toast's display time
 * passes only when the test advances the clock, while drawing goes on in real time.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { eventually, page, render } from '../../testing/render';
import { Button } from '../controls';
import { FormFooter } from '../form';
import { toast } from './toast';

// Runs after a failed test too, so a faked clock never leaks into the next one.
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Animation frames are not among the faked functions, so this still resolves while the clock
 * stands still.
 */
const frame = () => new Promise(resolve => requestAnimationFrame(resolve));
/**
 * Gives an empty string while no toast is on screen, which lets the sampling below record gaps.
 */
const shownText = () => document.querySelector('[data-global-toast] .MuiAlert-message')?.textContent ?? '';

test('toasts are shown one after another, each for its own time, and a failure before what else waits', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  toast.success('已保存');
  // Blank after trimming, so it must not take a place in the queue.
  toast.info('   ');
  toast.info('已保存');
  // Sent last but expected second: it goes behind the toast on screen and ahead of the waiting
  // info. Its outer spaces must be gone when it is shown.
  toast.error(' 保存失败 ');

  // Tenths of a second in which each text was on screen, in order.
  const seen: [text: string, tenths: number][] = [];
  // The three toasts need 28 + 45 + 28 = 101 tenths, so 115 leaves room for the changes between
  // them. The two frames let React draw and start a new toast's timer before the clock moves on by
  // 100 ms.
  for (let tenth = 0; tenth < 115; tenth++) {
    await frame();
    await frame();
    const last = seen.at(-1);
    // Equal neighbouring samples are counted in one entry, so a text that returns later gets an
    // entry of its own.
    if (last?.[0] === shownText()) last[1]++;
    else seen.push([shownText(), 1]);
    await vi.advanceTimersByTimeAsync(100);
  }
  const texts = seen.filter(([text]) => text);
  expect(texts.map(([text]) => text)).toEqual(['已保存', '保存失败', '已保存']);
  // The durations are 2.8, 4.5 and 2.8 seconds; three tenths either way allow for the delay
  // between drawing and the start of a timer.
  for (const [index, tenths] of [28, 45, 28].entries()) expect(Math.abs(texts[index][1] - tenths)).toBeLessThanOrEqual(3);
});

test('an outcome that is already waiting is not queued again', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // each toast stays until it is closed
  // The second and the last 二 arrive while one is already waiting behind 一, so three of the five
  // calls remain.
  for (const text of ['一', '二', '二', '三', '二']) toast.error(text);
  const seen: string[] = [];
  for (const next of ['一', '二', '三']) {
    await expect.element(page.getByText(next)).toBeVisible();
    seen.push(shownText());
    await page.getByRole('button', { name: '关闭' }).click();
  }
  // With no alert left after three closings, no repeated toast can still be in the queue.
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  expect(seen).toEqual(['一', '二', '三']);
});

test('a toast that appears under the resting pointer makes the next one wait no longer', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  for (const text of ['一', '二', '三']) toast.success(text);
  await page.getByRole('button', { name: '关闭' }).click(); // the pointer now rests on the button of the second toast
  // Steps of 1,000 ms use up the second toast's 2,800 ms in the third step. The toast after it
  // lasts just as long, so the polling can't step over it.
  await expect.element(page.getByText('二')).toBeVisible();
  // Its time begins a moment after it is drawn.
  await expect.poll(() => vi.advanceTimersByTimeAsync(1_000).then(shownText)).toBe('三');
});

const corner = { position: 'fixed', bottom: 0, right: 0 } as const;
test.each([
  [
    'the footer of a form',
    <div key="1" style={corner}>
      <FormFooter issues={[]}>
        <button type="button">保存</button>
      </FormFooter>
    </div>,
  ],
  [
    'a high composer',
    <div key="2" data-composer="" style={{ ...corner, height: 200 }}>
      <button type="button">保存</button>
    </div>,
  ],
  [
    'a main button of the page',
    <Button key="3" variant="contained" style={{ ...corner, bottom: 60, right: 80 }}>
      保存
    </Button>,
  ],
])('a toast leaves %s free, also one that appears later, and lets clicks through', async (_place, place) => {
  const view = render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  toast.error('保存失败');
  await expect.element(page.getByText('保存失败')).toBeVisible();
  // The obstacle is added only once the toast is visible, so the toast has to move and not merely
  // start in the right place.
  view.rerender(place);
  const button = page.getByRole('button', { name: '保存' });
  await expect.element(button).toBeVisible();
  const shown = () => document.querySelector('[data-global-toast]')!.getBoundingClientRect();
  // Measured anew on each attempt, because the toast may still be moving.
  await eventually(() => expect(shown().bottom).toBeLessThan(button.element().getBoundingClientRect().top));
  // `elementFromPoint` passes over elements with `pointer-events: none`. The point lies near the
  // toast's left edge, away from its close button, which does accept clicks.
  expect(document.elementFromPoint(shown().left + 60, shown().top + 20)?.closest('[data-global-toast]')).toBeNull();
});
