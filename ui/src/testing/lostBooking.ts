import type { ReactNode } from 'react';
import { expect } from 'vitest';
import { loseAnswer, mayBeSaved } from './network';
import { button, page, see } from './render';
import { renderSignedIn, signInAs } from './signedIn';

export type Ids = Record<string, string>;

/** Something that must be stored once, and how a user does it. */
export interface Booking {
  name: string;
  /** Makes the record that is booked on; `open` and `count` are given its ids. */
  prepare?(): Promise<Ids>;
  shows: ReactNode;
  client: object;
  operation: string;
  /** Goes from the page to a filled dialog. */
  open(ids: Ids): Promise<unknown>;
  change(): Promise<unknown>;
  submit: string | RegExp;
  /** On a page instead of in a dialog: how the user starts over. */
  startOver?(): Promise<unknown>;
  /** How many of its kind the server has stored. */
  count(ids: Ids): Promise<number>;
  /** What the page shows after each of up to two bookings, while the dialog is still open. */
  listed(count: number): string | RegExp;
  honoured?: boolean;
}

/** Loses the response to a booking; then the user presses again, changes something first, or closes the dialog and starts over. */
export async function expectBookedOnce(booking: Booking): Promise<void> {
  const { client, operation, open, change, submit, count, listed } = booking;
  await signInAs('owner');
  const ids = (await booking.prepare?.()) ?? {};
  const before = await count(ids);
  await renderSignedIn(booking.shows);

  const lose = async (stored: number) => {
    loseAnswer(client as Record<string, unknown>, operation);
    await button(submit).click();
    await see(mayBeSaved);
    await see(listed(stored));
    expect(await count(ids)).toBe(before + stored);
  };
  const close = async () => {
    if (booking.startOver) return void (await booking.startOver());
    await button('取消').click();
    const discard = button('放弃修改');
    await expect.poll(() => discard.elements().length > 0 || button(submit).elements().length === 0).toBe(true);
    if (discard.elements().length > 0) await discard.click();
    await expect.element(button(submit)).not.toBeInTheDocument();
  };
  const dismissQuestion = async () => {
    await see(/仍要提交吗？/);
    await button('取消').last().click();
    await expect.element(button('仍要提交')).not.toBeInTheDocument();
    const messages = page.getByRole('alert').elements();
    expect(messages.map(({ textContent }) => textContent)).not.toContain('');
  };

  await open(ids);
  await lose(1);
  if (booking.honoured) {
    await button(submit).click();
    await expect.element(button(submit)).not.toBeInTheDocument();
    expect(await count(ids)).toBe(before + 1);

    await open(ids);
    await lose(2);
    await change();
    await button(submit).click();
    await dismissQuestion();
    await close();
    await open(ids);
    await button(submit).click();
    await expect.element(button(submit)).not.toBeInTheDocument();
    expect(await count(ids)).toBe(before + 2);
  } else {
    await button(submit).click();
    await dismissQuestion();
    await change();
    await button(submit).click();
    await dismissQuestion();
    await close();
    await open(ids);
    await button(submit).click();
    await dismissQuestion();
    expect(await count(ids)).toBe(before + 1);
  }
}
