import type { ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, onTestFinished, vi } from 'vitest';
import { type Locator, page } from 'vitest/browser';
import type { EnterpriseSession } from '../api';
import { KitProviders } from '../kit';

export { page, userEvent } from 'vitest/browser';

const shown = new Set<{ root: Root; box: HTMLElement }>();

afterEach(() => {
  for (const { root, box } of shown) {
    root.unmount();
    box.remove();
  }
  shown.clear();
  toasts.splice(0);
});

/**
 * Shows a piece in the test's real page, below `KitProviders`; it is taken away after the test.
 * Find things with `page.getByRole(…)` and wait with `expect.element(…)`, both from this file and vitest.
 */
export function render(
  node: ReactNode,
  session?: EnterpriseSession,
): { box: HTMLElement; rerender(next: ReactNode): void; unmount(): void } {
  const box = document.body.appendChild(document.createElement('div'));
  box.style.height = '100vh';
  const root = createRoot(box);
  const entry = { root, box };
  shown.add(entry);
  const draw = (next: ReactNode) => root.render(<KitProviders session={session}>{next}</KitProviders>);
  draw(node);
  return {
    box,
    rerender: draw,
    unmount() {
      shown.delete(entry);
      root.unmount();
      box.remove();
    },
  };
}

/** Waits until the check no longer throws, also on a busy machine. */
export const eventually = <Value,>(check: () => Value | Promise<Value>): Promise<Value> => vi.waitFor(check, { timeout: 60_000 });

export const button = (name: string | RegExp, within: Pick<Locator, 'getByRole'> = page) =>
  within.getByRole('button', { name, exact: true });
export const field = (name: string) => page.getByRole('textbox', { name, exact: true });
export const row = (name: string | RegExp) => page.getByRole('row', { name });

/** The toasts since the last press. */
const toasts: string[] = [];
for (const press of ['pointerdown', 'keydown', 'input']) window.addEventListener(press, () => void toasts.splice(0), true);
new MutationObserver(changes => {
  for (const node of changes.flatMap(({ addedNodes }) => [...addedNodes]))
    if (node instanceof Element) for (const toast of node.querySelectorAll('[data-global-toast]')) toasts.push(toast.textContent);
}).observe(document, { childList: true, subtree: true });

/** Waits until the page says this, be it in a toast whose time is up before a busy machine looks at the page. */
export async function see(text: string | RegExp): Promise<void> {
  const isToast = () => toasts.some(toast => (typeof text === 'string' ? toast.includes(text) : text.test(toast)));
  const isShown = () => page.getByText(text).first().query()?.checkVisibility({ visibilityProperty: true }) ?? false;
  await expect.poll(() => isToast() || isShown(), { message: `the page doesn’t say ${text}` }).toBe(true);
}

/** Chooses an option of a select; by default the first one. */
export async function pick(field: string, option: string | RegExp = /./): Promise<void> {
  await page.getByRole('combobox', { name: field }).click();
  await page.getByRole('option', { name: option, exact: true }).first().click();
}

/** Closes the toast that is shown, unless its time is up: on a busy machine it may go before a click of the mouse arrives. */
export const closeToast = () => document.querySelector<HTMLElement>('[data-global-toast] button')?.click();

/** The user comes back to the window after this time. */
export function comeBackAfter(ms: number): void {
  if (!vi.isFakeTimers()) {
    vi.useFakeTimers({ toFake: ['Date'] });
    onTestFinished(() => void vi.useRealTimers());
  }
  vi.setSystemTime(Date.now() + ms);
  window.dispatchEvent(new Event('focus'));
}

/** A promise that the test settles itself, for responses that are late or fail. */
export function later<Value = void>(): { promise: Promise<Value>; resolve(value: Value): void; reject(error: unknown): void } {
  let settle: { resolve(value: Value): void; reject(error: unknown): void } | undefined;
  const promise = new Promise<Value>((resolve, reject) => {
    settle = { resolve, reject };
  });
  return { promise, ...settle! };
}

/** Runs a hook in the page; `current` is what it returned last. */
export async function renderHook<Result>(
  hook: () => Result,
): Promise<{ readonly current: Result; unmount(): void; again(next: () => Result): void }> {
  const latest: { result?: Result; use: () => Result } = { use: hook };
  const Probe = () => {
    latest.result = latest.use();
    return <i data-hook="" />;
  };
  const { unmount, rerender, box } = render(<Probe />);
  await until(() => box.querySelector('[data-hook]'));
  return {
    get current() {
      return latest.result as Result;
    },
    unmount,
    again(next) {
      latest.use = next;
      rerender(<Probe />);
    },
  };
}

/** Waits for a condition, long enough for a busy machine; returns the condition's value. */
export const until = <Found,>(condition: () => Found | Promise<Found>) => vi.waitUntil(condition, { timeout: 60_000 });
