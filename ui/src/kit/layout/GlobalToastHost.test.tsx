import { afterEach, expect, test, vi } from 'vitest';
import { page, render } from '../../testing/render';
import { toast } from './toast';

afterEach(() => {
  vi.useRealTimers();
});

test('toasts are shown one after another, each for its own time', async () => {
  render(<main />);
  await expect.element(page.getByRole('main')).toBeInTheDocument();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  toast.success('已保存');
  toast.error(' 保存失败 ');
  toast.info('   ');
  toast.info('已保存');
  const texts = () => [...document.querySelectorAll('[data-global-toast] .MuiAlert-message')].map(item => item.textContent);
  const after = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return texts();
  };
  await vi.waitUntil(() => texts().length > 0);
  expect(await after(2700)).toEqual(['已保存']);
  expect(await after(200)).toEqual(['保存失败']);
  expect(await after(4300)).toEqual(['保存失败']);
  expect(await after(300)).toEqual(['已保存']);
  expect(await after(3000)).toEqual([]);
});
