/*
 * Checks that the window's buttons still work above an open dialog. The test desktop is imported
 * first because the host reads its bridge only once, on loading.
 */
import '../testing/desktop';

import { expect, test } from 'vitest';
import { OverlayFrame } from '../kit';
import { desktop } from '../testing/desktop';
import { page, render } from '../testing/render';
import { WindowControls } from './WindowControls';

test('the window can be minimised while a dialog is open', async () => {
  // The buttons ask for the maximized state on mounting, so that call needs an answer too.
  desktop.answer({ windowIsMaximized: async () => false, windowMinimize: async () => {} } as never);
  render(
    <>
      <WindowControls />
      <OverlayFrame title="编辑" onClose={() => {}}>
        内容
      </OverlayFrame>
    </>,
  );
  await expect.element(page.getByRole('dialog')).toBeVisible();
  // The buttons' z-index, one above the modal's, keeps the backdrop from covering this one.
  await page.getByLabelText('最小化').click();
  expect(desktop.callsOf('windowMinimize')).toHaveLength(1);
});
