import { afterEach, expect, test, vi } from 'vitest';
import { page, render } from '../../testing/render';
import { FormFooter } from '../form';
import { toast } from './toast';

afterEach(() => {
  vi.useRealTimers();
});

const frame = () => new Promise(resolve => requestAnimationFrame(resolve));
const shownText = () => document.querySelector('[data-global-toast] .MuiAlert-message')?.textContent ?? '';

test('toasts are shown one after another, each for its own time', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  toast.success('已保存');
  toast.error(' 保存失败 ');
  toast.info('   ');
  toast.info('已保存');

  // Tenths of a second in which each text was on screen, in order.
  const seen: [text: string, tenths: number][] = [];
  for (let tenth = 0; tenth < 115; tenth++) {
    await frame();
    await frame();
    const last = seen.at(-1);
    if (last?.[0] === shownText()) last[1]++;
    else seen.push([shownText(), 1]);
    await vi.advanceTimersByTimeAsync(100);
  }
  const texts = seen.filter(([text]) => text);
  expect(texts.map(([text]) => text)).toEqual(['已保存', '保存失败', '已保存']);
  for (const [index, tenths] of [28, 45, 28].entries()) expect(Math.abs(texts[index][1] - tenths)).toBeLessThanOrEqual(3);
});

test('a toast leaves the buttons of a form on the page free', async () => {
  render(
    <div style={{ position: 'fixed', bottom: 0, right: 0 }}>
      <FormFooter issues={[]}>
        <button type="button">保存</button>
      </FormFooter>
    </div>,
  );
  const button = page.getByRole('button', { name: '保存' });
  await expect.element(button).toBeVisible();
  toast.error('保存失败');
  await expect.element(page.getByText('保存失败')).toBeVisible();
  const toastBox = document.querySelector('[data-global-toast]')!.getBoundingClientRect();
  expect(toastBox.bottom).toBeLessThan(button.element().getBoundingClientRect().top);
});
